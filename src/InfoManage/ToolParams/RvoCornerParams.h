// The tool parameter set of corners, which are points.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoCornerParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoCornerParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCornerParams.fields.h"
