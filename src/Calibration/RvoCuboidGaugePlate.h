// A calibration body: a plate with cuboid gauges.
#pragma once

#include "Platform/Class.h"

struct RvoGlobalParams;

SXL_CLASS(RvoCuboidGaugePlate);

SXL_API zResult RvoCuboidGaugePlate_Clone(RvoCuboidGaugePlate* source,
                                          RvoCuboidGaugePlate** body); // `body` is set on success only
SXL_API zResult RvoCuboidGaugePlate_SetGlobalParams(RvoCuboidGaugePlate* body, RvoGlobalParams* params);
