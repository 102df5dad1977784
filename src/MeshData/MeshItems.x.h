#pragma once

#include "InfoManage/Items/SystemItem.h"

#include "MeshData/MeshItems.h"

// The surface that the mesh is making: null when its store has dropped it.
RvoElementItem* surfaceInTheMaking(const RvoGeomBcd* mesh);

// Lays the mesh in a system that the user has just made.
zResult layInSystem(RvoGeomBcd* mesh, RvoElementItem* item);
