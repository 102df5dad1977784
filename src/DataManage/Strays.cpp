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
    constexpr z64s bands = 64;
    Buffer<z64s> strays[bands];
    TRY(runInBands(queue, bands, [&](z64s begin, z64s end) -> zResult {
        for (z64s band = begin; band < end; ++band)
            for (z64s y = band * values.rows / bands; y < (band + 1) * values.rows / bands; ++y) {
                zResult status = 1;
                points.forEachStray(y, 0, points.columns, [&](z64s i) {
                    if (status == 1) status = strays[band].append(i);
                });
                TRY(status);
            }
        return 1;
    }));
    for (const Buffer<z64s>& found : strays)
        for (const z64s i : found) values.data[i] = missing;
    return 1;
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
