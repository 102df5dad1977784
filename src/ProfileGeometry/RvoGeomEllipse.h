// Measures a circle in a region of a height map: a hole, a stud or a ring.
//
// A hole may have a floor or none. What counts is the circle as it is seen from above: on a slope that is an
// ellipse, and the diameter is the mean of its axes. Of several circles, the one that fits the item's
// template best counts, else the one next to the nominal radius, else the one next to the middle. Circles
// that are cut off by the region's border don't. RvoGeomEllipse.cpp says how they are measured.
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
