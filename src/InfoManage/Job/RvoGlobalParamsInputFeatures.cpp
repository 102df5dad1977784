// Measured elements that the host hands in.
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"

zResult RvoGlobalParams_ResetInputFeature(RvoGlobalParams* params) {
    CHECK(params);
    return zArrayList_Clear(params->InputFeatures);
}

zResult RvoGlobalParams_AddInputFeature(RvoGlobalParams* params, const RvoInputFeatureRecord* feature) {
    CHECK(params);
    if (!feature) return zFailure_BadArgument;
    return zArrayList_Add(params->InputFeatures, feature);
}

RvoInputFeatureRecord* RvoGlobalParams_getNextFeature(RvoGlobalParams* params, z32s kind, z32s* cursor) {
    CHECK(params);
    if (!cursor) return nullptr;
    const Items<RvoInputFeatureRecord> features = itemsOf<RvoInputFeatureRecord>(params->InputFeatures.get());
    for (z32s i = std::max(*cursor, 0); i < features.count; ++i) {
        if (features[i].kind != kind) continue;
        *cursor = i + 1;
        return &features[i];
    }
    *cursor = z32s(features.count);
    return nullptr;
}

DEFINE_GETTER(RvoGlobalParams, InputFeatures, zArrayList*, InputFeatures);
