// The tool parameter set of ellipses.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoEllipseParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoEllipseParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEllipseParams.fields.h"
