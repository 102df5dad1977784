#include "InfoManage/ToolParams/RvlSimulatorParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvlSimulatorParams : zObject {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvlSimulatorParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS(RvlSimulatorParams)

#define FIELD(kind, ...) DEFINE_##kind(RvlSimulatorParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvlSimulatorParams.fields.h"
