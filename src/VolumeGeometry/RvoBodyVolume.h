// The volume of a mesh between two heights.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_API zResult RvoGeomMesh_RunBodyVolume(RvoGeomBcd* mesh, RvoElementItem* item);
