#include "SurfaceGeometry/RvoGeomPreFilter.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/MapChannel.h"
#include "Filtering/RawHeights.h"
#include "Filtering/RvoAverageMap.h"
#include "Filtering/RvoGeomMedian.h"
#include "Filtering/ValidMedian.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

struct RvoGeomPreFilter : zObject {
    Owned<RvoAverageMap> average;
    Owned<RvoGeomMedian> median;
};
DEFINE_CLASS(RvoGeomPreFilter)

namespace {

constexpr z32s passes = 2;

struct Surface {
    RvoJobQueue* queue;
    zArray2 *map, *mask;

    // Calls work(height, saved height, whether the pixel is valid).
    template <class Work> zResult forEachPixel(zArray2* saved, Work&& work) const {
        const Items<z32s> heights = itemsOf<z32s>(map), savedHeights = itemsOf<z32s>(saved);
        const Items<z16s> marks = itemsOf<z16s>(mask);
        return runInBands(queue, heights.count, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) work(heights[i], savedHeights[i], marks[i] > 0);
            return 1;
        });
    }
};

// The filters are kept from run to run, but maps differ in size: each call starts with the whole map again.
zResult removeOutliers(RvoGeomPreFilter* filter, const Surface& surface, z32s radius) {
    return filterValidHeights(filter->median, surface.queue, surface.map, surface.mask, radius, passes);
}

zResult average(RvoGeomPreFilter* filter, const Surface& surface, zArray2* map, z32s radius) {
    TRY(RvoAverageMap_SetRange(filter->average, 0, 0, 0, 0));
    TRY(RvoAverageMap_SetMaskMap(filter->average, surface.mask, 1));
    return RvoAverageMap_Run(filter->average, map, radius, radius, heightMode);
}

// What smoothing took away from the saved heights comes back smoothed over a larger window.
zResult smooth(RvoGeomPreFilter* filter, const Surface& surface, zArray2* saved, z32s radius) {
    constexpr z32s widest = 1 << 20;
    TRY(average(filter, surface, surface.map, radius));
    TRY(surface.forEachPixel(saved,
                             [](z32s height, z32s& rest, bool valid) { rest = valid ? rest - height : 0; }));
    TRY(average(filter, surface, saved, std::min(radius, widest) + 2));
    return surface.forEachPixel(saved,
                                [](z32s& height, z32s rest, bool valid) { height += valid ? rest : 0; });
}

}

zResult RvoGeomPreFilter_Construct(RvoGeomPreFilter** filter, zAlloc* allocator) {
    return construct(filter, allocator, [](RvoGeomPreFilter& made) -> zResult {
        TRY(RvoGeomMedian_Construct(made.median.out(), nullptr));
        TRY(RvoAverageMap_Construct(made.average.out(), nullptr));
        return RvoAverageMap_SetRepeat(made.average, passes);
    });
}

zResult RvoGeomPreFilter_Run(RvoGeomPreFilter* filter, RVOElementSurfaceData* data,
                             const RvoFilterSettings* settings) {
    CHECK(filter, data);
    if (!settings) return zFailure_BadArgument;
    const bool outliers = settings->OutlierEliminatingUsed, smoothing = settings->SmoothingUsed;
    if (!outliers && !smoothing && !settings->GapsFillingUsed) return 1;

    const Surface surface{RVOElementSurfaceData_JobQueue(data), RVOElementSurfaceData_HeightMap(data),
                          RVOElementSurfaceData_MaskMap(data)};
    const Map<z32s> heights = mapOf<z32s>(surface.map);
    if (!heights || !hasSizeOf(mapOf<z16s>(surface.mask), surface.map)) return zFailure_BadArgument;
    TRY(RvoGeomMedian_SetJobQueue(filter->median, surface.queue));
    TRY(RvoAverageMap_SetJobQueue(filter->average, surface.queue));
    TRY(RVOElementSurfaceData_SetNormalMap(data, nullptr)); // it belongs to the old heights

    Owned<zArray2> saved;
    if (smoothing) TRY(makeMap<z32s>(saved, heights.rows, heights.columns));
    const auto clean = [&]() -> zResult {
        if (smoothing) TRY(surface.forEachPixel(saved, [](z32s height, z32s& kept, bool) { kept = height; }));
        if (outliers) TRY(removeOutliers(filter, surface, settings->OutlierEliminatingWidth));
        return smoothing ? smooth(filter, surface, saved, settings->SmoothingWidth) : 1;
    };
    TRY(clean());
    if (!settings->GapsFillingUsed) return 1;
    const z32s widest = settings->GapsFillingWidth;
    TRY(RvoAverageMap_SetRange(filter->average, 0, 0, 0, 0));
    TRY(RvoAverageMap_FillInvalidMap(filter->average, surface.map, surface.mask, widest, widest, 1));
    return clean();
}
