// The surface tool of a job: fits the item's regions, then fits again without the outliers, as often as asked
// for.
#include "DataManage/OutputSlots.h"
#include "Filtering/RvoHistogram.h"
#include "Filtering/RvoPolynomMap.x.h"
#include "InfoManage/Items/PolynomialItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/RegionMaps.x.h"
#include "Utilities/Maps/RvoGeomCommon.h"

#include <bit>

namespace {

// Marks in the mask during a run. Each fit without outliers has a mark of its own for pixels that come back,
// counted up from the region's, and one for those that go, counted down from the end.
constexpr z16s regionMark = 20, endMark = 1025;
constexpr z32s highestFitCount = (endMark - regionMark) / 2 - 1;

struct Run {
    RvoPolynomMap* map;
    RvoElementItem* item;
    RVOElementSurfaceData* surface;
    Map<z32s> heights;
    Map<z16s> mask;
    PixelGrid fitted = {}; // the box around the regions; its centre is the origin
    PixelGrid drawn = {};
    Owned<zArray2> form, difference;
};

zResult chooseRegions(Run& run) {
    const MapRegion whole = {0, 0, z32s(run.heights.columns), z32s(run.heights.rows)};
    constexpr z32s all = std::numeric_limits<z32s>::max();
    MapRegion box;
    z32s count = 0;
    TRY(drawRegions(*run.item, RVOElementSurfaceData_MaskMap(run.surface), regionMark, all, box, count));
    if (count == 0) {
        box = whole;
        for (z16s& mark : Items<z16s>{run.mask.data, run.mask.count()})
            if (mark > 0) mark = regionMark;
    }
    box = clampRegion(box, whole);

    const zPoint3d64f scale = run.map->scale;
    run.drawn = {.x0 = 0,
                 .y0 = 0,
                 .x1 = whole.x1,
                 .y1 = whole.y1,
                 .originX = -(z64f(box.x0) + box.x1) / 2 * scale.x,
                 .originY = -(z64f(box.y0) + box.y1) / 2 * scale.y,
                 .scaleX = scale.x,
                 .scaleY = scale.y};
    run.fitted = within(run.drawn, box);
    if (polynomialItem::inRegionOnly.of(run.item)) run.drawn = run.fitted;
    return 1;
}

// Fits the pixels marked from the region's mark to `lastMark`, and draws the form and what differs from it.
zResult fitAndDraw(Run& run, z32s lastMark) {
    RvoPolynomMap* const map = run.map;
    const z64f perHeight = map->scale.z;
    SurfaceFit fit(map->order);
    TRY(sumPixels(map, sampled(run.fitted, map->step), run.heights.columns, fit, [&](z64s item) {
        const z16s mark = run.mask.data[item];
        return Sample{run.heights.data[item] * perHeight, z64f(mark >= regionMark && mark <= lastMark)};
    }));
    TRY(solveChecked(fit, map->output.get(), run.item));

    TRY(zArray2_Zero(run.form));
    TRY(zArray2_Zero(run.difference));
    const Map<z32s> forms = mapOf<z32s>(run.form), differences = mapOf<z32s>(run.difference);
    return alongRows(map, run.drawn, map->output.get(), [&](z64s y, const PolynomialRow& form) {
        for (z64s x = run.drawn.x0; x < run.drawn.x1; ++x) {
            const z32s height = roundHeight(form(run.drawn.x(x)) / perHeight);
            const bool isValid = run.mask.at(y, x) > 0;
            forms.at(y, x) = isValid ? height : 0;
            differences.at(y, x) = isValid ? lowered(run.heights.at(y, x), height) : 0;
        }
    });
}

zResult refine(Run& run) {
    const z32s fits =
        polynomialItem::leavesOutFeatures.of(run.item) ? polynomialItem::repeats.of(run.item) : 0;
    if (fits <= 0) return 1;
    Owned<RvoHistogram> histogram;
    TRY(RvoHistogram_Construct(histogram.out(), nullptr));
    TRY(RvoHistogram_SetValidMaskRange(histogram, regionMark, endMark));
    TRY(RvoHistogram_SetJobQueue(histogram, run.map->queue));
    TRY(RvoHistogram_SetROI(histogram, z32s(run.fitted.x0), z32s(run.fitted.y0), z32s(run.fitted.x1),
                            z32s(run.fitted.y1)));
    for (z32s i = 1; i <= std::min(fits, highestFitCount); ++i) {
        TRY(RvoHistogram_SetUsedMaskRange(histogram, z16s(regionMark + i), z16s(endMark - i)));
        TRY(RvoHistogram_UpdateMaskMapUsedRange(histogram, run.difference,
                                                RVOElementSurfaceData_MaskMap(run.surface),
                                                polynomialItem::negativeArea.of(run.item) / 100,
                                                polynomialItem::positiveArea.of(run.item) / 100));
        z64f before[polynomialTerms];
        const z64f* const terms = RvoPolynomial_Coefficients(run.map->output.get());
        std::copy_n(terms, polynomialTerms, before);
        TRY(fitAndDraw(run, regionMark + i));
        if (std::equal(before, std::end(before), terms)) break; // further ones would change nothing
    }
    return 1;
}

zResult writeResults(RvoPolynomMap* map, RvoElementItem* item) {
    if (!map->output.get()) return 1;
    Owned<zArray1> coefficients;
    TRY(makeArray<z64f>(coefficients, polynomialTerms));
    std::copy_n(RvoPolynomial_Coefficients(map->output.get()), polynomialTerms,
                itemsOf<z64f>(coefficients.get()).data);
    TRY(RvoElementItem_SetDimensionX(item, z64f(map->columns) * map->scale.x));
    TRY(RvoElementItem_SetDimensionY(item, z64f(map->rows) * map->scale.y));
    TRY(RvoElementItem_SetProfileData(item, coefficients.release(), RvoItemDataType_z64f));
    return RvoElementItem_SetNominalDim(item, map->scale);
}

}

