// The tool parameter set of spheres.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoSphereParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoSphereParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSphereParams.fields.h"
