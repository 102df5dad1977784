// Measures a drilled hole: a countersink, a bore, or both, below a measured plane.
//
// The hole's item has settings and results below it, found by their commands: the plane (first, already
// measured), the cone with its upper and lower circle, and the cylinder with its own. What the map doesn't
// show stays unmeasured: a sensor that looks straight into a bore sees no wall.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoSurfaceDrilledHole);

// Which wall the map of differences shows, and whether both have one axis.
enum RvoDrilledHoleMode : z32s {
    RvoDrilledHoleMode_Cone = 0,
    RvoDrilledHoleMode_Cylinder = 1,
    RvoDrilledHoleMode_Both = 2,
    RvoDrilledHoleMode_CommonAxis = 3 // both
};

SXL_API zResult RvoSurfaceDrilledHole_Construct(RvoSurfaceDrilledHole** tool, zAlloc* allocator);
// Returns 1 as well when there is no hole; then no result is marked as measured.
SXL_API zResult RvoSurfaceDrilledHole_Run(RvoSurfaceDrilledHole* tool, RvoElementItem* item);
