// Joins the frames of a machine with five axes into one mesh, each where the machine has scanned it. For
// items without that command: the profiles of a line sensor on a robot.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;

SXL_CLASS(RvoMultiFrameMatching);

SXL_API zResult RvoMultiFrameMatching_Construct(RvoMultiFrameMatching** tool, zAlloc* allocator);
SXL_API zResult RvoMultiFrameMatching_SetSurface(RvoMultiFrameMatching* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoMultiFrameMatching_Run(RvoMultiFrameMatching* tool, RvoElementItem* item);
