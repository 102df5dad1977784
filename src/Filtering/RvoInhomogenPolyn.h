// Removes the form of a height map: a polynomial with an order of its own in x and in y.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoInhomogenPolyn);

// Maps (z32s, the mask z16s) stay the caller's. Without an output map the result replaces the input.
SXL_API zResult RvoInhomogenPolyn_Construct(RvoInhomogenPolyn** fit, zAlloc* allocator);
SXL_API zResult RvoInhomogenPolyn_SetInputMap(RvoInhomogenPolyn* fit, zArray2* map);
SXL_API zResult RvoInhomogenPolyn_SetOutputMap(RvoInhomogenPolyn* fit, zArray2* map);
// In use, only pixels whose mask is above 0 count, in rows that are more than half valid; the others become
// 0.
SXL_API zResult RvoInhomogenPolyn_SetMaskMap(RvoInhomogenPolyn* fit, zArray2* mask, z32s use);
SXL_API zResult RvoInhomogenPolyn_SetScale(RvoInhomogenPolyn* fit, const zPoint3d64f* scale); // mm
SXL_API zResult RvoInhomogenPolyn_SetOrder(RvoInhomogenPolyn* fit, z32s orderX, z32s orderY); // 0 to 8

// Writes the height above the fitted form. The item, which may be null, gets the fit as its result.
SXL_API zResult RvoInhomogenPolyn_Run(RvoInhomogenPolyn* fit, RvoElementItem* item);
SXL_API z32s RvoInhomogenPolyn_IsSuccess(RvoInhomogenPolyn* fit);
// Entry (i, j) belongs to x^i y^j, in mm. Null before a run and after one that gave it to an item.
SXL_API zArray2* RvoInhomogenPolyn_Parameters(RvoInhomogenPolyn* fit);
