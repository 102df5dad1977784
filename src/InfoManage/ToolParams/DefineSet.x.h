// Defines the tool parameter set called SET, which derives from BASE: zObject, or ParamsWithRegion where
// nothing is said. Included once for each set.

#define WITH(macro, ...) macro(__VA_ARGS__) // puts in what SET stands for
#define FIELDS_OF(Set) <InfoManage/ToolParams/Set.fields.h>

#ifndef BASE
#define BASE ParamsWithRegion
#define HAS_REGION
#endif

struct SET : BASE {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include FIELDS_OF(SET)
    } settings;
};

#ifdef HAS_REGION
WITH(DEFINE_TOOL_PARAMS_WITH_REGION, SET)
#else
WITH(DEFINE_TOOL_PARAMS, SET)
#endif

#define FIELD(kind, ...) WITH(DEFINE_##kind, SET, settings, , __VA_ARGS__)
#include FIELDS_OF(SET)

#undef BASE
#undef HAS_REGION
#undef SET
#undef FIELDS_OF
#undef WITH
