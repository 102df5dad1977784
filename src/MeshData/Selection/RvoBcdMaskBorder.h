// Selections on meshes: marks in the records of vertices and facets, and their short form in surface items.
//
// A selected vertex or facet has the value 0 and the mark, any other one the value -1 and no mark. A surface
// item lists the facets along the selection's border and the ring inside of them: it fits the mesh as long as
// the facets keep their numbers.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElementItem;
struct RvoGeomBcd;
struct RvoProfilePoint;

SXL_API zResult RvoGeomBcd_SetAllMask(RvoGeomBcd* mesh, z32u mark);
// What a surface item describes. Its pixel count becomes the number of facets.
SXL_API zResult RvoGeomBcd_SetBorderMask(RvoGeomBcd* mesh, RvoElementItem* item, z32u mark);
// The inside of the item's box. The view's transform becomes that of the box.
SXL_API zResult RvoGeomBcd_SetRegionMask(RvoGeomBcd* mesh, RvoElementItem* item, z32u mark);
// Marks the facets whose normal has a cosine above `leastCosine` to the direction; other facets keep theirs.
// 0 when there are fewer than 34. `centre` is the mean of their corners.
SXL_API zResult RvoGeomBcd_SetDirectionMask(RvoGeomBcd* mesh, zPoint3d64f* centre, z64f directionX,
                                            z64f directionY, z64f directionZ, z64f leastCosine, z32u mark);
// The smallest rectangle in the frame's plane around its origin and the facets that the item lists: its size,
// and the frame moved to its centre and turned along its sides.
SXL_API zResult RvoGeomBcd_SetProjectionRange(RvoGeomBcd* mesh, RvoElementItem* item, RvoTransform3D* frame,
                                              z64f* size);

// Describes the marked facets in the surface element that the mesh is making. 0 when nothing is marked.
SXL_API zResult RvoGeomBcd_CreateMaskBorder(RvoGeomBcd* mesh);
// For each segment of the mesh (the facets' values) in the surface of the same number below a group, and
// back. Where two segments meet, the lower one has the border.
SXL_API zResult RvoGeomBcd_CreateGroupMaskBorder(RvoGeomBcd* mesh, RvoElementItem* group);
SXL_API zResult RvoGeomBcd_SetGroupBorderMask(RvoGeomBcd* mesh, RvoElementItem* group);
// Grows the surface element from the picked points, over everything that goes on smoothly.
SXL_API zResult RvoGeomBcd_CreateSurfaceFromPoint(RvoGeomBcd* mesh);
// Gives a contour item the borders of the active surface. Two of similar length, as around a ring, become
// contours of their own below it.
SXL_API zResult RvoGeomBcd_CreateSurfaceBorderContour(RvoGeomBcd* mesh, RvoElementItem* item);
// Means of the points' normals over their neighbours, `passes` times two; then at length 1. The ends of an
// open contour keep theirs. The work space isn't used.
SXL_API zResult RvoGeomBcd_SmoothContourNormal(RvoProfilePoint* points, zPoint3d32f* work, z32u count,
                                               z32u isClosed, z32u passes);
// Of one component alone, 0 to 2, whose length stays as it comes out.
SXL_API zResult RvoGeomBcd_SmoothContourNormalComponent(RvoProfilePoint* points, zPoint3d32f* work,
                                                        z32u count, z32u component, z32u isClosed,
                                                        z32u passes);

// For walks over a surface: the facets around each vertex, in ascending order. The view point of a vertex has
// in X where they begin among the link facets (z32s), and in Y and Z how many there are. Selections are
// cleared. 0 without vertices.
SXL_API zResult RvoGeomBcd_InitSurfaceVertexLinkMap(RvoGeomBcd* mesh);
SXL_API zArray1* RvoGeomBcd_VertexLinkFacets(RvoGeomBcd* mesh); // null before it
