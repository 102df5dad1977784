#pragma once

#include "MeshData/MeshItems.h"

// The surface that the mesh is making: null when its store has dropped it.
RvoElementItem* surfaceInTheMaking(const RvoGeomBcd* mesh);
