// Items that measure the volume of a mesh, made from what the user has selected.
#pragma once

#include "InfoManage/Items/RvoElementMapIO.h"

struct RvoGeomBcd;

// The command says what has to be selected: nothing, two or three planes, or that a plane or a region is
// active. 0 when that is missing, and for commands that no item can have; nothing is made then.
SXL_API zResult RvoGeomMesh_AddNewBodyVolumeItem(RvoElementMapIO* store, RvoElementItem** item, z32s command);
// The item of the job for volumes, with its settings. 0 when no element owns the store.
SXL_API zResult RvoGeomMesh_AddRvoBodyVolumeItem(RvoElementMapIO* store, RvoElementItem** item, z32s command);
// Makes the item among the mesh's own elements and measures at once. 1 as well when none could be made.
SXL_API zResult RvoGeomMesh_ApplyBodyVolume(RvoGeomBcd* mesh, z32s command);

// A region that the user may use to limit the mesh that counts.
zResult addOptionalRegion(RvoElement* element, RvoElementItem* item, z32s* counter);
