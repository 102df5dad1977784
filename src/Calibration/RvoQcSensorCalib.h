// Calibrates a surface sensor with scans of a line grid, one for each frame.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoQcSensorCalib);

SXL_API zResult RvoQcSensorCalib_Construct(RvoQcSensorCalib** tool, zAlloc* allocator);
SXL_API zResult RvoQcSensorCalib_Run(RvoQcSensorCalib* tool, RvoElementItem* item, z32s mode);
