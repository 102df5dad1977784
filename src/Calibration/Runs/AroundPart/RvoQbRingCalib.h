// Aligns a ring of area sensors that look at a column with six sides and a ball above it.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;

SXL_CLASS(RvoQbRingCalib);

SXL_API zResult RvoQbRingCalib_Construct(RvoQbRingCalib** tool, zAlloc* allocator);
SXL_API zResult RvoQbRingCalib_SetSurface(RvoQbRingCalib* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoQbRingCalib_SetReportFileName(RvoQbRingCalib* tool, const char* path);
// 0, after a message, when the scans don't tell where the sensors are.
SXL_API zResult RvoQbRingCalib_Run(RvoQbRingCalib* tool, RvoElementItem* item);
