// Labels of features that come in sets.
#pragma once

#include "Platform/zBase.h"

// The text, followed by the index when that is above 0.
SXL_API zResult SetNewLabelWithIndex(zText64& label, const char* text, z32s index);
// The angle A, B or C (`angle` 0 to 2) of the affine pose of axis X, Y, Z or R (`axis` 0 to 3).
SXL_API zResult SetAxisAffineLabel(zText64& label, z32u axis, z32u angle);
