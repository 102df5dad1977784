// Finds a characteristic point: the place in a region of a height map that looks most like a pattern.
//
// A run learns the pattern at the middle of its region. Once the item has a template and is to refer to it,
// runs find the place whose surroundings match that, also when it has moved, turned or lies higher.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomCorner);

SXL_API zResult RvoGeomCorner_Construct(RvoGeomCorner** tool, zAlloc* allocator);
// The item needs a region among its references. Returns 1 as well when there is no such place; then the point
// isn't marked as measured.
SXL_API zResult RvoGeomCorner_Run(RvoGeomCorner* tool, RvoElementItem* item);
