#include "InfoManage/RvoVibrationParams.h"

#include "InfoManage/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoVibrationParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/RvoVibrationParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoVibrationParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoVibrationParams, settings, , __VA_ARGS__)
#include "InfoManage/RvoVibrationParams.fields.h"
