// Measures the waves that vibration leaves in a height map along x or y, and subtracts them.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomVibration);

SXL_API zResult RvoGeomVibration_Construct(RvoGeomVibration** tool, zAlloc* allocator);
SXL_API zResult RvoGeomVibration_VInitClone(RvoGeomVibration* tool, RvoGeomVibration* source,
                                            zAlloc* allocator);
SXL_API z64s RvoGeomVibration_VSize(RvoGeomVibration* tool);

// Corrects the height maps of all sensors in place; an item for a later sensor than the first one corrects
// that sensor's. The item's detection mode says the direction (mode % 3: x, y, both) and the number of passes
// (mode / 3 + 1), its low threshold the gain: 1 when it isn't set. With decision 1 only the regions that the
// item refers to are corrected.
SXL_API zResult RvoGeomVibration_Run(RvoGeomVibration* tool, RvoElementItem* item);
SXL_API z32s RvoGeomVibration_MinZ(RvoGeomVibration* tool);
