// Moves meshes.
//
// To apply a transform T to a mesh is to express it in the frame whose pose in the present one is T: points p
// become R' (p - t). The transform in the mesh's settings adds these up; it takes the present coordinates
// back to those that the mesh was made with.
#include "MeshData/RvoGeomBcd.x.h"

#include "MeshData/Matching/RvoMeshDifference.h"
#include "MeshData/Matching/RvoMeshMatching.h"
#include "Platform/Class.h"

#include "Calibration/System/RvoSensorConfig.h"

namespace {

template <class Change> zResult inSlices(RvoGeomBcd* mesh, z64s count, Change&& change) {
    return runInBands(queueWhen(mesh->ParallelSorted, mesh), mesh->JobQueueCount, 0, count,
                      [&](z64s begin, z64s end) -> zResult {
                          for (z64s i = begin; i < end; ++i) change(i);
                          return 1;
                      });
}

zPoint3d32f movedPoint(const RvoTransform3D& frame, zPoint3d32f point) {
    return toFloat(vectorToInner(frame, toDouble(toFloat(toDouble(point) - originOf(frame)))));
}
zPoint3d32f turned(const RvoTransform3D& frame, zPoint3d32f normal) {
    return toFloat(vectorToInner(frame, toDouble(normal)));
}

}

zResult moveSurface(RvoGeomBcd* mesh, const RvoTransform3D& frame) {
    mesh->ViewTransform = frame;
    if (!RvoGeomCommon_CheckTransformNotZero(frame, 0)) return 1;
    TRY(RvoGeomCommon_LogTransformInfo(&mesh->Params.transform, frame));

    TRY(RvoGeomBcd_VertexTransform(mesh, 0));
    for (const Items<zPoint3d32f> normals :
         {inUse<zPoint3d32f>(mesh->Core->VertexNormal, mesh->Core->VertexCount),
          inUse<zPoint3d32f>(mesh->Core->FacetNormal, mesh->Core->FacetCount)})
        TRY(inSlices(mesh, normals.count, [=](z64s i) { normals[i] = turned(frame, normals[i]); }));
    return RvoGeomBcd_SetRange(mesh);
}

zResult RvoGeomBcd_Transformation(RvoGeomBcd* mesh, const RvoTransform3D& transform, zBool relative) {
    CHECK(mesh);
    const RvoTransform3D frame =
        relative ? transform : RvoGeomCommon_Matrix_ATxB(mesh->Params.transform, transform);
    TRY(moveSurface(mesh, frame));
    return RvoGeomCommon_CheckTransformNotZero(frame, 0) ? RvoGeomBcd_UpdateElementCoordinate(mesh, frame)
                                                         : 1;
}

zResult RvoGeomBcd_VertexTransform(RvoGeomBcd* mesh, zBool toBackup) {
    CHECK(mesh);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<zPoint3d32f> target = toBackup ? itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh)) : vertices;
    if (toBackup && (!target.data || target.count < vertices.count)) return 0;
    const RvoTransform3D frame = mesh->ViewTransform;
    return inSlices(mesh, vertices.count, [=](z64s i) { target[i] = movedPoint(frame, vertices[i]); });
}

zResult RvoGeomBcd_Centralize(RvoGeomBcd* mesh, RvoTransform3D* applied) {
    CHECK(mesh);
    if (!applied) return zFailure_BadArgument;
    *applied = unitTransform;
    TRY(RvoGeomBcd_SetRange(mesh));
    const RvoBcdRange& range = mesh->VertexRange;
    applied->tx = (range.minimumX + range.maximumX) / 2;
    applied->ty = (range.minimumY + range.maximumY) / 2;
    applied->tz = (range.minimumZ + range.maximumZ) / 2;
    TRY(RvoGeomBcd_Transformation(mesh, *applied, 1));
    fitGrid(mesh);
    return 1;
}

zResult RvoGeomBcd_WeightedCentralize(RvoGeomBcd* mesh, RvoTransform3D* applied) {
    CHECK(mesh);
    if (!applied) return zFailure_BadArgument;
    *applied = unitTransform;
    TRY(RvoGeomBcd_SetFaceNormal(mesh)); // the areas
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Items<RvoBcdFacetDev> records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    zPoint3d64f sum = {};
    z64f weight = 0;
    for (z64s i = 0; i < std::min(facets.count, records.count); ++i) {
        if (!isValid(facets[i], z32s(vertices.count))) continue;
        const z64f area = records[i].Area;
        for (const z32s vertex : {facets[i].a, facets[i].b, facets[i].c})
            sum += area * toDouble(vertices[vertex]);
        weight += 3 * area;
    }
    if (!(weight > 0)) return 1;
    applied->tx = sum.x / weight;
    applied->ty = sum.y / weight;
    applied->tz = sum.z / weight;
    return RvoGeomBcd_Transformation(mesh, *applied, 1);
}

// ---- the backup: transformed copies, always from the mesh itself. With a step above 1 it holds the samples
// that the view points number, and BackupVertexCount isn't the vertex count.

namespace {

// Calls use(vertex, place) for each vertex that the backup has.
template <class Use> zResult eachBackedUp(RvoGeomBcd* mesh, Use&& use) {
    const z64s count = verticesOf(mesh).count;
    if (mesh->Step <= 1 || mesh->BackupVertexCount == 0)
        return inSlices(mesh, count, [&](z64s i) { use(i, i); });
    const Items<RvoBcdViewPoint> samples = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    return inSlices(mesh, std::min(count, samples.count), [&](z64s i) {
        const z32s place = samples[i].State;
        if (place >= 0 && place < mesh->BackupVertexCount) use(i, z64s(place));
    });
}

}

