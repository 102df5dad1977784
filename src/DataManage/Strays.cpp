#include "DataManage/Strays.h"

#include "DataManage/SensorPoints.h"
#include "Utilities/NoHeight.h"

namespace {

// All are found before the first one goes: they are judged by one another.
class StrayFinder {
public:
    zResult find(RvoJobQueue* queue, SensorPoints& points) {
        points.setSteepest(points.scale);
        return runInBands(queue, bands, [&](z64s begin, z64s end) -> zResult {
            for (z64s band = begin; band < end; ++band)
                for (z64s y = band * points.rows / bands; y < (band + 1) * points.rows / bands; ++y) {
                    zResult status = 1;
                    points.forEachStray(y, 0, points.columns, [&](z64s i) {
                        if (status == 1) status = strays_[band].append(i);
                    });
                    TRY(status);
                }
            return 1;
        });
    }
    bool isEmpty() const {
        return std::all_of(strays_, strays_ + bands, [](const Buffer<z64s>& found) { return found.empty(); });
    }
    void replace(z16s* values, z16s missing) const {
        for (const Buffer<z64s>& found : strays_)
            for (const z64s i : found) values[i] = missing;
    }

private:
    static constexpr z64s bands = 64;
    Buffer<z64s> strays_[bands];
};

// `values` are those of all pixels.
zResult replaceStrays(RvoJobQueue* queue, SensorPoints& points, const Map<z16s>& values, z16s missing,
                      zPoint3d64f scale) {
    points.columns = points.stride = values.columns;
    points.rows = values.rows;
    points.scale = scale;
    StrayFinder strays;
    TRY(strays.find(queue, points));
    strays.replace(values.data, missing);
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

zResult leaveOutStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z16s>& copy) {
    StrayFinder strays;
    TRY(strays.find(queue, map));
    if (strays.isEmpty()) return 1;
    const z16s*& values = map.heights ? map.heights : map.mask;
    TRY(copy.allocate(map.stride * map.rows));
    TRY(runInBands(queue, copy.size(), [&](z64s begin, z64s end) -> zResult {
        std::copy(values + begin, values + end, copy.data() + begin);
        return 1;
    }));
    strays.replace(copy.data(), map.heights ? noHeight : z16s(0));
    values = copy.data();
    return 1;
}
