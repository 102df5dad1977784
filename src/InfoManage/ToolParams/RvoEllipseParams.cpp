#include "InfoManage/ToolParams/RvoEllipseParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoEllipseParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEllipseParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoEllipseParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoEllipseParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEllipseParams.fields.h"
