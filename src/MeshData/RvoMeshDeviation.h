// The distribution of a mesh's vertex values.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Gives the item 21 percentiles of the values that count, and the mesh their histogram. The curvature array
// holds them in millimetres afterwards. RvoGeomBcd_VertexDeviationRange must have run.
SXL_API zResult RvoGeomBcd_AddDeviationStatics(RvoGeomBcd* mesh, RvoElementItem* item);
// Makes the curvatures the values of vertices and facets.
SXL_API zResult RvoGeomBcd_CopyCurvatureForDisplay(RvoGeomBcd* mesh);
