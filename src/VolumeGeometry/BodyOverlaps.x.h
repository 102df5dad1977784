// Where bodies of a mesh lie in each other.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

struct BodyOverlaps {   // mm3
    z64f several = 0;   // lies in more than one body: as often as there are others
    z64f insideOut = 0; // lies in bodies whose facets face inwards, and in no other
};

// Between two heights. Most facets of the mesh face outwards, or inwards when it is inside out.
zResult findOverlaps(Items<zPoint3d32f> points, Items<RvoBcdFacet> facets, bool isInsideOut, z64f low,
                     z64f high, BodyOverlaps& found);
