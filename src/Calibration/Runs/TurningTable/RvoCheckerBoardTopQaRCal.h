// The place of sensors that look at a checker board from above. There is no method for it yet: a run changes
// nothing, and its item stays without a result.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCheckerBoardTopQaRCal);

SXL_API zResult RvoCheckerBoardTopQaRCal_Construct(RvoCheckerBoardTopQaRCal** tool, zAlloc* allocator);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetSurface(RvoCheckerBoardTopQaRCal* tool,
                                                    RVOElementSurfaceData* surface);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetSensorConfig(RvoCheckerBoardTopQaRCal* tool,
                                                         RvoSensorConfig* config);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetReportFileName(RvoCheckerBoardTopQaRCal* tool, const char* path);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetSensorCount(RvoCheckerBoardTopQaRCal* tool, z32s count);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetStep(RvoCheckerBoardTopQaRCal* tool, z32s step);
SXL_API zResult RvoCheckerBoardTopQaRCal_SetMarginX(RvoCheckerBoardTopQaRCal* tool, z32s margin);
SXL_API zResult RvoCheckerBoardTopQaRCal_Run(RvoCheckerBoardTopQaRCal* tool, RvoElementItem* item);
