// Finds the corners of a checker board in a height map or an image.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoCheckerBoard);

SXL_API zResult RvoCheckerBoard_Construct(RvoCheckerBoard** tool, zAlloc* allocator);
SXL_API zResult RvoCheckerBoard_Run(RvoCheckerBoard* tool, RvoElementItem* item);
