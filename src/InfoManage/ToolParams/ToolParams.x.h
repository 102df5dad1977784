// What the classes of all tool parameter sets are made of.
//
// A set is a struct with its `settings`, derived from zObject or from ParamsWithRegion. DEFINE_TOOL_PARAMS
// defines what TOOL_PARAMS declares.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"
#include "Platform/Class.h"

struct ParamsWithRegion : zObject {
    Owned<RvoRegionParams> region;
};

// Makes a set that another one owns equal to `source`. Without a source it stays as it is.
template <class Set>
zResult copyOwned(Owned<Set>& set, Set* source, zResult (*assign)(Set*, Set*),
                  zResult (*clone)(Set*, Set**)) {
    if (!source) return 1;
    return set ? assign(set, source) : clone(source, set.out());
}

// The sets that a set owns.
inline zResult makeParts(zObject*) { return 1; }
inline zResult makeParts(ParamsWithRegion* params) {
    return RvoRegionParams_Construct(params->region.out(), nullptr);
}
inline zResult copyParts(zObject*, zObject*) { return 1; }
inline zResult copyParts(ParamsWithRegion* params, ParamsWithRegion* source) {
    return copyOwned(params->region, source->region.get(), RvoRegionParams_Assign, RvoRegionParams_Clone);
}

#define DEFINE_TOOL_PARAMS(Class)                                                                            \
    DEFINE_CLASS(Class)                                                                                      \
    zResult Class##_Construct(Class** params, zAlloc* allocator) {                                           \
        return construct(params, allocator, [](Class& made) { return makeParts(&made); });                   \
    }                                                                                                        \
    zResult Class##_Clone(Class* source, Class** copy) {                                                     \
        CHECK(source);                                                                                       \
        if (!copy) return zFailure_BadArgument;                                                              \
        Owned<Class> made;                                                                                   \
        TRY(Class##_Construct(made.out(), nullptr));                                                         \
        TRY(Class##_Assign(made, source));                                                                   \
        *copy = made.release();                                                                              \
        return 1;                                                                                            \
    }                                                                                                        \
    zResult Class##_Assign(Class* params, Class* source) {                                                   \
        CHECK(params);                                                                                       \
        CHECK(source);                                                                                       \
        TRY(copyParts(params, source));                                                                      \
        params->settings = source->settings;                                                                 \
        return 1;                                                                                            \
    }

#define DEFINE_TOOL_PARAMS_WITH_REGION(Class)                                                                \
    DEFINE_TOOL_PARAMS(Class)                                                                                \
    RvoRegionParams* Class##_Region(Class* params) {                                                         \
        CHECK(params);                                                                                       \
        return params->region;                                                                               \
    }
