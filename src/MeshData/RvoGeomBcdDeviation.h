// A value for each vertex and facet of a mesh: how far smoothing moved it, its curvature, its distance to a
// template. The view colours by it.
//
// Values are whole z steps of the mesh. Whoever writes one into a view point sets its State to 1; negative
// states have none. RvoGeomBcd_MeshDeviation makes them count.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Gives the facets the means of their corners. Each pass also fills the next ring of vertices without a
// value.
SXL_API zResult RvoGeomBcd_MeshDeviation(RvoGeomBcd* mesh, z32s passes);
// Mean, standard deviation and RMS of the values that count, and the range of the colours from them. Without
// values the colours stay.
SXL_API zResult RvoGeomBcd_VertexDeviationRange(RvoGeomBcd* mesh);
// The RMS that RvoGeomBcd_VertexDeviationRange found last, in millimetres.
SXL_API z64f RvoGeomBcd_StandardDeviation(RvoGeomBcd* mesh);
// Writes how far the vertices lie above their backup, along their normals.
SXL_API zResult RvoGeomBcd_SmoothingDeviation(RvoGeomBcd* mesh);

// Gives the item 21 percentiles of the values that count, and the mesh their histogram. The curvature array
// holds them in millimetres afterwards. RvoGeomBcd_VertexDeviationRange must have run.
SXL_API zResult RvoGeomBcd_AddDeviationStatics(RvoGeomBcd* mesh, RvoElementItem* item);
// Makes the curvatures the values of vertices and facets.
SXL_API zResult RvoGeomBcd_CopyCurvatureForDisplay(RvoGeomBcd* mesh);