zResult RvoGeomBcd_VertexNormalBackSetup(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_InitVertexBack(mesh));
    TRY(RvoGeomBcd_InitVertexNormalBack(mesh));
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    TRY(RvoGeomBcd_InitViewPoint(mesh));
    if (mesh->Step > 1)
        TRY(RvoGeomBcd_SetVertexWeightStep(mesh));
    else
        mesh->BackupVertexCount = z32s(mesh->Core->VertexCount);
    return RvoGeomBcd_VertexNormalBackTransform(mesh, unitTransform);
}

zResult RvoGeomBcd_VertexNormalBackTransform(RvoGeomBcd* mesh, const RvoTransform3D& transform) {
    CHECK(mesh);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh));
    const Items<zPoint3d32f> directions = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormalBack(mesh));
    if (std::min({normals.count, points.count, directions.count}) < vertices.count) return zFailure_NoMemory;
    const RvoTransform3D frame = transform;
    return eachBackedUp(mesh, [=](z64s vertex, z64s place) {
        points[place] = toFloat(pointToInner(frame, toDouble(vertices[vertex])));
        directions[place] = turned(frame, normals[vertex]);
    });
}

// ---- commands of elements

namespace {

bool isOwnFrame(z32s command) {
    return command == RvoCommand_SystemOfElement ||
           (command >= RvoCommand_SystemNormalToZ && command <= RvoCommand_SystemMoveAxis);
}

RvoTransform3D frameOf(RvoElementItem* item) {
    const RvoCoordinate pose = RvoElementItem_Coordinate(item);
    return RvoGeomCommon_Transform3dUseMode(pose, pose.Mode); // matched parts have Euler angles
}

// The mesh's frame and its box about the origin.
zResult describe(RvoGeomBcd* mesh, RvoElementItem* item, const RvoCoordinate& frame) {
    const RvoBcdRange& range = mesh->VertexRange;
    const auto size = [](z32f low, z32f high) { return z64f(2 * std::max(std::abs(low), std::abs(high))); };
    TRY(RvoElementItem_SetCoordinate(item, frame));
    return RvoElementItem_SetDimension(item, {size(range.minimumX, range.maximumX),
                                              size(range.minimumY, range.maximumY),
                                              size(range.minimumZ, range.maximumZ)});
}

}

zResult RvoGeomBcd_TransformSurface(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    if (!item || RvoElementItem_Type(item) != RvoItemType_Coordinate || !hasData(*mesh->Core)) return 1;
    const z32s command = RvoElementItem_Command(item);
    RvoTransform3D frame = unitTransform;
    if (command == RvoCommand_SystemOriginal || command == RvoCommand_SystemOfView) {
        frame = RvoGeomCommon_Matrix_T(command == RvoCommand_SystemOfView ? mesh->ViewTransform
                                                                          : mesh->Params.transform);
        TRY(RvoGeomBcd_Transformation(mesh, frame, 1));
    } else if (command == RvoCommand_SystemCentered) {
        TRY(RvoGeomBcd_Centralize(mesh, &frame));
    } else if (command == RvoCommand_SystemWeighted) {
        TRY(RvoGeomBcd_WeightedCentralize(mesh, &frame));
    } else if (isOwnFrame(command)) {
        TRY(RvoGeomBcd_Transformation(mesh, frameOf(item), 1));
    }
    if (command == RvoCommand_SystemInput)
        TRY(describe(mesh, item, {}));
    else if (command >= RvoCommand_SystemOriginal && command <= RvoCommand_SystemWeighted)
        TRY(describe(mesh, item, RvoGeomCommon_CoordinateParams(frame)));
    mesh->ViewTransform = unitTransform;
    return 1;
}

zResult RvoGeomBcd_PerformActiveElement(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh) {
    CHECK(mesh);
    RvoElementItem* item = mesh->ActiveElement;
    if (!item) return 0;
    const z32s command = RvoElementItem_Command(item);
    if ((command >= RvoCommand_SystemOfView && command <= RvoCommand_SystemOfElement) || isOwnFrame(command))
        return RvoGeomBcd_Transformation(mesh, frameOf(item), 1);
    const RvoCoordinate position = RvoElementItem_NominalCoord(item);
    switch (command) {
    case RvoCommand_SystemOriginal: {
        const RvoTransform3D frame = RvoGeomCommon_Matrix_T(mesh->Params.transform);
        TRY(RvoGeomBcd_Transformation(mesh, frame, 1));
        return RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame));
    }
    case RvoCommand_SystemSensorPose:
    case RvoCommand_ContourSensorProfile:
    case RvoCommand_ContourProfileExport: {
        RvoSensorConfig* config = RvoElementItem_SensorConfig(item);
        return config ? RvoSensorConfig_SetCurrentAxisPosition(config, position, 0) : 1;
    }
    case RvoCommand_ContourProfileImport: {
        RvoSensorConfig* config = RvoGeomBcd_SensorConfig(mesh);
        if (!config) return 0;
        const RvoCoordinate sensor =
            RvoSensorConfig_SensorAxisCoordinate(config, position, RvoElementItem_SensorIndex(item));
        const RvoTransform3D frame = RvoGeomCommon_Matrix_T(RvoGeomCommon_Transform3d(sensor));
        TRY(RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame)));
        return RvoSensorConfig_SetCurrentAxisPosition(config, position, 0);
    }
    case RvoCommand_FineMatching:
    case RvoCommand_FineMatchingInBox:
    case RvoCommand_FineMatchingOfSegments:
    case RvoCommand_MeshTemplateMatching:
        return templateMesh ? RvoGeomMesh_RunFineMatching(mesh, templateMesh, item) : 0;
    case RvoCommand_DeviationMap:
        return templateMesh ? RvoGeomMesh_RunDifferenceMap(mesh, templateMesh, item) : 0;
    default:
        return 0;
    }
}
