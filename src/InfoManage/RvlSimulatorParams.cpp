#include "InfoManage/RvlSimulatorParams.h"

#include "InfoManage/ToolParams.x.h"
#include "Platform/Class.h"

struct RvlSimulatorParams : zObject {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/RvlSimulatorParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS(RvlSimulatorParams)

#define FIELD(kind, ...) DEFINE_##kind(RvlSimulatorParams, settings, , __VA_ARGS__)
#include "InfoManage/RvlSimulatorParams.fields.h"
