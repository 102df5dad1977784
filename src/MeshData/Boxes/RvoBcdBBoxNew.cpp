#include "MeshData/Boxes/RvoBcdBBoxNew.h"

#include "MeshData/Boxes/MeshBox.x.h"

struct RvoBcdBBoxNew : zObject {
    RvoJobQueue* JobQueue = nullptr;
    z32s PerformReference = 0;
};
DEFINE_CLASS(RvoBcdBBoxNew)

zResult RvoBcdBBoxNew_Construct(RvoBcdBBoxNew** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoBcdBBoxNew, JobQueue, RvoJobQueue*, JobQueue);
DEFINE_SETTER(RvoBcdBBoxNew, PerformReference, z32s, PerformReference);

zResult RvoBcdBBoxNew_RunNew(RvoBcdBBoxNew* tool, RvoGeomBcd* mesh, RvoElementItem* item,
                             z32s performReference) {
    CHECK(tool);
    tool->PerformReference = performReference;
    if (!mesh) return 1;
    CHECK(mesh);
    return runMeshBox({.mesh = mesh,
                       .item = item,
                       .surface = nullptr,
                       .queue = tool->JobQueue,
                       .isReference = performReference != 0,
                       .followsSurface = false});
}

zResult RvoGeomMesh_RunBBoxNew(RvoGeomBcd* mesh, RvoElementItem* item, z32s performReference) {
    Owned<RvoBcdBBoxNew> tool;
    TRY(RvoBcdBBoxNew_Construct(tool.out(), nullptr));
    return RvoBcdBBoxNew_RunNew(tool, mesh, item, performReference);
}
