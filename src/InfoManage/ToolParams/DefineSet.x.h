// Defines the tool parameter set called SET, which derives from BASE: zObject, or ParamsWithRegion where
// nothing is said. Included once for each set.

#define WITH(macro, ...) macro(__VA_ARGS__) // puts in what SET stands for
#define FIELDS_OF(Set) <InfoManage/ToolParams/Set.fields.h>

#ifdef BASE
struct SET : BASE {
#else
struct SET : ParamsWithRegion {
#endif
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include FIELDS_OF(SET)
    } settings;
};

#ifdef BASE
WITH(DEFINE_TOOL_PARAMS, SET)
#else
WITH(DEFINE_TOOL_PARAMS_WITH_REGION, SET)
#endif

#define FIELD(kind, ...) WITH(DEFINE_##kind, SET, settings, , __VA_ARGS__)
#include FIELDS_OF(SET)

#undef BASE
#undef SET
#undef FIELDS_OF
#undef WITH
