// Vertex maps: where the vertices of a mesh lie in another frame, and the height maps that are drawn from
// them.
#pragma once

#include "MeshData/RvoGeomBcd.h"

// Vertex maps replace an older one. A mesh without data keeps what it has.

// Places the vertices by `toMap`. The records' Value is the component of the vertex normal along the view's z
// axis; `view` becomes the mesh's view transform.
SXL_API zResult RvoGeomBcd_TransformVertexMap32f(RvoGeomBcd* mesh, const RvoTransform3D* view,
                                                 const RvoTransform3D* toMap);
// Fills the map that there is by the view transform, in units of the scale, and measures its range. 0 without
// a map.
SXL_API zResult RvoGeomBcd_SetVertexMapViewScale(RvoGeomBcd* mesh, const zPoint3d64f* scale);

// Draws the mesh by its vertex map of columns, rows and heights in steps, which is used up. The highest facet
// wins. Heights (z32s) keep their values where nothing is drawn; the mask (z16s) is 0 there. Elsewhere it is
// 1 to 255, by the slope or by vertex colours, and negative on facets that are steeper than the limit: the
// cosine between their normal and the view's z axis. `isTransposed`: the view transform leads from the view
// to the mesh.
SXL_API zResult RvoGeomBcd_DrawMeshHeightMap(RvoGeomBcd* mesh, zArray2* heights, zArray2* mask,
                                             const RvoTransform3D* view, z64f limit, z32s isTransposed);

// Cuts a round hole around the frame's z axis into the surface that lies in its x-y plane.
SXL_API zResult RvoGeomBcd_TrimCircle(RvoGeomBcd* mesh, const RvoTransform3D* frame, z64f radius);

// ---- unrolled from a cylinder about the z axis of its pose

// A full turn has 4 * quarterTurn columns, from the x axis towards y. Rows are scale y long, from offset y
// on; the third value is the radius. The table isn't read.
SXL_API zResult RvoGeomBcd_TransCylindricalUnwrapVertexMap32f(RvoGeomBcd* mesh, const zArray2* angles,
                                                              const RvoTransform3D* pose, z32s quarterTurn,
                                                              const zPoint3d64f* scale,
                                                              const zPoint3d64f* offset);
// Draws the mesh by that vertex map into zeroed maps of zPoint3d32f: the largest radius in z, without spikes,
// and the point of the cross-section, mirrored in y, in x and y; and the facets' normals. `directions` has
// the cosine and the sine of each column (z32f).
SXL_API zResult RvoGeomBcd_DrawMeshCylinderUnwrapPointCloud(RvoGeomBcd* mesh, zArray2* points,
                                                            zArray2* normals, const zArray2* directions,
                                                            z64f* largestRadius);
// Replaces x and y of such points by the radius's slope along the columns and along the rows.
SXL_API zResult RvoGeomBcd_CylindricalSurfaceDerivation(zArray2* points, const zPoint64f* step);
