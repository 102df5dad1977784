// Measures cylinder items, and groups of them, on the height map of their surface data.
//
// The cylinders of a group are ordered by size: the one with the most pixels comes first. Where each has to
// keep its place, single items with regions of their own do that.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RVOGeomCylinder);

SXL_API zResult RVOGeomCylinder_Construct(RVOGeomCylinder** tool, zAlloc* allocator);
// For groups that take any number of cylinders; 0 stands for 250.
SXL_API zResult RVOGeomCylinder_SetMaxCount(RVOGeomCylinder* tool, z32s count);
// The share of the pixels at either end that the form band leaves out.
SXL_API zResult RVOGeomCylinder_SetOutliersRate(RVOGeomCylinder* tool, z64f rate);
// How many deviations a pixel may lie off and still belong to a cylinder: above 1.2. At first noise tells it.
// The fit doesn't change.
SXL_API zResult RVOGeomCylinder_SetToleranceRate(RVOGeomCylinder* tool, z64f rate);
// These are kept. The fit goes on until it stands still.
SXL_API zResult RVOGeomCylinder_SetMaxRepeat(RVOGeomCylinder* tool, z32s count);
SXL_API zResult RVOGeomCylinder_SetScale(RVOGeomCylinder* tool, const zPoint3d64f* scale);

// The element takes the items that a group needs beyond its own; without it there are none.
SXL_API zResult RVOGeomCylinder_Run(RVOGeomCylinder* tool, RvoElement* element, RvoElementItem* item);

enum RvoCylinderMap : z32s {
    RvoCylinderMap_Residuals = 1,     // of the cylinders' pixels, in height steps; marks the others
    RvoCylinderMap_Heights = 3,       // of the fitted cylinders; marks the others
    RvoCylinderMap_MarkCylinders = 4, // in the surface's mask, with 1024
    RvoCylinderMap_MarkOtherPixels = 5
};
// Fills a map of z32s that has the size of the height map, or marks pixels, after a run.
SXL_API zResult RVOGeomCylinder_SetResultMap(RVOGeomCylinder* tool, zArray2* map, z32s kind);
