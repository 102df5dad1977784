// The maps of several sensors side by side in one output of sensor 0. Nothing is resampled in x and y;
// heights come to the coarsest unit of all, and to one origin.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <cmath>
#include <cstring>

namespace {

// Heights in the units of the joint map.
struct ToJoint {
    z64f ratio, lift;

    z16s operator()(z16s height) const {
        return height == noHeight
                   ? noHeight
                   : z16s(std::clamp(toInt32(std::round(height * ratio + lift)), -32767, 32767));
    }
    zPoint3d16s operator()(zPoint3d16s point) const {
        const bool hasData = point.x != noHeight && point.y != noHeight;
        return {point.x, point.y, hasData ? (*this)(point.z) : point.z};
    }
};

template <class Operation> zPoint3d64f eachAxis(zPoint3d64f a, zPoint3d64f b, Operation&& choose) {
    return {choose(a.x, b.x), choose(a.y, b.y), choose(a.z, b.z)};
}

struct Joint {
    z64s columns = 0, rows = 0;
    z32s items = 0;
    zPoint3d64f scale = {}, offset = {};
    bool hasIntensity = true; // every item has some
    bool isLifted = false;    // their heights count from different places

    void add(const RvoArrayedDataItem& item) {
        scale = items == 0 ? item.scale
                           : eachAxis(scale, item.scale, [](z64f a, z64f b) { return std::max(a, b); });
        offset = items == 0 ? item.offset
                            : eachAxis(offset, item.offset, [](z64f a, z64f b) { return std::min(a, b); });
        isLifted = isLifted || offset.z != item.offset.z;
        columns += zArray_Length(item.data, 1);
        rows = std::max(rows, zArray_Length(item.data, 0));
        hasIntensity = hasIntensity && item.hasIntensity && mapOf<z8u>(item.intensity) &&
                       haveSameSize(item.data, item.intensity);
        ++items;
    }
    ToJoint of(const RvoArrayedDataItem& item) const {
        return {item.scale.z == scale.z ? 1 : item.scale.z / scale.z, (item.offset.z - offset.z) / scale.z};
    }
};

z16s heightOf(z16s height) { return height; }
z16s heightOf(zPoint3d16s point) { return point.x == noHeight || point.y == noHeight ? noHeight : point.z; }

// Heights that count from different places may reach further than 16 bits do.
template <class T> void fitHeights(Joint& joint, Items<RvoArrayedDataItem> items) {
    constexpr z64f widest = 65000; // steps
    z64f low = std::numeric_limits<z64f>::max(), high = -low;
    for (const RvoArrayedDataItem& item : items)
        for (const T& value : itemsOf<T>(item.data))
            if (const z16s height = heightOf(value); height != noHeight) {
                const z64f z = height * item.scale.z + item.offset.z;
                low = std::min(low, z), high = std::max(high, z);
            }
    if (low > high) return;
    joint.scale.z = std::max(joint.scale.z, (high - low) / widest);
    joint.offset.z = (low + high) / 2;
}

// Copies the item into the columns from `left` on.
template <class T>
zResult place(RVOElementSurfaceData* surface, const RvoArrayedDataItem& item, const Joint& joint, z64s left,
              const RvoSurfaceDataSlot& slot) {
    const auto source = mapOf<T>(item.data), target = mapOf<T>(slot.SurfaceMap);
    const auto sourceGrey = mapOf<z8u>(item.intensity), targetGrey = mapOf<z8u>(slot.IntensityMap);
    const ToJoint toJoint = joint.of(item);
    const bool isCopy = toJoint.ratio == 1 && toJoint.lift == 0;
    return runInBands(surface->JobQueue, source.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const T* from = source.row(y);
            T* to = target.row(y) + left;
            for (z64s x = 0; x < source.columns; ++x) to[x] = isCopy ? from[x] : toJoint(from[x]);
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

    if (joint.isLifted) fitHeights<T>(joint, items);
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
