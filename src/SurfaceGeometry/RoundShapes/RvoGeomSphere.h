// Measures sphere items, and groups of them, on the height map of their surface data.
//
// The spheres of a group are ordered by size: the one with the most pixels comes first. Where each has to
// keep its place, single items with regions of their own do that.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoGeomSphere);

SXL_API zResult RvoGeomSphere_Construct(RvoGeomSphere** tool, zAlloc* allocator);
// For groups that take any number of spheres; 0 stands for 250, which is the most.
SXL_API zResult RvoGeomSphere_SetMaxSphereCount(RvoGeomSphere* tool, z32s count);
// How many deviations a pixel may lie off and still belong to a sphere: above 1. At first noise tells it. The
// fit doesn't change.
SXL_API zResult RvoGeomSphere_SetToleranceRate(RvoGeomSphere* tool, z64f rate);
// These are kept. A run takes scale and offset from the surface.
SXL_API zResult RvoGeomSphere_SetRepeat(RvoGeomSphere* tool, z32s count);
SXL_API zResult RvoGeomSphere_SetOutliersRate(RvoGeomSphere* tool, z64f rate);
SXL_API zResult RvoGeomSphere_SetScale(RvoGeomSphere* tool, const zPoint3d64f* scale);
SXL_API zResult RvoGeomSphere_SetOffset(RvoGeomSphere* tool, const zPoint3d64f* offset);

// `item` is a sphere, or a group of spheres. The element isn't used.
SXL_API zResult RvoGeomSphere_RunDetection(RvoGeomSphere* tool, RvoElement* element, RvoElementItem* item);
// After a run: copies how far the spheres' pixels lie outside of them, in height steps, into a map of z32s.
SXL_API zResult RvoGeomSphere_SetDifferenceMap(RvoGeomSphere* tool, zArray2* map);
