// Puts a surface that was scanned while the part turned on a rotary table back into its shape.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoDistortionResample);

SXL_API zResult RvoDistortionResample_Construct(RvoDistortionResample** tool, zAlloc* allocator);
// The current map of the item's sensor has a row for each angle of the table: scale and offset of y are
// degrees. The calibration says where the sensor stands. The item's sensitivity 2 selects the output: 0 a
// height map seen from above, 1 a point cloud, 2 a mesh. A measured checkerboard among the item's references
// calibrates the table first. The item is only processed, not measured, without a calibration or without an
// enabled output for the result.
SXL_API zResult RvoDistortionResample_Run(RvoDistortionResample* tool, RvoElementItem* item);
