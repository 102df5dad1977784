// Collects the scans of a line grid that calibrate a surface sensor, one for each frame.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoQcSensorCalib);

SXL_API zResult RvoQcSensorCalib_Construct(RvoQcSensorCalib** tool, zAlloc* allocator);
// The item's reserved integer of the frame tells what to do: 2 and 3 find the line grid with the item's child
// for it and keep its polynomials, 0, 1 and 4 to 9 write the maps of the frame to c:\temp. Frames from 8 on
// are ignored. `mode` has no meaning.
SXL_API zResult RvoQcSensorCalib_Run(RvoQcSensorCalib* tool, RvoElementItem* item, z32s mode);
SXL_API zResult RvoQcSensorCalib_RunFinal(RvoQcSensorCalib* tool); // does nothing
SXL_API zBool RvoQcSensorCalib_IsFinal(RvoQcSensorCalib* tool);    // never
SXL_API zResult RvoQcSensorCalib_SetStep(RvoQcSensorCalib* tool, z32s steps);
