// Mesh files.
#pragma once

#include "Platform/zBase.h"

struct RvoGeomBcd;

// With `elements` the element map that is linked to the mesh is stored too.
SXL_API zResult RvoGeomBcd_Store(RvoGeomBcd* mesh, const char* path, z32s elements);
