#include "ProfileGeometry/Roughness/AreasAndProfiles.h"

#include "InfoManage/Items/RoughnessItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "ProfileGeometry/Roughness/SurfaceTexture.h"

const char* faultOfFilters(const RvoElementItem* item, z64f pixel) {
    using namespace roughnessItem;
    if (!removesWaviness.of(item)) return nullptr;
    if (!(cutOff.of(item) >= 2 * pixel)) return "has a cut-off below two pixels."; // scans show no such waves
    const bool leavesNothing = removesNoise.of(item) && !(noiseCutOff.of(item) < cutOff.of(item));
    return leavesNothing ? "has a noise filter that reaches its cut-off." : nullptr;
}

zResult refuseItem(RvoElementItem* item, const char* reason) {
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(item);
    return params ? RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error, "Error: \"%s\" %s",
                                                    RvoElementItem_Label(item), reason)
                  : 1;
}

zResult fillGaps(const RvoElementItem* item, RvoJobQueue* queue, const Map<z32f>& heights,
                 const Map<z16s>& marks, bool bySpread) {
    using namespace roughnessItem;
    Buffer<z16s> known;
    TRY(known.allocate(marks.count()));
    std::copy_n(marks.data, marks.count(), known.data());
    if (clipsOutliers.of(item))
        TRY(dropOutliers(heights.data, known, lowOutliers.of(item), highOutliers.of(item), bySpread));
    return interpolateGaps(queue, heights, {known.data(), marks.rows, marks.columns});
}

zResult storeValues(RvoElementItem* item, const z32f* values, z64s count) {
    OwnedWithItems<zArrayList> list;
    TRY(makeList<z32f>(list, count));
    for (z64s i = 0; i < count; ++i) TRY(zArrayList_Add(list, &values[i]));
    return RvoElementItem_SetExtraParams(item, list.release());
}

zResult closeRun(RvoElementItem* item, RvoElementItem* region, bool isMeasured) {
    if (!isMeasured) TRY(RvoElementItem_SetExtraParams(item, nullptr));
    for (RvoElementItem* const one : {region, item}) {
        if (!one) continue;
        TRY(RvoElementItem_SetMeasureStatus(one, isMeasured));
        TRY(RvoElementItem_SetProcessStatus(one, 1));
    }
    return 1;
}

RvoElementItem* referenceAt(const RvoElementItem* group, z64s index) {
    const Items<RvoElementItem*> items = referencesOf(*group);
    return index >= 0 && index < items.count ? items[index] : nullptr;
}

z64f taughtFactor(const RvoElementItem* group, z64f mean, z64f square) {
    using namespace roughnessGroupItem;
    const bool usesMean = usesNominalMean.of(group) && mean > 0,
               usesSquare = usesNominalSquare.of(group) && square > 0;
    const z64f sum =
        (usesMean ? nominalMean.of(group) / mean : 0) + (usesSquare ? nominalSquare.of(group) / square : 0);
    return sum > 0 ? sum / (usesMean + usesSquare) : 0;
}

zResult tellOfTeaching(RvoElementItem* group) {
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(group);
    return params ? RvoGlobalParams_SetUpdated(params, 1) : 1;
}
