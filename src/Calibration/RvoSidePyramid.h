// A calibration body: a plate with pyramids at its sides.
#pragma once

#include "Platform/Class.h"

struct RvoSidePyramidParams;

SXL_CLASS(RvoSidePyramid);

SXL_API zResult RvoSidePyramid_Clone(RvoSidePyramid* source,
                                     RvoSidePyramid** body); // `body` is set on success only
SXL_API zResult RvoSidePyramid_SetPyramidParameter(RvoSidePyramid* body, const RvoSidePyramidParams* params);
