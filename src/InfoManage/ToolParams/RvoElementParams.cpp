#include "InfoManage/ToolParams/RvoElementParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoElementParams : zObject {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoElementParams.fields.h"
    } settings;
#define SET(Name) Owned<Rvo##Name> Name;
    SETS_OF_A_JOB(SET)
#undef SET
};

namespace {

zResult copyParts(RvoElementParams* params, RvoElementParams* source) {
#define SET(Name) TRY(copyOwned(params->Name, source->Name.get(), Rvo##Name##_Assign, Rvo##Name##_Clone));
    SETS_OF_A_JOB(SET)
#undef SET
    return 1;
}

}

DEFINE_TOOL_PARAMS(RvoElementParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoElementParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoElementParams.fields.h"

#define SET(Name)                                                                                            \
    Rvo##Name* RvoElementParams_##Name(RvoElementParams* params, z32s create) {                              \
        CHECK(params);                                                                                       \
        if (create && !params->Name) Rvo##Name##_Construct(params->Name.out(), nullptr);                     \
        return params->Name;                                                                                 \
    }
SETS_OF_A_JOB(SET)
