// The tool parameter set of edges, which are lines.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoEdgeParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoEdgeParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEdgeParams.fields.h"
