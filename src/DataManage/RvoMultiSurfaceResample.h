// Prepares the maps for the profiles that one sensor took in one frame while an axis moved.
#pragma once

#include "Platform/Accessors.h"

struct RvoElementItem;

SXL_CLASS(RvoMultiSurfaceResample);

SXL_API zResult RvoMultiSurfaceResample_Construct(RvoMultiSurfaceResample** tool, zAlloc* allocator);
// clang-format off
DECLARE_SET(RvoMultiSurfaceResample, , z32s,  CoordinateSystem) // no reader
DECLARE_SET(RvoMultiSurfaceResample, , zBool, IntensityUsed)    // no reader
DECLARE_SET(RvoMultiSurfaceResample, , zBool, RawDataUsed)      // makes the maps; 1 by default
// clang-format on
// 0, with a message for the user, when the item's measuring system has no such sensor or frame, or when no
// axis moves in the frame. The item and what it links to must live until the next run.
SXL_API zResult RvoMultiSurfaceResample_Run(RvoMultiSurfaceResample* tool, RvoElementItem* item, z32s sensor,
                                            z32s frame);
