#include "SurfaceGeometry/RegionMaps.x.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "InfoManage/Items/RegionItem.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/RvoGeomRegion.x.h"

#include <cmath>

bool isRegionInUse(const RvoElementItem* item) {
    return isUsed(item) && item->block.Type == RvoItemType_Region && regionItem::isUsed.in(item->block);
}

bool showsNothing(RvoElementItem* region, bool atAnyHeight) {
    RVOElementSurfaceData* const surface = RvoElementItem_Surface(region);
    Owned<RvoGeomRegion> tool;
    MapRegion box;
    if (RvoGeomRegion_Construct(tool.out(), nullptr) != 1 ||
        RvoGeomRegion_OutputRange2D(tool, region, &box.x0, &box.y0, &box.x1, &box.y1) != 1)
        return false;
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    if (!heights || mask.rows != heights.rows || mask.columns != heights.columns) return false;
    for (z64s y = std::max(box.y0, 0); y < std::min<z64s>(box.y1, mask.rows); ++y)
        for (z64s x = std::max(box.x0, 0); x < std::min<z64s>(box.x1, mask.columns); ++x)
            if (mask.at(y, x) != 0 &&
                (atAnyHeight || (heights.at(y, x) >= tool->bottom && heights.at(y, x) <= tool->top)))
                return false;
    return true;
}

zResult drawRegion(RvoElementItem* region, zArray2* mask, z16s mark, MapRegion& box) {
    Owned<RvoGeomRegion> tool;
    TRY(RvoGeomRegion_Construct(tool.out(), nullptr));
    TRY(RvoGeomRegion_SetMask(tool, mark));
    TRY(RvoGeomRegion_DrawRegionMask(tool, mask, region));
    const RvoCoordinate& range = region->block.NominalCoord; // drawing leaves it there
    box = {toInt32(range.X), toInt32(range.Y), toInt32(range.A), toInt32(range.B)};
    return 1;
}

zResult drawRegions(const RvoElementItem& item, zArray2* mask, z16s mark, z32s most, MapRegion& box,
                    z32s& count) {
    count = 0;
    for (RvoElementItem* const region : referencesInUse(item)) {
        if (count == most || !isRegionInUse(region)) continue;
        MapRegion own;
        TRY(drawRegion(region, mask, mark, own));
        box = count++ > 0 ? boxAround(box, own) : own;
    }
    return 1;
}

zResult cutOutRegion(RvoGeomRegion* tool, RvoElementItem* region, z32s* x0, z32s* y0, bool& exists,
                     z32s around) {
    constexpr z64s smallest = 4;
    RVOElementSurfaceData* const surface = RvoElementItem_Surface(region);
    MapRegion range;
    TRY(RvoGeomRegion_OutputRange2D(tool, region, &range.x0, &range.y0, &range.x1, &range.y1));
    // Regions may reach as far as numbers do.
    const auto moved = [](z32s place, z32s by) { return clampToInt32(z64f(place) + by); };
    range = {moved(range.x0, -around), moved(range.y0, -around), moved(range.x1, around),
             moved(range.y1, around)};
    tool->range = range;
    *x0 = std::max(range.x0, 0);
    *y0 = std::max(range.y0, 0);
    exists = z64s(std::min(range.x1, RVOElementSurfaceData_ImageSizeX(surface))) - *x0 >= smallest &&
             z64s(std::min(range.y1, RVOElementSurfaceData_ImageSizeY(surface))) - *y0 >= smallest;
    return exists ? RvoGeomRegion_CreateRegionHeightMap(tool) : 1;
}

zResult RegionMaps::take(RvoElementItem* item, bool& exists, z32s around) {
    exists = false;
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    const z32s sensor = RvoElementItem_SensorIndex(item);
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    queue = RVOElementSurfaceData_JobQueue(surface);
    scale = RVOElementSurfaceData_Scale(surface, sensor);
    offset = RVOElementSurfaceData_Offset(surface, sensor);
    if (!surface->frame().CameAsMap) {
        const zPoint3d64f& scan = surface->sensor().InputScale;
        scanPitch = {scan.x, scan.y};
    }
    if (!(scale.x > 0 && scale.y > 0 && scale.z > 0)) return zFailure_BadArgument;
    if (!RVOElementSurfaceData_HeightMap(surface) || !RVOElementSurfaceData_MaskMap(surface)) return 1;

    TRY(RvoGeomRegion_Construct(region.out(), nullptr));
    TRY(RvoGeomRegion_SetMask(region, 1));
    TRY(RvoGeomRegion_SetScale(region, &scale));
    const Items<RvoElementItem*> references = referencesOf(*item);
    RvoElementItem* const area = references.count ? references[0] : nullptr;
    x0 = y0 = 0;
    if (isUsed(area) && area->block.Type == RvoItemType_Region) {
        bool isInMap = false;
        TRY(cutOutRegion(region, area, &x0, &y0, isInMap, around));
        if (!isInMap) return 1;
        isLimited = true;
        TRY(RvoElementItem_SetMeasureStatus(area, 1));
    } else
        TRY(RvoGeomRegion_CopyMaps(region, item));
    zArray2 *cut = nullptr, *valid = nullptr;
    TRY(RvoGeomRegion_RegionHeightMap(region, &cut, 1));
    heightMap.reset(cut);
    TRY(RvoGeomRegion_RegionMaskMap(region, &valid, 1));
    maskMap.reset(valid);
    constexpr z64s smallest = 8;
    exists = heights().rows >= smallest && heights().columns >= smallest;
    return 1;
}

bool RegionMaps::isInRegion(z64f x, z64f y) const {
    if (!isLimited) return true;
    const zPoint32s* const corners = region->corners; // in order around the box
    bool isLeft = true, isRight = true;
    for (z32s i = 0; i < 4; ++i) {
        const zPoint32s &a = corners[i], &b = corners[(i + 1) % 4];
        const z64f dx = z64f(b.x) - a.x, dy = z64f(b.y) - a.y,
                   side = dx * (y + y0 - a.y) - dy * (x + x0 - a.x), slack = std::hypot(dx, dy); // a pixel
        isLeft = isLeft && side > -slack, isRight = isRight && side < slack;
    }
    return isLeft || isRight;
}
