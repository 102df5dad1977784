// Finds the lines of a grid board and the distortion that they show.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoLineGrid);

SXL_API zResult RvoLineGrid_Construct(RvoLineGrid** tool, zAlloc* allocator);
SXL_API zResult RvoLineGrid_Run(RvoLineGrid* tool, RvoElementItem* item);
