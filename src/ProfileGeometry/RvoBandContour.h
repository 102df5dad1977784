// Follows a contour and measures the bands across it.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoBandContour);

SXL_API zResult RvoBandContour_Construct(RvoBandContour** tool, zAlloc* allocator);
// `maskValue` marks the pixels that count. `fitPlane` gives the result a height and a direction.
SXL_API zResult RvoBandContour_Run(RvoBandContour* tool, RvoElementItem* item, z16s maskValue);
SXL_API zResult RvoBandContour_Run1(RvoBandContour* tool, RvoElementItem* item, z16s maskValue,
                                    z32s fitPlane);
SXL_API zResult RvoBandContour_Run2(RvoBandContour* tool, RvoElementItem* item, z16s maskValue,
                                    z32s fitPlane);
