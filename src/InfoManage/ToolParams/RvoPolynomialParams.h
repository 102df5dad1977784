// The tool parameter set of polynomial surfaces.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoPolynomialParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoPolynomialParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPolynomialParams.fields.h"
