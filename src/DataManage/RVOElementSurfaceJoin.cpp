// The maps of several sensors side by side in one output of sensor 0. Nothing is resampled in x and y;
// heights come to the coarsest unit of all.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <cmath>
#include <cstring>

namespace {

z16s scaledHeight(z16s height, z64f ratio) {
    return height == noHeight ? noHeight
                              : z16s(std::clamp(toInt32(std::round(height * ratio)), -32767, 32767));
}
z16s scaled(z16s height, z64f ratio) { return scaledHeight(height, ratio); }
zPoint3d16s scaled(zPoint3d16s point, z64f ratio) {
    const bool hasData = point.x != noHeight && point.y != noHeight;
    return {point.x, point.y, hasData ? scaledHeight(point.z, ratio) : point.z};
}

template <class Operation> zPoint3d64f eachAxis(zPoint3d64f a, zPoint3d64f b, Operation&& choose) {
    return {choose(a.x, b.x), choose(a.y, b.y), choose(a.z, b.z)};
}

struct Joint {
    z64s columns = 0, rows = 0;
    z32s items = 0;
    zPoint3d64f scale = {}, offset = {};
    bool hasIntensity = true; // every item has some

    void add(const RvoArrayedDataItem& item) {
        scale = items == 0 ? item.scale
                           : eachAxis(scale, item.scale, [](z64f a, z64f b) { return std::max(a, b); });
        offset = items == 0 ? item.offset
                            : eachAxis(offset, item.offset, [](z64f a, z64f b) { return std::min(a, b); });
        columns += zArray_Length(item.data, 1);
        rows = std::max(rows, zArray_Length(item.data, 0));
        hasIntensity = hasIntensity && item.hasIntensity && mapOf<z8u>(item.intensity) &&
                       haveSameSize(item.data, item.intensity);
        ++items;
    }
};

// Copies the item into the columns from `left` on.
template <class T>
zResult place(RVOElementSurfaceData* surface, const RvoArrayedDataItem& item, const Joint& joint, z64s left,
              const RvoSurfaceDataSlot& slot) {
    const auto source = mapOf<T>(item.data), target = mapOf<T>(slot.SurfaceMap);
    const auto sourceGrey = mapOf<z8u>(item.intensity), targetGrey = mapOf<z8u>(slot.IntensityMap);
    const z64f ratio = item.scale.z == joint.scale.z ? 1 : item.scale.z / joint.scale.z;
    return runInBands(surface->JobQueue, source.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const T* from = source.row(y);
            T* to = target.row(y) + left;
            for (z64s x = 0; x < source.columns; ++x) to[x] = ratio == 1 ? from[x] : scaled(from[x], ratio);
            if (targetGrey) std::memcpy(targetGrey.row(y) + left, sourceGrey.row(y), z64u(source.columns));
        }
        return 1;
    });
}

// Items of T into the last enabled output of the mode.
template <class T> zResult join(RVOElementSurfaceData* surface, z32s mode, T noData) {
    surface->SensorIndex = 0;
    RvoSurfaceDataSensor& sensor = surface->sensor();
    sensor.OutputSizeX = sensor.OutputSizeY = 0;
    sensor.LastSlot = -1;
    const auto items = itemsOf<RvoArrayedDataItem>(surface->arrayed.items.get());
    if (items.count == 0) return 1;
    const z32s slots = std::min(RvoGlobalParams_UsedSurfaceOutputCount(surface->GlobalParams), surfaceSlots);
    for (z32s i = 0; i < slots; ++i)
        if (surface->SurfaceOuts[i].Mode == mode && surface->SurfaceOuts[i].Enabled) sensor.LastSlot = i;
    if (sensor.LastSlot < 0) return 1;

    RvoSurfaceDataSlot& slot = sensor.slots[sensor.LastSlot];
    slot.clear();
    Joint joint;
    for (const RvoArrayedDataItem& item : items)
        if (mapOf<T>(item.data)) joint.add(item);
    if (joint.columns < 10 || joint.rows < 10) return 1;
    constexpr bool hasStarts = std::is_same_v<T, zPoint3d16s>;
    if (joint.columns > std::numeric_limits<z32s>::max() || (hasStarts && joint.items > surfaceParts))
        return refuseInput(surface);

    TRY(makeMap<T>(slot.SurfaceMap, joint.rows, joint.columns));
    if (joint.hasIntensity) TRY(makeMap<z8u>(slot.IntensityMap, joint.rows, joint.columns));
    const auto map = mapOf<T>(slot.SurfaceMap);
    std::fill_n(map.data, map.count(), noData); // items may be lower than the map
    z64s left = 0;
    z32s part = 0;
    for (const RvoArrayedDataItem& item : items) {
        if (!mapOf<T>(item.data)) continue;
        TRY(place<T>(surface, item, joint, left, slot));
        if (hasStarts)
            TRY(RVOElementSurfaceData_SetSurfaceOutputStart(surface, z32s(left), sensor.LastSlot, part++));
        left += zArray_Length(item.data, 1);
    }
    slot.Scale = joint.scale;
    slot.Offset = joint.offset;
    slot.Exists = 1;
    sensor.OutputSizeX = z32s(joint.columns);
    sensor.OutputSizeY = z32s(joint.rows);
    return RVOElementSurfaceData_ResetArrayedDataItem(surface);
}

}

zResult RVOElementSurfaceData_CreatOffsetHeightMap(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return join<z16s>(surface, RvoSurfaceOutputType_Transformed, noHeight);
}

zResult RVOElementSurfaceData_CreatOffsetPointCloud(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return join<zPoint3d16s>(surface, RvoSurfaceOutputType_PointCloud, {noHeight, noHeight, noHeight});
}
