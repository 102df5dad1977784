// The tool parameter set of edges, which are lines.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

// What kind of edge is looked for.
enum RvoEdgeMode : z32s {
    RvoEdgeMode_Border, // of the data
    RvoEdgeMode_StrongStep,
    RvoEdgeMode_MediumStep,
    RvoEdgeMode_WeakStep,
    RvoEdgeMode_Ridge,
    RvoEdgeMode_Valley
};

TOOL_PARAMS_WITH_REGION(RvoEdgeParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoEdgeParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoEdgeParams.fields.h"
