// The curvature of meshes: 1 / radius, positive where the surface bulges towards its normals.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// The item's first sensitivity says over how many rings of facets to average, up to 100. The item gets the
// distribution of the values; those of a surface that it refers to, when there is one.
//
// Noise makes curvatures too large, by less than 5 % from 3.3 (noise radius / spacing^2)^0.8 rings on: points
// 0.13 mm apart on a ball of 5 mm need 3 rings for a noise of 2 um, and 5 for 5 um.
SXL_API zResult RvoGeomBcd_RunCurvature(RvoGeomBcd* mesh, RvoElementItem* item);
SXL_API zResult RvoGeomBcd_ApplyCurvature(RvoGeomBcd* mesh, z32s level);                // with a new item
SXL_API zResult RvoGeomBcd_CreateEdge3DContour(RvoGeomBcd* mesh, RvoElementItem* item); // does nothing
