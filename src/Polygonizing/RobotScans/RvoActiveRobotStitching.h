// Joins the point clouds that a robot-guided sensor delivers.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;

SXL_CLASS(RvoActiveRobotStitching);

SXL_API zResult RvoActiveRobotStitching_Construct(RvoActiveRobotStitching** tool, zAlloc* allocator);
SXL_API zResult RvoActiveRobotStitching_SetSurface(RvoActiveRobotStitching* tool,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RvoActiveRobotStitching_Run(RvoActiveRobotStitching* tool, RvoElementItem* item);
