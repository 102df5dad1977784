// Measures a line, such as an edge or a ridge, in a region of a height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomEdge);

SXL_API zResult RvoGeomEdge_Construct(RvoGeomEdge** tool, zAlloc* allocator);
SXL_API zResult RvoGeomEdge_RunRegion(RvoGeomEdge* tool, RvoElementItem* item);
