// Splits the long edges of meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// The mesh has up to `factor` times as many vertices and facets afterwards.
SXL_API zResult RvoGeomBcd_RefineSurface(RvoGeomBcd* mesh, z64f factor);
