// The smallest box around a mesh.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;
struct RvoJobQueue;

SXL_CLASS(RvoBcdBBoxNew);

SXL_API zResult RvoBcdBBoxNew_Construct(RvoBcdBBoxNew** tool, zAlloc* allocator);
SXL_API zResult RvoBcdBBoxNew_SetJobQueue(RvoBcdBBoxNew* tool, RvoJobQueue* queue);
SXL_API zResult RvoBcdBBoxNew_RunNew(RvoBcdBBoxNew* tool, RvoGeomBcd* mesh, RvoElementItem* item,
                                     z32s performReference);
