// The tool parameter set of volumes.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoVolumeParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoVolumeParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVolumeParams.fields.h"
