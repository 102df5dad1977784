#include "InfoManage/ToolParams/RvoPlaneParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoPlaneParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPlaneParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoPlaneParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoPlaneParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPlaneParams.fields.h"
