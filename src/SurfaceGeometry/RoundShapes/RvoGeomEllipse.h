// Measures a circle in a region of a height map: a hole, a stud or a ring.
//
// A hole may have a floor or none. Circles that are cut off by the region's border aren't found.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomEllipse);

SXL_API zResult RvoGeomEllipse_Construct(RvoGeomEllipse** tool, zAlloc* allocator);
// These two are kept for hosts; the second is the width of the window, in bins, that tells levels apart.
SXL_API zResult RvoGeomEllipse_SetgapsFillingMaxRepeat(RvoGeomEllipse* tool, z32s repeat);
SXL_API zResult RvoGeomEllipse_SetMeanShiftWidth(RvoGeomEllipse* tool, z32s width);
// Returns 1 as well when there is no such circle; the item is left as it is then.
SXL_API zResult RvoGeomEllipse_RunRegionCircle(RvoGeomEllipse* tool, RvoElementItem* item);
