// The tool parameter set of rectangles.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoRectAngleParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoRectAngleParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRectAngleParams.fields.h"
