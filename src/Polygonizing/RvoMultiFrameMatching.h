// Joins the profiles of a line sensor on a robot, for jobs that keep the tool between runs.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;

SXL_CLASS(RvoMultiFrameMatching);

SXL_API zResult RvoMultiFrameMatching_Construct(RvoMultiFrameMatching** tool, zAlloc* allocator);
SXL_API zResult RvoMultiFrameMatching_SetSurface(RvoMultiFrameMatching* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoMultiFrameMatching_Run(RvoMultiFrameMatching* tool, RvoElementItem* item);
