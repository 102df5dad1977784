// Photographs of a part on its mesh.
#pragma once

#include "MeshData/RvoGeomBcd.h"

struct RVOElementSurfaceData;

// Whether a camera is calibrated. Else the mesh gets no texture.
zResult hasCameras(RVOElementSurfaceData* surface, bool& found);
// The images of all calibrated cameras, one below the other.
zResult addTexture(RVOElementSurfaceData* surface, RvoGeomBcd* mesh);
