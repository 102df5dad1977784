#include "InfoManage/RvoEllipseParams.h"

#include "InfoManage/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoEllipseParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/RvoEllipseParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoEllipseParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoEllipseParams, settings, , __VA_ARGS__)
#include "InfoManage/RvoEllipseParams.fields.h"
