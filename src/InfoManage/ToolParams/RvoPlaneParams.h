// The tool parameter set of planes.
//
// Steps in a plane's region are left out when they are higher than five times the sensor's noise. Across a
// lower one the plane lies half-way between both faces: its region has to lie on one of them.
//
// The flatness is the height from the lowest to the highest point above the best-fit plane, without the 0.3 %
// furthest off at each end. The sensor's noise counts. Bores, chamfers and steps are left out; waves, dents
// and bumps count, and what has steep sides, such as burrs and scratches, does up to the height that
// RvoPlaneParams_SetTolerance sets. The profile mode must stay 3 for this value and for those of the
// histogram, the share of the face within a deviation.
#pragma once

#include "InfoManage/Items/RvoPlaneModes.h"
#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoPlaneParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoPlaneParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoPlaneParams.fields.h"
