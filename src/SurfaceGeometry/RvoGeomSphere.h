// Finds spheres in a height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoGeomSphere);

SXL_API zResult RvoGeomSphere_Construct(RvoGeomSphere** tool, zAlloc* allocator);
SXL_API zResult RvoGeomSphere_RunDetection(RvoGeomSphere* tool, RvoElement* element, RvoElementItem* item);
