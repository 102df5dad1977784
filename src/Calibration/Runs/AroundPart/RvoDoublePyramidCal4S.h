// Aligns sensors with a plate of double pyramids.
#pragma once

#include "Platform/Declare.h"

struct RvoCuboidGaugePlate;
struct RvoElementItem;
struct RvoGeomBcd;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoDoublePyramidCal4S);

SXL_API zResult RvoDoublePyramidCal4S_Construct(RvoDoublePyramidCal4S** tool, zAlloc* allocator);
SXL_API zResult RvoDoublePyramidCal4S_SetSurface(RvoDoublePyramidCal4S* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoDoublePyramidCal4S_SetSensorConfig(RvoDoublePyramidCal4S* tool, RvoSensorConfig* config);
SXL_API zResult RvoDoublePyramidCal4S_SetPlate(RvoDoublePyramidCal4S* tool, RvoCuboidGaugePlate* plate);
SXL_API zResult RvoDoublePyramidCal4S_SetBcdFile(RvoDoublePyramidCal4S* tool,
                                                 RvoGeomBcd* mesh); // kept for the host
SXL_API zResult RvoDoublePyramidCal4S_SetReportFileName(RvoDoublePyramidCal4S* tool, const char* path);
SXL_API zResult RvoDoublePyramidCal4S_SetSensorCount(RvoDoublePyramidCal4S* tool, z32s count);
SXL_API zResult RvoDoublePyramidCal4S_SetStep(RvoDoublePyramidCal4S* tool, z32s step);
SXL_API zResult RvoDoublePyramidCal4S_Run(RvoDoublePyramidCal4S* tool, RvoElementItem* item);
