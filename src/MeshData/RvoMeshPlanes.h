// Planes in meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Finds the plane that the item's command asks for. The option has no effect.
SXL_API zResult RvoGeomMesh_RunOnePlane(RvoGeomBcd* mesh, RvoElementItem* item, z32s option);
SXL_API zResult RvoGeomMesh_ApplyOnePlane(RvoGeomBcd* mesh, z32s command); // with a new item
