// Weights as in RvoSubPixLut, for cells that are not square: a Gaussian with a width and a reach for each
// axis.
//
// Positions count from half a cell before the cell's centre: position W/2 is the centre. The weights of
// position (x, y) start at (y W + x)(2 ThickX + 1)(2 ThickY + 1).
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoSubPixEllipseLut);

SXL_API zResult RvoSubPixEllipseLut_Construct(RvoSubPixEllipseLut** lut, zAlloc* allocator);
SXL_API zResult RvoSubPixEllipseLut_Setup(RvoSubPixEllipseLut* lut, z32s copies);
SXL_API zResult RvoSubPixEllipseLut_CheckSetup(RvoSubPixEllipseLut* lut, z32s copies);
SXL_API zArray1* RvoSubPixEllipseLut_Data(RvoSubPixEllipseLut* lut, z32s copy);

SXL_API z32f RvoSubPixEllipseLut_SigmaX(RvoSubPixEllipseLut* lut);
SXL_API z32f RvoSubPixEllipseLut_SigmaY(RvoSubPixEllipseLut* lut);
SXL_API z16u RvoSubPixEllipseLut_ThickX(RvoSubPixEllipseLut* lut);
SXL_API z16u RvoSubPixEllipseLut_ThickY(RvoSubPixEllipseLut* lut);
SXL_API z16u RvoSubPixEllipseLut_WidthShift(RvoSubPixEllipseLut* lut);
SXL_API z16u RvoSubPixEllipseLut_WeightPow(RvoSubPixEllipseLut* lut);
SXL_API z16s RvoSubPixEllipseLut_MaxValue(RvoSubPixEllipseLut* lut);
SXL_API z16s RvoSubPixEllipseLut_Threshold(RvoSubPixEllipseLut* lut);

// Sigma is the distance, in cells, at which the weight falls to half.
SXL_API zResult RvoSubPixEllipseLut_SetSigmaX(RvoSubPixEllipseLut* lut, z32f sigma);
SXL_API zResult RvoSubPixEllipseLut_SetSigmaY(RvoSubPixEllipseLut* lut, z32f sigma);
SXL_API zResult RvoSubPixEllipseLut_SetThickX(RvoSubPixEllipseLut* lut, z16u thick);
SXL_API zResult RvoSubPixEllipseLut_SetThickY(RvoSubPixEllipseLut* lut, z16u thick);
SXL_API zResult RvoSubPixEllipseLut_SetWidthShift(RvoSubPixEllipseLut* lut, z16u shift);
SXL_API zResult RvoSubPixEllipseLut_SetWeightPow(RvoSubPixEllipseLut* lut, z16u power);
// Sets WeightPow to half of the value and Threshold to a third.
SXL_API zResult RvoSubPixEllipseLut_SetMaxValue(RvoSubPixEllipseLut* lut, z16s value);
SXL_API zResult RvoSubPixEllipseLut_SetThreshold(RvoSubPixEllipseLut* lut, z16s value);
