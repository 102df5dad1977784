// Moves a mesh onto a template from wherever it lies, as near as a search brings it; or by points that the
// user marked on both.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElementItem;
struct RvoGeomBcd;
struct RvoJobQueue;

SXL_CLASS(RvoCoarseMatching);

SXL_API zResult RvoCoarseMatching_Construct(RvoCoarseMatching** tool, zAlloc* allocator);
SXL_API zResult RvoCoarseMatching_SetJobQueue(RvoCoarseMatching* tool,
                                              RvoJobQueue* queue);                        // null: the mesh's
SXL_API zResult RvoCoarseMatching_SetTemplate(RvoCoarseMatching* tool, RvoGeomBcd* mesh); // borrowed
SXL_API zResult RvoCoarseMatching_SetupSphereStructure(RvoCoarseMatching* tool);          // nothing to set up
// Moves the mesh; writes no item. Without a template it takes that of SetTemplate.
SXL_API zResult RvoCoarseMatching_Run(RvoCoarseMatching* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                      RvoElementItem* item);
SXL_API zResult RvoCoarseMatching_Apply(RvoCoarseMatching* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                        z32s command);
// The frame in which the mesh was seen last: unmoved points are the moved ones times this. The unit transform
// when there was no pose.
SXL_API RvoTransform3D RvoCoarseMatching_Transform(RvoCoarseMatching* tool);

// When several poses fit, the mesh takes one of them and the user gets a message. Without any the mesh stays,
// and the item isn't measured. 0 without a mesh or a template.
SXL_API zResult RvoGeomMesh_RunCoarseMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                              RvoElementItem* item);
SXL_API zResult RvoGeomMesh_ApplyCoarseMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command);

// Pairs the marked points of both meshes in their order, and adds them as elements below a transform. Marks
// on facets move the mesh; marks on the profiles of one sensor correct the pose of that sensor. 0 with fewer
// than three pairs; points in a row fit nothing, which leaves all as it was.
SXL_API zResult RvoGeomMesh_ApplyPassPointMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command);
SXL_API zResult RvoGeomMesh_RunPassPointMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                                 RvoElementItem* item); // does nothing
