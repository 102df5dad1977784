#include "InfoManage/ToolParams/RvoVolumeParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

struct RvoVolumeParams : ParamsWithRegion {
    struct {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVolumeParams.fields.h"
    } settings;
};
DEFINE_TOOL_PARAMS_WITH_REGION(RvoVolumeParams)

#define FIELD(kind, ...) DEFINE_##kind(RvoVolumeParams, settings, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoVolumeParams.fields.h"
