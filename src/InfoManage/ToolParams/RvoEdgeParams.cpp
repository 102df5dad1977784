#include "InfoManage/ToolParams/RvoEdgeParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoEdgeParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEdgeParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoEdgeParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoEdgeParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEdgeParams.fields.h"
