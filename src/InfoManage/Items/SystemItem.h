// Coordinate systems that the user has laid the mesh of the first part in, one after the other. What was
// marked since lies in them. So each next mesh gets the same moves, seen from the sensors, before the items
// run.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"

namespace systemItem {

// Before the mesh is laid in it. Ready-made jobs have coordinate items, too, which are no such systems.
void begin(RvoElementItem* item);
bool isSystem(const RvoElementItem* item);
RvoTransform3D moveInto(const RvoElementItem& system);

// Outside of runs all items move with the mesh. The last system keeps that for the next meshes.
void keepMove(Items<RvoElementItem*> job, const RvoTransform3D& frame);
// From in front of the systems that the job has behind the item into the last one. null: of all.
RvoTransform3D movesBehind(Items<RvoElementItem*> job, const RvoElementItem* item);

}
