#include "DataManage/Strays.h"

#include "DataManage/SensorPoints.h"
#include "Utilities/NoHeight.h"

namespace {

// All are found before the first one goes: they are judged by one another. `values` are those of all pixels.
zResult replaceStrays(RvoJobQueue* queue, SensorPoints& points, const Map<z16s>& values, z16s missing,
                      zPoint3d64f scale) {
    points.columns = points.stride = values.columns;
    points.rows = values.rows;
    points.scale = scale;
    points.setSteepest(scale);
    Buffer<z8u> isStray, hasStrays; // the pixels, and the rows
    TRY(isStray.allocate(values.count()));
    TRY(hasStrays.allocate(values.rows));
    TRY(runInBands(queue, values.rows, [&](z64s y) {
        points.forEachStray(y, 0, points.columns, [&](z64s i) { isStray[i] = hasStrays[y] = 1; });
    }));
    return runInBands(queue, values.rows, [&](z64s y) {
        for (z64s i = y * values.columns; hasStrays[y] && i < (y + 1) * values.columns; ++i)
            values.data[i] = isStray[i] ? missing : values.data[i];
    });
}

}

zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale) {
    SensorPoints points;
    points.heights = heights.data;
    return replaceStrays(queue, points, heights, noHeight, scale);
}

zResult leaveOutStrays(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                       zPoint3d64f scale) {
    SensorPoints points;
    points.workingHeights = heights.data;
    points.mask = mask.data;
    return replaceStrays(queue, points, mask, 0, scale);
}
