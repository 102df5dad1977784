// Finds the flat faces and the balls of a calibration body in a height map.
//
// A run leaves a list of RvoPlaneSphereParam in the item's extra parameters: the planes, from the top of the
// map down, then the spheres, the largest first. The mask of the item's sensor and frame becomes a map of
// their numbers (planeIndex), with 0 elsewhere. Without any, the list is empty and the mask stays as it was.
//
// Calibrations call it: they choose the sensor and frame of the item, and set its process status.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoPlaneRecord.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomPlaneSphere);

SXL_API zResult RvoGeomPlaneSphere_Construct(RvoGeomPlaneSphere** tool, zAlloc* allocator);
// Returns 0 when there is no map to work on.
SXL_API zResult RvoGeomPlaneSphere_Run(RvoGeomPlaneSphere* tool, RvoElementItem* item);

// The largest ones are reported, at most 250 of each kind.
SXL_API zResult RvoGeomPlaneSphere_SetMaxPlaneCount(RvoGeomPlaneSphere* tool, z32s count);
SXL_API zResult RvoGeomPlaneSphere_SetMaxSphereCount(RvoGeomPlaneSphere* tool, z32s count);
// mm. Spheres lie between them. Unless both are set, it is 30 pixels to half the map.
SXL_API zResult RvoGeomPlaneSphere_SetMinRadius(RvoGeomPlaneSphere* tool, z64f radius);
SXL_API zResult RvoGeomPlaneSphere_SetMaxRadius(RvoGeomPlaneSphere* tool, z64f radius);
// The least width of a plane, as a share of its length.
SXL_API zResult RvoGeomPlaneSphere_SetScatterTolerance(RvoGeomPlaneSphere* tool, z64f ratio);
// How many deviations a pixel may lie off its plane; only above 1.
SXL_API zResult RvoGeomPlaneSphere_SetToleranceRate(RvoGeomPlaneSphere* tool, z64f rate);

// Kept for hosts: no run reads them.
SXL_API zResult RvoGeomPlaneSphere_SetRepeat(RvoGeomPlaneSphere* tool, z32s repeat);
SXL_API zResult RvoGeomPlaneSphere_SetOutliersRate(RvoGeomPlaneSphere* tool, z64f rate);
SXL_API zResult RvoGeomPlaneSphere_SetScrrenOut(RvoGeomPlaneSphere* tool, z32s flag);
SXL_API zResult RvoGeomPlaneSphere_SetScale(RvoGeomPlaneSphere* tool, zPoint3d64f scale);
SXL_API zResult RvoGeomPlaneSphere_SetOffset(RvoGeomPlaneSphere* tool, zPoint3d64f offset);
