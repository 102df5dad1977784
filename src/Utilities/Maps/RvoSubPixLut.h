// Weights for spreading a sample over the cells around it, by its position inside its cell.
//
// W = 2^WidthShift positions are told apart along each axis, T = Thick cells are reached to each side. The
// weights of a position lie together: those of position (x, y) start at (y W + x)(2T + 1)^2, row by row from
// cell (-T, -T). Positions count from the cell's corner: x / W cells lie between it and the sample. Weights
// fall to 0 at a distance of T cells.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoSubPixLut);

SXL_API zResult RvoSubPixLut_Construct(RvoSubPixLut** lut, zAlloc* allocator);
// Builds the table, and as many copies as there are workers: 1 to 32.
SXL_API zResult RvoSubPixLut_Setup(RvoSubPixLut* lut, z32s copies);
SXL_API zResult RvoSubPixLut_CheckSetup(RvoSubPixLut* lut, z32s copies); // only if something changed
SXL_API zArray1* RvoSubPixLut_Data(RvoSubPixLut* lut, z32s copy); // of z16s; null when there is no such copy

SXL_API z32f RvoSubPixLut_Sigma(RvoSubPixLut* lut);
SXL_API z16u RvoSubPixLut_Thick(RvoSubPixLut* lut);
SXL_API z16u RvoSubPixLut_WidthShift(RvoSubPixLut* lut);
SXL_API z16u RvoSubPixLut_WeightPow(RvoSubPixLut* lut);
SXL_API z16s RvoSubPixLut_MaxValue(RvoSubPixLut* lut);
SXL_API z16s RvoSubPixLut_Threshold(RvoSubPixLut* lut);

SXL_API zResult RvoSubPixLut_SetSigma(RvoSubPixLut* lut,
                                      z32f sigma); // fall-off for a squared cell of distance
SXL_API zResult RvoSubPixLut_SetThick(RvoSubPixLut* lut, z16u thick);
SXL_API zResult RvoSubPixLut_SetWidthShift(RvoSubPixLut* lut, z16u shift);
SXL_API zResult RvoSubPixLut_SetWeightPow(RvoSubPixLut* lut, z16u power);
// The weight at distance 0. Sets WeightPow and Threshold to half of it.
SXL_API zResult RvoSubPixLut_SetMaxValue(RvoSubPixLut* lut, z16s value);
SXL_API zResult RvoSubPixLut_SetThreshold(RvoSubPixLut* lut,
                                          z16s value); // a cell needs more weight to be valid
