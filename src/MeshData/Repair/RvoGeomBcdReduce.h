// Takes badly shaped triangles out of meshes by joining their corners.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// Joins the ends of edges shorter than `distance` that have an end from number RvoGeomBcd_VertexOffset on.
// Facets that lose their area stay, with equal corners.
SXL_API zResult RvoGeomBcd_DeleteSharpTriangle(RvoGeomBcd* mesh, z64f distance);
// Joins the corners of tiny, needle-like and flat triangles, by the mesh's mean edge, and drops what is left.
SXL_API zResult RvoGeomBcd_RemoveSharpTriangles(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomBcd_ReduceSurface(RvoGeomBcd* mesh, z64f value); // kept for hosts: does nothing
SXL_API zResult RvoGeomBcd_UpdateEdgeLengths(RvoGeomBcd* mesh);         // MaxEdgeLength and MeanEdgeLength
