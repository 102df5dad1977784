#include "InfoManage/ToolParams/RvoPolynomialParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoPolynomialParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPolynomialParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoPolynomialParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoPolynomialParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPolynomialParams.fields.h"
