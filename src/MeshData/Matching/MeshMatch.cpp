#include "MeshData/Matching/MeshMatch.x.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/RvoGeomBcd.x.h"

// Half of the diagonal.
static z64f sizeOf(RvoGeomBcd* mesh) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    if (vertices.count == 0) return 0;
    const RvoBcdRange r = rangeOf(vertices.data, vertices.count);
    return 0.5 * lengthOf({z64f(r.maximumX) - r.minimumX, z64f(r.maximumY) - r.minimumY,
                           z64f(r.maximumZ) - r.minimumZ});
}

zResult MatchTemplate::take(RvoGeomBcd* mesh) {
    TRY(surface.build(mesh));
    size = 0.5 * surface.extent();
    return 1;
}

zResult makeMatchItem(RvoGeomBcd* mesh, z32s command, RvoElementItem** item) {
    *item = nullptr;
    return RvoGeomBcd_CreateTransformElement(mesh, item, nullptr, command);
}

zResult storeMatch(RvoGeomBcd* mesh, RvoElementItem* item, const RvoTransform3D& moved, z64f deviation) {
    TRY(RvoElementItem_SetCoordinate(item, {})); // the motion of the mesh takes its items along
    TRY(RvoGeomBcd_Transformation(mesh, rigidInverse(moved), 1));
    const RvoCoordinate pose = RvoGeomCommon_SetCoordinateUseMode(moved, RvoCoordinateMode_EulerZYX);
    TRY(RvoElementItem_SetDeviation(item, deviation));
    TRY(RvoElementItem_SetCoordinate(item, pose));
    if (RvoElementItem* const system = RvoElementItem_FirstReferenceItem(item, RvoItemType_Coordinate, 1)) {
        TRY(RvoElementItem_SetCoordinate(system, pose));
        TRY(RvoElementItem_SetMeasureStatus(system, 1));
    }
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoGeomBcd_SetActiveElement(mesh, item);
}

RvoGlobalParams* messagesOf(RvoGeomBcd* mesh, RvoElementItem* item) {
    return item->links.GlobalParams ? item->links.GlobalParams : RvoGeomBcd_GlobalParams(mesh);
}

zResult endWithoutMatch(RvoGeomBcd* mesh, const MatchTemplate& reference, RvoElementItem* item) {
    constexpr z64f unlike = 8;
    const z64f ratio = sizeOf(mesh) / reference.size;
    if (RvoGlobalParams* const params = messagesOf(mesh, item)) {
        TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                            "The part was not found on its template."));
        if (ratio > unlike || ratio < 1 / unlike)
            TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                                "The part was not found on its template. It is %.3g times as "
                                                "large: are both in the same unit?",
                                                ratio));
    }
    return RvoElementItem_SetProcessStatus(item, 1);
}

zResult findCoarsePose(RvoGeomBcd* mesh, const ScanTable& table, RvoGeomBcd* templateMesh,
                       const MatchTemplate& reference, RvoElementItem* item, RvoTransform3D& moved,
                       bool* isFound) {
    FoundPose found;
    TRY(findPose(mesh->JobQueue, mesh, table, templateMesh, reference.surface, found, isFound));
    if (!*isFound) return 1;
    moved = found.moved;
    RvoGlobalParams* const params = messagesOf(mesh, item);
    if (!found.isAmbiguous || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                           "The part fits its template in more than one position.");
}
