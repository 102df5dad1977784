#include "InfoManage/ToolParams/RvoCornerParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoCornerParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCornerParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoCornerParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoCornerParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCornerParams.fields.h"
