// Aligns sensors that stand around a bar, or another body, which moves through them.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoSquareBarQaRadialCal);

SXL_API zResult RvoSquareBarQaRadialCal_Construct(RvoSquareBarQaRadialCal** tool, zAlloc* allocator);
SXL_API zResult RvoSquareBarQaRadialCal_SetSurface(RvoSquareBarQaRadialCal* tool,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RvoSquareBarQaRadialCal_SetSensorConfig(RvoSquareBarQaRadialCal* tool,
                                                        RvoSensorConfig* config);
SXL_API zResult RvoSquareBarQaRadialCal_SetReportFileName(RvoSquareBarQaRadialCal* tool, const char* path);
SXL_API zResult RvoSquareBarQaRadialCal_SetSensorCount(RvoSquareBarQaRadialCal* tool, z32s count);
SXL_API zResult RvoSquareBarQaRadialCal_SetFrameCount(RvoSquareBarQaRadialCal* tool, z32s count);
SXL_API zResult RvoSquareBarQaRadialCal_SetStep(RvoSquareBarQaRadialCal* tool, z32s step);
SXL_API zResult RvoSquareBarQaRadialCal_Run(RvoSquareBarQaRadialCal* tool, RvoElementItem* item);
