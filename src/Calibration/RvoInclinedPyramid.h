// A calibration body: a plate with an array of pyramids on its inclined sides.
#pragma once

#include "Platform/Class.h"

struct RvoGlobalParams;
struct RvoInclinedPyramidParams;

SXL_CLASS(RvoInclinedPyramid);

SXL_API zResult RvoInclinedPyramid_Construct(RvoInclinedPyramid** body, zAlloc* allocator);
SXL_API zResult RvoInclinedPyramid_SetGlobalParams(RvoInclinedPyramid* body, RvoGlobalParams* params);
SXL_API zResult RvoInclinedPyramid_SetParameter(RvoInclinedPyramid* body,
                                                const RvoInclinedPyramidParams* params);
