// The tool parameter set of simulated scans.
#pragma once

#include "InfoManage/ToolParams/ToolParams.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

TOOL_PARAMS(RvlSimulatorParams);
#define FIELD(kind, ...) DECLARE_##kind(RvlSimulatorParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvlSimulatorParams.fields.h"
