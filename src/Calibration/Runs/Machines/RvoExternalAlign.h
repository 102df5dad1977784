// The place of another maker's sensor on a machine with five axes. There is no method for it yet: a run
// changes nothing and finds nothing.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoExternalAlign);

SXL_API zResult RvoExternalAlign_Construct(RvoExternalAlign** tool, zAlloc* allocator);
SXL_API zResult RvoExternalAlign_SetSurface(RvoExternalAlign* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoExternalAlign_SetSensorConfig(RvoExternalAlign* tool, RvoSensorConfig* config);
SXL_API zResult RvoExternalAlign_Run(RvoExternalAlign* tool, RvoElementItem* item);
