#include "SurfaceGeometry/RoundShapes/ShapeMaps.x.h"

#include "Filtering/NumberedAreas.h"
#include "SurfaceGeometry/RegionMaps.x.h"

namespace {

RvoElementItem* regionOf(const RvoElementItem& item) {
    const Items<RvoElementItem*> references = referencesOf(item);
    if (item.block.Type == RvoItemType_Group || references.count == 0) return nullptr;
    return isRegionInUse(references[0]) ? references[0] : nullptr;
}

}

zResult ShapeMaps::take(RvoElementItem* item, bool& exists) {
    exists = false;
    surface = RvoElementItem_Surface(item);
    CHECK(surface);
    const z32s sensor = RvoElementItem_SensorIndex(item);
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    queue = RVOElementSurfaceData_JobQueue(surface);
    scale = RVOElementSurfaceData_Scale(surface, sensor);
    offset = RVOElementSurfaceData_Offset(surface, sensor);
    heightMap = RVOElementSurfaceData_HeightMap(surface);
    heights = mapOf<z32s>(heightMap);
    surfaceMask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    constexpr z64s smallest = 16;
    if (heights.rows < smallest || heights.columns < smallest || !surfaceMask) return 1;
    if (surfaceMask.rows != heights.rows || surfaceMask.columns != heights.columns)
        return zFailure_BadArgument;
    if (!(scale.x > 0 && scale.y > 0 && scale.z > 0)) return zFailure_BadArgument;

    TRY(makeMap<z16s>(searched, heights.rows, heights.columns));
    TRY(makeMap<z16s>(labels, heights.rows, heights.columns));
    const Map<z16s> marks = mapOf<z16s>(searched);
    const auto convert = [&](const Map<z16s>& from, auto&& markOf) {
        return runInBands(queue, marks.rows, [&](z64s y) {
            std::transform(from.row(y), from.row(y) + from.columns, marks.row(y), markOf);
        });
    };
    TRY(convert(surfaceMask, [](z16s mask) { return z16s(mask > 0); }));
    if (RvoElementItem* const region = regionOf(*item)) {
        constexpr z16s inRegion = 2;
        MapRegion box;
        TRY(drawRegion(region, searched, inRegion, box));
        TRY(convert(marks, [](z16s mark) { return z16s(mark >= inRegion ? 1 : -mark); }));
    }
    exists = true;
    return 1;
}

zResult ShapeMaps::coverHoles(Owned<zArray2>& covered) const {
    Owned<zArray2> numbers;
    Buffer<NumberedArea> areas;
    const Map<z16s> own = mapOf<z16s>(labels), seen = mapOf<z16s>(searched);
    TRY(findAreas(queue, own, numbers, areas));
    TRY(makeMap<z16s>(covered, own.rows, own.columns));
    return runInBands(queue, own.count(), [&](z64s i) {
        const bool isEnclosed = !areas[mapOf<z32s>(numbers).data[i]].touchesBorder(own);
        mapOf<z16s>(covered).data[i] = own.data[i] > 0 || (isEnclosed && seen.data[i] > 0);
    });
}

zResult ShapeMaps::writeSlot(zArray2* map, zArray2* shown, z64f offsetZ, z32s slot) const {
    TRY(RVOElementSurfaceData_OutputDifferenceMap(surface, map, shown, 1, std::numeric_limits<z16s>::max(),
                                                  slot));
    return RVOElementSurfaceData_SetOutputOffset(surface, {offset.x, offset.y, offsetZ}, slot);
}

zResult clearShape(RvoElementItem* item) {
    item->ProfileData.reset();
    item->OutputData.reset();
    item->block.Coordinate = {};
    item->block.Dimension = {};
    item->block.Deviation = 0;
    item->block.PixelCount = 0;
    return RvoElementItem_SetMeasureStatus(item, 0);
}
