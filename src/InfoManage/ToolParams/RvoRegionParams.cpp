#include "InfoManage/ToolParams/RvoRegionParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoRegionParams : zObject {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRegionParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS(RvoRegionParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoRegionParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRegionParams.fields.h"
