// The tool parameter set of planes.
#pragma once

#include "InfoManage/Items/RvoPlaneModes.h"
#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoPlaneParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoPlaneParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPlaneParams.fields.h"
