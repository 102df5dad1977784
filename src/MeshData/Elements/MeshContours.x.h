// Contours on meshes as items: profiles of points with the surface's normals.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/RvoGeomBcd.x.h"

// Gives the item a copy of the points, which has been measured when there are any. `loops` says how many
// contours there are among them, by their segments.
zResult setContour(RvoElementItem* item, const Buffer<RvoProfilePoint>& points, bool isClosed,
                   z32s loops = 1);
// The frame and the size of the element that a contour comes from, which becomes its child.
zResult followSource(RvoElementItem* contour, RvoElementItem* source);
constexpr z64s smoothingRounds = 100;
// Means over neighbours, so often that a corner spreads over some ten points, at length 1. Points without a
// normal get one from their neighbours. The ends of an open contour keep theirs.
zResult smoothNormals(RvoProfilePoint* points, z64s count, bool isClosed, z64s rounds = smoothingRounds);
