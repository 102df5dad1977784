#include "InfoManage/ToolParams/RvoSphereParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoSphereParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSphereParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoSphereParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoSphereParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSphereParams.fields.h"
