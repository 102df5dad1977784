// Finds cylinders in a height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RVOGeomCylinder);

SXL_API zResult RVOGeomCylinder_Construct(RVOGeomCylinder** tool, zAlloc* allocator);
SXL_API zResult RVOGeomCylinder_Run(RVOGeomCylinder* tool, RvoElement* element, RvoElementItem* item);
