// The tool parameter set of the regions in which a tool looks for its item.
#pragma once

#include "InfoManage/ToolParams/ToolParams.h"

TOOL_PARAMS(RvoRegionParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoRegionParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoRegionParams.fields.h"

// Declares a set that owns one of regions. Changes of it are made in place.
#define TOOL_PARAMS_WITH_REGION(Class)                                                                       \
    TOOL_PARAMS(Class);                                                                                      \
    SXL_API RvoRegionParams* Class##_Region(Class* params)
