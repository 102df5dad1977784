// Aligns calibrated cameras with images of a checker board.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCameraCheckerAlign);

SXL_API zResult RvoCameraCheckerAlign_Construct(RvoCameraCheckerAlign** tool, zAlloc* allocator);
SXL_API zResult RvoCameraCheckerAlign_SetSurface(RvoCameraCheckerAlign* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoCameraCheckerAlign_SetSensorConfig(RvoCameraCheckerAlign* tool, RvoSensorConfig* config);
SXL_API zResult RvoCameraCheckerAlign_Setup(RvoCameraCheckerAlign* tool); // after the links
SXL_API zResult RvoCameraCheckerAlign_Run(RvoCameraCheckerAlign* tool, RvoElementItem* item);
