#include "InfoManage/ToolParams/RvoContourParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoContourParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoContourParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoContourParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoContourParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoContourParams.fields.h"
