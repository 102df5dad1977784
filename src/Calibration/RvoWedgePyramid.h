// A calibration body: a plate with wedges and pyramids.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoWedgePyramid);

SXL_API zResult RvoWedgePyramid_Clone(RvoWedgePyramid* source,
                                      RvoWedgePyramid** body); // `body` is set on success only
