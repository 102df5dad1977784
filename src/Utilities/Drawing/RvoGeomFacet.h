// Triangles and polygons of meshes, and their normals. A facet is three indexes of vertices.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_API zResult RvoGeomCommon_SortTriangle(zPoint3d32f* corners); // by ascending x
// Give a facet's corners by ascending x. 0, and nothing written, when it misses the window; right and bottom
// are outside of it.
SXL_API zBool RvoGeomCommon_OrderFacetCorners(zPoint3d32f* a, zPoint3d32f* b, zPoint3d32f* c,
                                              const zPoint3d32f* points, const z32s* facet, z32s left,
                                              z32s top, z32s right, z32s bottom);
// With one value for each vertex.
SXL_API zBool RvoGeomCommon_OrderFacetCornersWithValues(zPoint3d32f* a, zPoint3d32f* b, zPoint3d32f* c,
                                                        z8u* valueA, z8u* valueB, z8u* valueC,
                                                        const z8u* values, const zPoint3d32f* points,
                                                        const z32s* facet, z32s left, z32s top, z32s right,
                                                        z32s bottom);
SXL_API z32s RvoGeomCommon_NearestTriangleCorner(const zPoint3d32f* points, const z32s* facet, z32s x,
                                                 z32s y); // a vertex index

// Draws a plane rectangle into a height map and its mask.
SXL_API zResult RvoGeomCommon_DrawHeightRect(zArray2* heights, zArray2* mask, const zPoint3d32f* corners,
                                             z16s maskValue);

// Corners that run counter-clockwise face the viewer. A facet without area gives (0, 0, 1).
SXL_API zPoint3d32f RvoGeomCommon_FacetNormal(const zPoint3d32f* points, const z32s* facet);
SXL_API zPoint3d32f RvoGeomCommon_AffineSurfaceNormal3(const zPoint3d32f* corners, zPoint3d64f scale);
// Zero without area.
SXL_API zPoint3d64f RvoGeomCommon_PolygonNormal(zPoint3d64f* normal, const zPoint3d32f* points,
                                                const z32s* indexes, z64f* area, z32s count);
// The angle between the edges to a and b, seen along the normal.
SXL_API z64f RvoGeomCommon_VertexAngle(zPoint3d32f normal, zPoint3d32f vertex, zPoint3d32f a, zPoint3d32f b);
SXL_API zResult RvoGeomCommon_NormalizeVector3(zPoint3d64f* vector); // a zero vector stays zero
