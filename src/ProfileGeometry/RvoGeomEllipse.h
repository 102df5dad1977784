// Measures a circle in a region of a height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomEllipse);

SXL_API zResult RvoGeomEllipse_Construct(RvoGeomEllipse** tool, zAlloc* allocator);
SXL_API zResult RvoGeomEllipse_RunRegionCircle(RvoGeomEllipse* tool, RvoElementItem* item);
