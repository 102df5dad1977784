// Cuts polygons into triangles.
#pragma once

#include "MeshData/RvoGeomBcdCore.h"
#include "Platform/Class.h"

// The corners stand in their order; triangles hold numbers of them, and turn the same way. None when a fan
// around the first corner does: for convex polygons, and for those that cross themselves.
zResult cutHollowPolygon(const Buffer<zPoint3d64f>& corners, Buffer<RvoBcdFacet>& triangles);
