// Finds the centre and the scale of a rotary table from a checkerboard that was scanned on it.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoCheckerBoard2dCal);

SXL_API zResult RvoCheckerBoard2dCal_Construct(RvoCheckerBoard2dCal** tool, zAlloc* allocator);
SXL_API zResult RvoCheckerBoard2dCal_SetReportFileName(RvoCheckerBoard2dCal* tool,
                                                       const char* path); // kept for callers
SXL_API zResult RvoCheckerBoard2dCal_Run(RvoCheckerBoard2dCal* tool, RvoElementItem* item);
