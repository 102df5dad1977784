// The tool parameter set of contours with bands across them.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoContourParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoContourParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoContourParams.fields.h"