zResult RvoPolynomMap_Run(RvoPolynomMap* map, RvoElementItem* item) {
    CHECK(map, item);
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    zArray2* const heightMap = RVOElementSurfaceData_HeightMap(surface);
    Run run{map, item, surface, mapOf<z32s>(heightMap), mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface))};
    if (!run.heights || !hasSizeOf(run.mask, heightMap)) return zFailure_BadArgument;
    map->scale = RVOElementSurfaceData_Scale(surface, RvoElementItem_SensorIndex(item));
    map->queue = RVOElementSurfaceData_JobQueue(surface);
    map->columns = run.heights.columns;
    map->rows = run.heights.rows;
    TRY(RvoPolynomMap_SetStep(map, 1 << std::clamp(polynomialItem::step.of(item), 0, 30)));
    TRY(RvoPolynomMap_SetOrder(map, polynomialItem::order.of(item)));
    TRY(needOutput(map));
    TRY(makeMap<z32s>(run.form, map->rows, map->columns));
    TRY(makeMap<z32s>(run.difference, map->rows, map->columns));

    TRY(chooseRegions(run));
    TRY(fitAndDraw(run, regionMark));
    TRY(refine(run));
    TRY(writeDifferences(surface, RvoElementItem_SensorIndex(item),
                         {run.form, run.difference, regionMark, endMark}));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    TRY(writeResults(map, item));
    for (z16s& mark : Items<z16s>{run.mask.data, run.mask.count()})
        if (mark > 0) mark = 1;
    return 1;
}

zResult RvoPolynomMap_SetResuls(RvoPolynomMap* map, RvoPolynomial* polynomial, RvoElementItem* item) {
    CHECK(map);
    if (polynomial) map->output.set(polynomial, false);
    if (!item) return 1;
    TRY(writeResults(map, item));
    polynomialItem::order.in(item->block) = map->order;
    polynomialItem::step.in(item->block) = std::bit_width(z64u(map->step)) - 1;
    return RvoElementItem_SetCommand(item, RvoCommand_PolynomialFit);
}
