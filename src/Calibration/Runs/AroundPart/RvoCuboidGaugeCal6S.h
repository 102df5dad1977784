// Aligns the sensors around a cuboid gauge plate, mostly six: examples/ring.cpp.
#pragma once

#include "Platform/Declare.h"

struct RvoCuboidGaugePlate;
struct RvoElementItem;
struct RvoGeomBcd;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCuboidGaugeCal6S);

SXL_API zResult RvoCuboidGaugeCal6S_Construct(RvoCuboidGaugeCal6S** tool, zAlloc* allocator);
SXL_API zResult RvoCuboidGaugeCal6S_SetSurface(RvoCuboidGaugeCal6S* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoCuboidGaugeCal6S_SetSensorConfig(RvoCuboidGaugeCal6S* tool, RvoSensorConfig* config);
SXL_API zResult RvoCuboidGaugeCal6S_SetPlate(RvoCuboidGaugeCal6S* tool, RvoCuboidGaugePlate* plate);
SXL_API zResult RvoCuboidGaugeCal6S_SetBcdFile(RvoCuboidGaugeCal6S* tool,
                                               RvoGeomBcd* mesh); // kept for the host
SXL_API zResult RvoCuboidGaugeCal6S_SetReportFileName(RvoCuboidGaugeCal6S* tool, const char* path);
SXL_API zResult RvoCuboidGaugeCal6S_SetSensorCount(RvoCuboidGaugeCal6S* tool, z32s count);
SXL_API zResult RvoCuboidGaugeCal6S_SetStep(RvoCuboidGaugeCal6S* tool, z32s step);
SXL_API zResult RvoCuboidGaugeCal6S_Run(RvoCuboidGaugeCal6S* tool, RvoElementItem* item);
