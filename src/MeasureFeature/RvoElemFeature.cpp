#include "MeasureFeature/RvoElemFeature.x.h"

#include "InfoManage/RvoElementItem.h"

DEFINE_CLASS(RvoElemFeature)

namespace blockLayout {
using Block = RvoElemFeatureParams;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "MeasureFeature/RvoElemFeature.fields.h"
}

void repairStoredFeature(RvoElemFeatureParams& block){
#define FIELD(kind, ...) BLOCK_##kind(REPAIR, __VA_ARGS__)
#include "MeasureFeature/RvoElemFeature.fields.h"
}

#define FIELD(kind, ...) DEFINE_##kind(RvoElemFeature, block, __VA_ARGS__)
#include "MeasureFeature/RvoElemFeature.fields.h"

zResult RvoElemFeature_Construct(RvoElemFeature** feature, zAlloc* allocator) {
    return construct(feature, allocator, [](RvoElemFeature& made) -> zResult {
        TRY(makeList<RvoElementItem*>(made.RefTab));
        return makeList<z16s>(made.RefIndexTab);
    });
}

zResult RvoElemFeature_Assign(RvoElemFeature* feature, RvoElemFeature* source) {
    CHECK(feature);
    CHECK(source);
    feature->block = source->block;
    if (zArrayList_Count(source->RefIndexTab) == 0) return 1;
    return zArrayList_Assign(feature->RefIndexTab, source->RefIndexTab);
}

RvoElemFeatureParams RvoElemFeature_Params(RvoElemFeature* feature) {
    CHECK(feature);
    return feature->block;
}

zResult RvoElemFeature_SetParams(RvoElemFeature* feature, const RvoElemFeatureParams* params) {
    CHECK(feature);
    if (!params) return zFailure_BadArgument;
    feature->block = *params;
    return 1;
}

zArrayList* RvoElemFeature_RefTab(RvoElemFeature* feature) {
    CHECK(feature);
    return feature->RefTab;
}

zArrayList* RvoElemFeature_RefIndexTab(RvoElemFeature* feature) {
    CHECK(feature);
    return feature->RefIndexTab;
}

z32s RvoElemFeature_IsUsed(RvoElemFeature* feature) {
    CHECK(feature);
    return feature->block.Status & RvoFeatureStatus_Used;
}

static void setStatus(RvoElemFeature* feature, z32s bits, z32s on) {
    z8u& status = feature->block.Status;
    status = z8u(on ? status | bits : status & ~bits);
}

zResult RvoElemFeature_SetUseStatus(RvoElemFeature* feature, z32s on) {
    CHECK(feature);
    setStatus(feature, RvoFeatureStatus_Used, on);
    return 1;
}

zResult RvoElemFeature_SetMeasureStatus(RvoElemFeature* feature, z32s on) {
    CHECK(feature);
    setStatus(feature, RvoFeatureStatus_Measured | (on ? RvoFeatureStatus_Processed : 0), on);
    return 1;
}

zResult RvoElemFeature_CopyToReference(RvoElemFeature* feature) {
    CHECK(feature);
    if (!(feature->block.Status & RvoFeatureStatus_Measured)) return 1;
    feature->block.RefValue = feature->block.Value;
    setStatus(feature, RvoFeatureStatus_Reference, 1);
    return 1;
}
