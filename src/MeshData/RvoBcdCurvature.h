// The curvature of meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_API zResult RvoGeomBcd_RunCurvature(RvoGeomBcd* mesh, RvoElementItem* item);
