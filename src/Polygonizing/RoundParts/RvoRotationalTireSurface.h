// Unrolls the raw scans of a turning tire: a column for each angle about its axis, a row for each angle about
// the centre of its profile. As heights it gives the distances from that centre; columns and rows are steps
// in degrees then.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoRotationalTireSurface);

SXL_API zResult RvoRotationalTireSurface_Construct(RvoRotationalTireSurface** tool, zAlloc* allocator);
SXL_API zResult RvoRotationalTireSurface_Run(RvoRotationalTireSurface* tool, RvoElementItem* item);
