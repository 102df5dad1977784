// Smooths meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

SXL_API zResult RvoGeomBcd_SmoothFast(RvoGeomBcd* mesh, z32s passes, z64f weight, z32s keepDeviations);
// Mean, spread and colour range of the vertices' deviations.
SXL_API zResult RvoGeomBcd_VertexDeviationRange(RvoGeomBcd* mesh);

// One pass: the first adds up, in the vertex map, how far corners lie off their facets' centres; the second
// moves the vertices by it.
SXL_API zResult RvoGeomBcd_NormalDeviationRms(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_SmoothVertexStep(RvoGeomBcd* mesh);
