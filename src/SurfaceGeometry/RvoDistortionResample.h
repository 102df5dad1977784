// Corrects the distortion of a surface that was scanned while the part turned.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoDistortionResample);

SXL_API zResult RvoDistortionResample_Construct(RvoDistortionResample** tool, zAlloc* allocator);
SXL_API zResult RvoDistortionResample_Run(RvoDistortionResample* tool, RvoElementItem* item);
