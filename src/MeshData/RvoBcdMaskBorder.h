// Selections on meshes: marks in the records of vertices and facets.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Selects what a surface item describes; all others have the value -1 and no mark afterwards.
SXL_API zResult RvoGeomBcd_SetBorderMask(RvoGeomBcd* mesh, RvoElementItem* item, z32u mark);
SXL_API zResult RvoGeomBcd_SetGroupBorderMask(RvoGeomBcd* mesh, RvoElementItem* group); // of its surfaces
