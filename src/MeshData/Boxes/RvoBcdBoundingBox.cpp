#include "MeshData/Boxes/RvoBcdBoundingBox.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/Boxes/MeshBox.x.h"

struct RvoBcdBoundingBox : zObject {
    z32s PerformReference = 0;
};
DEFINE_CLASS(RvoBcdBoundingBox)

namespace {

zResult run(RvoBcdBoundingBox* tool, RvoGeomBcd* mesh, RvoElementItem* item, RvoElementItem* surface) {
    if (!mesh) return item ? RvoElementItem_SetProcessStatus(item, 1) : 1;
    CHECK(mesh);
    return runMeshBox({.mesh = mesh,
                       .item = item,
                       .surface = surface,
                       .queue = mesh->JobQueue,
                       .isReference = tool->PerformReference != 0,
                       .followsSurface = true});
}

}

zResult RvoBcdBoundingBox_Construct(RvoBcdBoundingBox** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoBcdBoundingBox, PerformReference, z32s, PerformReference);

zResult RvoBcdBoundingBox_Apply(RvoBcdBoundingBox* tool, RvoGeomBcd* mesh, RvoElementItem* surfaceItem) {
    CHECK(tool);
    return run(tool, mesh, nullptr, surfaceItem);
}

zResult RvoBcdBoundingBox_Run(RvoBcdBoundingBox* tool, RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(tool);
    return run(tool, mesh, item, nullptr);
}

zResult RvoGeomMesh_ApplyBoundingBox(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoElementItem* const active = RvoGeomBcd_CurrentActiveElement(mesh);
    const bool isSurface = active && active->block.Type == RvoItemType_Surface;
    Owned<RvoBcdBoundingBox> tool;
    TRY(RvoBcdBoundingBox_Construct(tool.out(), nullptr));
    return RvoBcdBoundingBox_Apply(tool, mesh, isSurface ? active : nullptr);
}

zResult RvoGeomMesh_RunBoundingBox(RvoGeomBcd* mesh, RvoElementItem* item, z32s reference) {
    Owned<RvoBcdBoundingBox> tool;
    TRY(RvoBcdBoundingBox_Construct(tool.out(), nullptr));
    TRY(RvoBcdBoundingBox_SetPerformReference(tool, reference));
    return RvoBcdBoundingBox_Run(tool, mesh, item);
}
