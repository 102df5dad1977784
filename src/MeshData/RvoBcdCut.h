// Cuts meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_API zResult RvoGeomMesh_RunCutSurface(RvoGeomBcd* mesh, RvoElementItem* item); // as its command says
