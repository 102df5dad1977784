// The smallest box around the facets of a mesh, as hosts and the matching of meshes ask for it. Items of a
// job are measured by RvoBcdBBoxNew.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoBcdBoundingBox);

SXL_API zResult RvoBcdBoundingBox_Construct(RvoBcdBoundingBox** tool, zAlloc* allocator);
SXL_API zResult RvoBcdBoundingBox_SetPerformReference(RvoBcdBoundingBox* tool, z32s flag);
// Makes a new element of the mesh, around what the surface item selects or the whole mesh.
SXL_API zResult RvoBcdBoundingBox_Apply(RvoBcdBoundingBox* tool, RvoGeomBcd* mesh,
                                        RvoElementItem* surfaceItem);
// Measures a region item, or its reference values. Without one it makes a new element.
SXL_API zResult RvoBcdBoundingBox_Run(RvoBcdBoundingBox* tool, RvoGeomBcd* mesh, RvoElementItem* item);

// With tools of their own; the first takes the mesh's active element when that is a surface.
SXL_API zResult RvoGeomMesh_ApplyBoundingBox(RvoGeomBcd* mesh);
SXL_API zResult RvoGeomMesh_RunBoundingBox(RvoGeomBcd* mesh, RvoElementItem* item, z32s reference);
