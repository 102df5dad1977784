// Regions of interest in height maps.
#pragma once

#include "Platform/Class.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomRegion);

SXL_API zResult RvoGeomRegion_Construct(RvoGeomRegion** region, zAlloc* allocator);
SXL_API zResult RvoGeomRegion_SetMask(RvoGeomRegion* region, z16s maskValue);
// Gives the valid pixels inside the item's region the mask value, in `mask` or, when that is null, in the
// current mask map of the item's surface data. The region's box goes into the item's nominal coordinate: the
// smallest column and row as X and Y, the largest ones as A and B.
SXL_API zResult RvoGeomRegion_DrawRegionMask(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item);
