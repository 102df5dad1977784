#include "SurfaceGeometry/RegionMaps.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/MapRegion.h"

zResult RegionMaps::take(RvoElementItem* item, bool* exists) {
    *exists = false;
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    const z32s sensor = RvoElementItem_SensorIndex(item);
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, sensor));
    queue = RVOElementSurfaceData_JobQueue(surface);
    scale = RVOElementSurfaceData_Scale(surface, sensor);
    offset = RVOElementSurfaceData_Offset(surface, sensor);
    if (!(scale.x > 0 && scale.y > 0 && scale.z > 0)) return zFailure_BadArgument;
    if (!RVOElementSurfaceData_HeightMap(surface) || !RVOElementSurfaceData_MaskMap(surface)) return 1;

    TRY(RvoGeomRegion_Construct(region.out(), nullptr));
    TRY(RvoGeomRegion_SetMask(region, 1));
    TRY(RvoGeomRegion_SetScale(region, &scale));
    const Items<RvoElementItem*> references = referencesOf(*item);
    RvoElementItem* const area = references.count ? references[0] : nullptr;
    x0 = y0 = 0;
    if (isUsed(area) && area->block.Type == RvoItemType_Region) {
        MapRegion range;
        TRY(RvoGeomRegion_OutputRange2D(region, area, &range.x0, &range.y0, &range.x1, &range.y1));
        TRY(RvoGeomRegion_CreateRegionHeightMap(region));
        TRY(RvoElementItem_SetMeasureStatus(area, 1));
        range = clampRegion(range, {0, 0, RVOElementSurfaceData_ImageSizeX(surface),
                                    RVOElementSurfaceData_ImageSizeY(surface)});
        x0 = range.x0;
        y0 = range.y0;
    } else
        TRY(RvoGeomRegion_CopyMaps(region, item));
    zArray2 *cut = nullptr, *valid = nullptr;
    TRY(RvoGeomRegion_RegionHeightMap(region, &cut, 1));
    heightMap.reset(cut);
    TRY(RvoGeomRegion_RegionMaskMap(region, &valid, 1));
    maskMap.reset(valid);
    constexpr z64s smallest = 8;
    *exists = heights().rows >= smallest && heights().columns >= smallest;
    return 1;
}
