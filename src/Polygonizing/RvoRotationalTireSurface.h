// Unrolls the raw scans of a turning tire.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoRotationalTireSurface);

SXL_API zResult RvoRotationalTireSurface_Construct(RvoRotationalTireSurface** tool, zAlloc* allocator);
SXL_API zResult RvoRotationalTireSurface_Run(RvoRotationalTireSurface* tool, RvoElementItem* item);
