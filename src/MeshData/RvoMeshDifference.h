// The deviations of a measured mesh from a template. The tool keeps the template between runs.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoMeshDifference);

SXL_API zResult RvoMeshDifference_Construct(RvoMeshDifference** tool, zAlloc* allocator);
SXL_API zResult RvoMeshDifference_SetTemplate(RvoMeshDifference* tool,
                                              RvoGeomBcd* mesh); // borrowed; null drops it
SXL_API zResult RvoMeshDifference_Run(RvoMeshDifference* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                      RvoElementItem* item);
// With a tool of its own.
SXL_API zResult RvoGeomMesh_RunDifferenceMap(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                             RvoElementItem* item);
