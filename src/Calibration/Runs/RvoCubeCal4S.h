// Aligns the sensors of a system with one scan of a body that all of them see.
#pragma once

#include "Platform/Declare.h"

struct RvoCuboidGaugePlate;
struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCubeCal4S);

SXL_API zResult RvoCubeCal4S_Construct(RvoCubeCal4S** tool, zAlloc* allocator);
SXL_API zResult RvoCubeCal4S_SetSurface(RvoCubeCal4S* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoCubeCal4S_SetSensorConfig(RvoCubeCal4S* tool, RvoSensorConfig* config);
SXL_API zResult RvoCubeCal4S_SetPlate(RvoCubeCal4S* tool, RvoCuboidGaugePlate* plate);
SXL_API zResult RvoCubeCal4S_SetReportFileName(RvoCubeCal4S* tool, const char* path);
SXL_API zResult RvoCubeCal4S_SetSensorCount(RvoCubeCal4S* tool, z32s count);
SXL_API zResult RvoCubeCal4S_SetStep(RvoCubeCal4S* tool, z32s step);
SXL_API zResult RvoCubeCal4S_Run(RvoCubeCal4S* tool, RvoElementItem* item);
