// The tool parameter set of a job's transform item.
#pragma once

#include "InfoManage/ToolParams.h"

TOOL_PARAMS(RvoTransformParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoTransformParams, , __VA_ARGS__)
#include "InfoManage/RvoTransformParams.fields.h"
