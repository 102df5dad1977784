// A calibration body: a plate with a grid of pyramids.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoPyramidGrid);

SXL_API zResult RvoPyramidGrid_Clone(RvoPyramidGrid* source,
                                     RvoPyramidGrid** body); // `body` is set on success only
