#include "InfoManage/ToolParams/RvoCylinderParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoCylinderParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCylinderParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoCylinderParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoCylinderParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCylinderParams.fields.h"
