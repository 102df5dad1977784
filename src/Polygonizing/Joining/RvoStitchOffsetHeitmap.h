// Joins the sensors' height maps of one scan by the poses of the sensors.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoStitchOffsetHeitmap);

SXL_API zResult RvoStitchOffsetHeitmap_Construct(RvoStitchOffsetHeitmap** tool, zAlloc* allocator);
SXL_API zResult RvoStitchOffsetHeitmap_SetSurface(RvoStitchOffsetHeitmap* tool,
                                                  RVOElementSurfaceData* surface);
SXL_API zResult RvoStitchOffsetHeitmap_SetSensorConfig(RvoStitchOffsetHeitmap* tool, RvoSensorConfig* config);
SXL_API zResult RvoStitchOffsetHeitmap_Run(RvoStitchOffsetHeitmap* tool, RvoElementItem* item);
