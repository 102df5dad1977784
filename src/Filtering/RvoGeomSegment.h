// Splits a height map into the areas that stand out of it, and measures them.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoGeomSegment);

SXL_API zResult RvoGeomSegment_Construct(RvoGeomSegment** tool, zAlloc* allocator);
SXL_API zResult RvoGeomSegment_RunVolumeDetection(RvoGeomSegment* tool, RvoElement* element,
                                                  RvoElementItem* item);
