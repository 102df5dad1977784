// The smallest box around the vertices of a mesh or point cloud: the position of a region item is its centre
// and turn, the dimension its edges.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;
struct RvoJobQueue;

SXL_CLASS(RvoBcdBBoxNew);

SXL_API zResult RvoBcdBBoxNew_Construct(RvoBcdBBoxNew** tool, zAlloc* allocator);
SXL_API zResult RvoBcdBBoxNew_SetJobQueue(RvoBcdBBoxNew* tool, RvoJobQueue* queue); // borrowed; null: none
SXL_API zResult RvoBcdBBoxNew_SetPerformReference(RvoBcdBBoxNew* tool, z32s flag);  // RunNew sets it, too
// Without an item the box becomes a new element of the mesh. `performReference` writes the item's reference
// values. An item that isn't measured afterwards has no box: its vertices lie on a line.
SXL_API zResult RvoBcdBBoxNew_RunNew(RvoBcdBBoxNew* tool, RvoGeomBcd* mesh, RvoElementItem* item,
                                     z32s performReference);
// With a tool of its own.
SXL_API zResult RvoGeomMesh_RunBBoxNew(RvoGeomBcd* mesh, RvoElementItem* item, z32s performReference);
