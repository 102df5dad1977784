// The deviations of a measured mesh from its template: how far each vertex lies outside of it, in mm.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoMeshDifference);

SXL_API zResult RvoMeshDifference_Construct(RvoMeshDifference** tool, zAlloc* allocator);
// Borrowed; null drops it. Runs name their own template.
SXL_API zResult RvoMeshDifference_SetTemplate(RvoMeshDifference* tool, RvoGeomBcd* mesh);
// Gives the vertices and facets of the mesh their deviations, and the item their distribution. Vertices that
// have no template across from them, up to a sixth of its diagonal away, have none. Nor has the table: in a
// scan as the template, a flat face that goes on beyond the field passes for it when something stands on it.
// The item isn't measured when no vertex has a deviation, and the mesh's job has a message. Its "Search
// Steps" are kept, but have no effect: the search finds what is nearest. Its "Smooth Level" tells how far
// strays on the part take the deviation around them: 1 for those beside a vertex that has one, 2 for the next
// ones, 0 for all.
SXL_API zResult RvoMeshDifference_Run(RvoMeshDifference* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                      RvoElementItem* item);
// Makes an item for the command, which must be that of a deviation map. 0 when it isn't.
SXL_API zResult RvoMeshDifference_Apply(RvoMeshDifference* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                        z32s command);

// With a tool of their own. 0 without a mesh or a template.
SXL_API zResult RvoGeomMesh_RunDifferenceMap(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                             RvoElementItem* item);
SXL_API zResult RvoGeomMesh_ApplyDifferenceMap(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command);
