// The tool parameter set of the segmentation of a surface into parts.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoSegmentParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoSegmentParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSegmentParams.fields.h"
