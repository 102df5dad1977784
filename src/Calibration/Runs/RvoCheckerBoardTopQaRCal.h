// Aligns sensors that look from above with a checker board.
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
SXL_API zResult RvoCheckerBoardTopQaRCal_Run(RvoCheckerBoardTopQaRCal* tool, RvoElementItem* item);
