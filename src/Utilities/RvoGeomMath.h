// Elementary mathematics: angles, polynomials, small systems of equations.
#pragma once

#include "Platform/zBase.h"

SXL_API z64f RvoGeomMath_Atan2(z64f y, z64f x); // 0 for a zero vector
SXL_API z64f RvoGeomMath_Atan2InDeg(z64f y, z64f x);

// Writes the inverse of an n x n matrix. 0 when it is singular.
SXL_API zResult RvoGeomMath_Inverse(const z64f* matrix, z64f* inverse, z32u n);
