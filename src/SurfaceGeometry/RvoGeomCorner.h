// Finds a characteristic point in a region of a height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomCorner);

SXL_API zResult RvoGeomCorner_Construct(RvoGeomCorner** tool, zAlloc* allocator);
SXL_API zResult RvoGeomCorner_Run(RvoGeomCorner* tool, RvoElementItem* item);
