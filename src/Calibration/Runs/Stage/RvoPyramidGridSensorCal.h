// Calibrates sensors with a plate of pyramids that moves along the Y axis.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSidePyramid;

SXL_CLASS(RvoPyramidGridSensorCal);

SXL_API zResult RvoPyramidGridSensorCal_Construct(RvoPyramidGridSensorCal** tool, zAlloc* allocator);
SXL_API zResult RvoPyramidGridSensorCal_SetSurface(RvoPyramidGridSensorCal* tool,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RvoPyramidGridSensorCal_SetPyramidGrid(RvoPyramidGridSensorCal* tool, RvoSidePyramid* body);
SXL_API zResult RvoPyramidGridSensorCal_SetReportFileName(RvoPyramidGridSensorCal* tool, const char* path);
SXL_API zResult RvoPyramidGridSensorCal_SetSensorCount(RvoPyramidGridSensorCal* tool, z32s count);
SXL_API zResult RvoPyramidGridSensorCal_SetStep(RvoPyramidGridSensorCal* tool, z32s step);
SXL_API zResult RvoPyramidGridSensorCal_Run(RvoPyramidGridSensorCal* tool, RvoElementItem* item);
