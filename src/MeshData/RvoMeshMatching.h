// Moves a measured mesh onto a template. The tool keeps the template between runs.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoMeshMatching);

SXL_API zResult RvoMeshMatching_Construct(RvoMeshMatching** tool, zAlloc* allocator);
SXL_API zResult RvoMeshMatching_SetTemplate(RvoMeshMatching* tool,
                                            RvoGeomBcd* mesh); // borrowed; null drops it
SXL_API zResult RvoMeshMatching_Run(RvoMeshMatching* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                    RvoElementItem* item);
// With a tool of its own.
SXL_API zResult RvoGeomMesh_RunFineMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item);
