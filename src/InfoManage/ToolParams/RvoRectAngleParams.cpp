#include "InfoManage/ToolParams/RvoRectAngleParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoRectAngleParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRectAngleParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoRectAngleParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoRectAngleParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRectAngleParams.fields.h"
