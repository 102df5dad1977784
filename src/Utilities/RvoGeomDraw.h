// Drawing into masks and height maps.
#pragma once

#include "Platform/zBase.h"

// Draws a triangle into a height map and its mask. Reorders the three corners.
SXL_API zResult RvoGeomCommon_DrawHeightTriangle(zArray2* heights, zArray2* mask, zPoint3d32f* corners,
                                                 z16s maskValue);
