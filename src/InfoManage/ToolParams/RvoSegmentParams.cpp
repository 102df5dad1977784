#include "InfoManage/ToolParams/RvoSegmentParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoSegmentParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSegmentParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoSegmentParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoSegmentParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSegmentParams.fields.h"
