// A calibration body: a plate with an array of pyramids on its inclined sides.
#pragma once

#include "Platform/Class.h"

struct RvoInclinedPyramidParams;

SXL_CLASS(RvoInclinedPyramid);

SXL_API zResult RvoInclinedPyramid_SetParameter(RvoInclinedPyramid* body,
                                                const RvoInclinedPyramidParams* params);
