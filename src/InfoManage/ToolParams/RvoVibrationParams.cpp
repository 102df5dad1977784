#include "InfoManage/ToolParams/RvoVibrationParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoVibrationParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVibrationParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoVibrationParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoVibrationParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVibrationParams.fields.h"
