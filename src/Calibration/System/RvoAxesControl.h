// The motion axes of a measuring system for a host that moves them itself: how they follow each other, where
// each one is, and the sensors that they carry.
#pragma once

#include "Platform/Declare.h"

struct RvoSensorConfig;
SXL_CLASS(RvoAxesControl);

SXL_API zResult RvoAxesControl_Construct(RvoAxesControl** control, zAlloc* allocator);
// Reads the axes and sensors of the configuration, which stays the caller's. Axes that it doesn't use stay as
// they were.
SXL_API zResult RvoAxesControl_Setup(RvoAxesControl* control, RvoSensorConfig* config);
// In the axis's own unit. Ignored for an axis that there isn't.
SXL_API zResult RvoAxesControl_SetAxisPosition(RvoAxesControl* control, z64f position, z32s axis);
