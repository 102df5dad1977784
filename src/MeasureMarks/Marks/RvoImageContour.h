// Finds contours in the images of cameras.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoImageContour);

SXL_API zResult RvoImageContour_Construct(RvoImageContour** tool, zAlloc* allocator);
SXL_API zResult RvoImageContour_Run(RvoImageContour* tool, RvoElementItem* item);
