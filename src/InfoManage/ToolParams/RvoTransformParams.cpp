#include "InfoManage/ToolParams/RvoTransformParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoTransformParams : zObject {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoTransformParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS(RvoTransformParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoTransformParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoTransformParams.fields.h"
