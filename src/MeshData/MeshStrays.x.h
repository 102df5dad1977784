// What a scan shows beside its part: small isolated surfaces, and single points that stand out like needles.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

// Marks the vertices of the part.
zResult leaveOutStrays(RvoGeomBcd* mesh, Buffer<z8u>& isPart, bool& hasStrays);
