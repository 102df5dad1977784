// Splits the long edges of meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// Halves edges until the mesh has `factor` times as many vertices or facets, or is as fine as its height
// maps.
SXL_API zResult RvoGeomBcd_RefineSurface(RvoGeomBcd* mesh, z64f factor);
// Brings new vertices to about this distance. A mesh that is nearly as fine already stays as it is, and so
// does one that would get more than 12 million facets: that fails.
SXL_API zResult RvoGeomBcd_RefineSurfaceWithDistance(RvoGeomBcd* mesh, z64f distance);
// Joins vertices from number RvoGeomBcd_VertexOffset on that lie in the same cell of the DigResolution grid,
// and moves them onto the grid. The vertices before them stay.
SXL_API zResult RvoGeomBcd_CombinePoint(RvoGeomBcd* mesh);
