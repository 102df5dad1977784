// A calibration body: a plate with wedges and pyramids.
#pragma once

#include "Platform/Class.h"

struct RvoWedgePyramidParams;

SXL_CLASS(RvoWedgePyramid);

SXL_API zResult RvoWedgePyramid_Construct(RvoWedgePyramid** body, zAlloc* allocator);
SXL_API zResult RvoWedgePyramid_Clone(RvoWedgePyramid* source,
                                      RvoWedgePyramid** body); // `body` is set on success only
SXL_API zResult RvoWedgePyramid_SetPyramidParameter(RvoWedgePyramid* body,
                                                    const RvoWedgePyramidParams* params);
