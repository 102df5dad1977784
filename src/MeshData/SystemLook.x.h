// How a part looks from a coordinate system that lies along its element. Rectangles and boxes look alike
// after half a turn and often after a quarter, their parts hardly ever.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/RvoGeomBcd.x.h"

// Keeps the look from `place`, where the system lies on this part, unless there is one of an earlier part.
zResult keepLook(RvoGeomBcd* mesh, RvoElementItem* system, const RvoCoordinate& place);
// Turns the place to where the part looks as kept. Where that doesn't show, it lies as `last`.
zResult turnToLook(RvoGeomBcd* mesh, const RvoElementItem* system, const RvoTransform3D& last,
                   RvoCoordinate& place);
