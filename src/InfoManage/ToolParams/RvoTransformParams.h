// The tool parameter set of a job's transform item.
#pragma once

#include "InfoManage/ToolParams/ToolParams.h"

TOOL_PARAMS(RvoTransformParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoTransformParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoTransformParams.fields.h"
