// Maps of the region: cut out of the surface, and derived from these.
#include "SurfaceGeometry/RvoGeomRegion.x.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/RvoAverageMap.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.x.h"
#include "SurfaceGeometry/RVONormalMap.h"

#include <algorithm>
#include <limits>

namespace {

constexpr z32s gapRadius = 120; // pixels that gaps are filled from

struct HeightRange {
    z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
};

template <class T> zResult makeOwn(Held<zArray2>& map, z64s rows, z64s columns) {
    Owned<zArray2> made;
    TRY(makeMap<T>(made, rows, columns));
    map.set(made.release(), true);
    return 1;
}

// Makes the region's maps from a part of the surface's. Valid pixels get the mark, or keep theirs when it is
// 0. `empty` is the range of heights without a valid pixel.
zResult cutOut(RvoGeomRegion* region, RVOElementSurfaceData* surface, const MapRegion& wanted, z16s mark,
               HeightRange empty) {
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    if (!heights || mask.rows != heights.rows || mask.columns != heights.columns) return zFailure_BadArgument;
    const MapRegion area = clampRegion(wanted, {0, 0, z32s(heights.columns), z32s(heights.rows)});

    region->normalMap.set(nullptr, false);
    region->singlePlane.reset();
    TRY(makeOwn<z16s>(region->maskMap, area.height(), area.width()));
    TRY(makeOwn<z32s>(region->heightMap, area.height(), area.width()));
    const Map<z32s> heightsInside = mapOf<z32s>(region->heightMap.get());
    const Map<z16s> maskInside = mapOf<z16s>(region->maskMap.get());
    HeightRange range;
    for (z64s y = 0; y < area.height(); ++y) {
        const z32s* height = &heights.at(area.y0 + y, area.x0);
        const z16s* valid = &mask.at(area.y0 + y, area.x0);
        z16s* marks = maskInside.row(y);
        std::copy_n(height, area.width(), heightsInside.row(y));
        for (z64s x = 0; x < area.width(); ++x) {
            marks[x] = mark == 0 ? valid[x] : valid[x] > 0 ? mark : z16s(0);
            range.low = std::min(range.low, valid[x] > 0 ? height[x] : range.low);
            range.high = std::max(range.high, valid[x] > 0 ? height[x] : range.high);
        }
    }
    if (range.low > range.high) range = empty;
    region->minimumZ = range.low;
    region->maximumZ = range.high;
    return 1;
}

// Makes the region's normal map: build(tool, heights, normals).
template <class Build> zResult deriveMap(RvoGeomRegion* region, Build&& build) {
    zArray2 *heights = region->heightMap.get(), *mask = region->maskMap.get();
    if (!heights || !mask) return 0;
    Owned<RvoNormalMap> tool;
    TRY(RvoNormalMap_Construct(tool.out(), nullptr));
    TRY(RvoNormalMap_SetJobQueue(tool, region->jobQueue));
    TRY(RvoNormalMap_SetMaskMap(tool, mask, std::max(region->maskValue, z16s(1)))); // 0: none was chosen
    TRY(makeOwn<zPoint3d16s>(region->normalMap, zArray_Length(heights, 0), zArray_Length(heights, 1)));
    return build(tool.get(), heights, region->normalMap.get());
}

zResult setContour(const RvoGeomRegion* region, RvoNormalMap* tool, z32s smoothWidth) {
    if (region->contourThreshold >= 0) TRY(RvoNormalMap_SetContourThreshold(tool, region->contourThreshold));
    return RvoNormalMap_SetSmoothWidth(tool, smoothWidth);
}

zResult giveMap(Held<zArray2>& map, zArray2** result, zBool handOver) {
    if (!result) return zFailure_BadArgument;
    *result = map.get();
    if (handOver) map.set(map.get(), false);
    return 1;
}

}

zResult RvoGeomRegion_CopyMaps(RvoGeomRegion* region, RvoElementItem* item) {
    CHECK(region, item);
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    region->item = nullptr;
    region->jobQueue = RVOElementSurfaceData_JobQueue(surface);
    region->scale = RVOElementSurfaceData_Scale(surface, RVOElementSurfaceData_SensorIndex(surface));
    region->range = {};
    return cutOut(region, surface, region->range, 0,
                  {std::numeric_limits<z16s>::max(), std::numeric_limits<z16s>::min()});
}

