// Makes elements from what the user marked on a mesh, and from what was done to it.
#pragma once

#include "MeshData/RvoGeomBcd.h"

// The numbers mean what the command says. The item becomes the mesh's new one.
SXL_API zResult RvoGeomBcd_CreateNewElement(RvoGeomBcd* mesh, z32s itemType, z32s command, z64f value,
                                            z64f value2, z64f value3, z32s count, z32s count2);
SXL_API RvoElementItem* RvoGeomBcd_CurrentActiveElement(RvoGeomBcd* mesh); // null: none

// An item for an operation on the mesh: curvature, smoothing, matching or deviation map. Other commands, and
// matching without an element map, give none.
SXL_API zResult RvoGeomBcd_CreateTransformElement(RvoGeomBcd* mesh, RvoElementItem** item, void* unused,
                                                  z32s command);
