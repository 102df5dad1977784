#include "InfoManage/ToolParams/RvoCircleParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoCircleParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCircleParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoCircleParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoCircleParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCircleParams.fields.h"
