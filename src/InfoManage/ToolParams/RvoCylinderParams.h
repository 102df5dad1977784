// The tool parameter set of cylinders.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoCylinderParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoCylinderParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoCylinderParams.fields.h"
