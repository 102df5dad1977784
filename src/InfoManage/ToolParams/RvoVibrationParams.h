// The tool parameter set of the correction of vibrations.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoVibrationParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoVibrationParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVibrationParams.fields.h"
