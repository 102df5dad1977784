// Separates the layers of a raw profile, such as the two faces of a glass.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoSeparateParallelContour);

SXL_API zResult RvoSeparateParallelContour_Construct(RvoSeparateParallelContour** tool, zAlloc* allocator);
SXL_API zResult RvoSeparateParallelContour_Run(RvoSeparateParallelContour* tool, RvoElementItem* item);
