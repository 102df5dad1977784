// The tool parameter set of circles, and stick markers.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoCircleParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoCircleParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCircleParams.fields.h"
