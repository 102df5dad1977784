// Smooths meshes.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

SXL_API zResult RvoGeomBcd_SmoothFast(RvoGeomBcd* mesh, z32s passes, z64f weight, z32s keepDeviations);