zResult RvoGeomRegion_CreateRegionHeightMap(RvoGeomRegion* region) {
    CHECK(region);
    if (!region->item) return 0;
    return cutOut(region, RvoElementItem_Surface(region->item), region->range, region->maskValue, {-1, 1});
}

zResult RvoGeomRegion_CreateRegionIntensityMap(RvoGeomRegion* region) {
    CHECK(region);
    return region->item != nullptr;
}

zResult RvoGeomRegion_CreateRegionDerivationMap(RvoGeomRegion* region) {
    CHECK(region);
    return deriveMap(region, [&](RvoNormalMap* tool, zArray2* heights, zArray2* normals) {
        return RvoNormalMap_ContourMap(tool, heights, normals, &region->scale, 8, 1);
    });
}

zResult RvoGeomRegion_CreateRegionNormalMap(RvoGeomRegion* region) {
    CHECK(region);
    return deriveMap(region, [&](RvoNormalMap* tool, zArray2* heights, zArray2* normals) {
        return RvoNormalMap_NormalVectorMap(tool, heights, normals, &region->scale);
    });
}

zResult RvoGeomRegion_CreateRegionContourMap(RvoGeomRegion* region, z32s count, z32s smoothWidth, z32s mode) {
    CHECK(region);
    return deriveMap(region, [&](RvoNormalMap* tool, zArray2* heights, zArray2* normals) -> zResult {
        TRY(setContour(region, tool, smoothWidth));
        return RvoNormalMap_ContourMap(tool, heights, normals, &region->scale, count, mode);
    });
}

zResult RvoGeomRegion_CreateRegionRoofMap(RvoGeomRegion* region, z32s count, z32s smoothWidth) {
    CHECK(region);
    return deriveMap(region, [&](RvoNormalMap* tool, zArray2* heights, zArray2* normals) -> zResult {
        TRY(setContour(region, tool, smoothWidth));
        return RvoNormalMap_RoofMap(tool, heights, normals, &region->scale, count);
    });
}

zResult RvoGeomRegion_FillRegionGaps(RvoGeomRegion* region, z32s repeat) {
    CHECK(region);
    zArray2 *heights = region->heightMap.get(), *mask = region->maskMap.get();
    if (!heights || !mask) return 0;
    Owned<RvoAverageMap> filter;
    TRY(RvoAverageMap_Construct(filter.out(), nullptr));
    TRY(RvoAverageMap_SetJobQueue(filter, region->jobQueue));
    TRY(RvoAverageMap_SetRepeat(filter, repeat));
    return RvoAverageMap_FillInvalidMap(filter, heights, mask, gapRadius, gapRadius, region->maskValue);
}

zResult RvoGeomRegion_AlignRegionMainPlane(RvoGeomRegion* region, z16s maskValue, z32s mode) {
    CHECK(region);
    zArray2 *heights = region->heightMap.get(), *mask = region->maskMap.get();
    if (!heights || !mask) return 0;
    TRY(RvoSinglePlane_Construct(region->singlePlane.out(), nullptr));
    region->singlePlane->jobQueue = region->jobQueue;
    TRY(RvoSinglePlane_SetScale(region->singlePlane, &region->scale));
    return RvoSinglePlane_AlignRegionMainPlane(region->singlePlane, heights, mask, maskValue, mode, 1, 0);
}

zResult RvoGeomRegion_RegionHeightMap(RvoGeomRegion* region, zArray2** map, zBool handOver) {
    CHECK(region);
    return giveMap(region->heightMap, map, handOver);
}

zResult RvoGeomRegion_RegionMaskMap(RvoGeomRegion* region, zArray2** map, zBool handOver) {
    CHECK(region);
    return giveMap(region->maskMap, map, handOver);
}

zResult RvoGeomRegion_RegionNormalMap(RvoGeomRegion* region, zArray2** map, zBool handOver) {
    CHECK(region);
    return giveMap(region->normalMap, map, handOver);
}
