// Boxes around meshes and parts of them.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Cuts the mesh to the region that the item refers to, and drops isolated pieces.
SXL_API zResult RvoElement_RunCutMeshSurface(RvoGeomBcd* mesh, RvoElementItem* item);
