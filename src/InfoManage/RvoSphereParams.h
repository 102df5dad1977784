// The tool parameter set of spheres.
#pragma once

#include "InfoManage/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoSphereParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoSphereParams, , __VA_ARGS__)
#include "InfoManage/RvoSphereParams.fields.h"
