// Transform items that align the whole job: to what the host hands in, or to measured planes and contours.
//
// Frames are poses in the job's coordinates. The grid of the maps may lie turned or mirrored in these: its
// own transform S takes a point of the maps to them.
#include "DataManage/MeshOutputs.h"
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/ToolLifetime.h"
#include "InfoManage/Features/RvoToolFeatureIO.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InfoManage/Items/TransformItem.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/RvoGeomTrans.h"
#include "SurfaceGeometry/Vibration/RvoGeomVibration.h"

// ---- what all have in common

static bool showsSurface(RVOElementSurfaceData* surface) {
    for (const z32s mode :
         {RvoSurfaceOutputType_Transformed, RvoSurfaceOutputType_Processed, RvoSurfaceOutputType_PointCloud})
        if (findOutput(surface, mode) >= 0) return true;
    return false;
}

zResult RvoElement_AddTransformGraphicOutput(RvoElementItem* item, const RvoTransform3D& frame) {
    CHECK(item);
    RVOElementSurfaceData* const surface = item->links.Surface;
    if (!showsSurface(surface)) return 1;
    const z64f w = RVOElementSurfaceData_Width(surface) / 2, l = RVOElementSurfaceData_Length(surface) / 2;
    const zPoint3d64f corners[] = {{-w, -l, 0}, {w, -l, 0}, {w, l, 0}, {-w, l, 0}};
    // clang-format off
    const zPoint3d64f points[] = {
        corners[0], corners[1], corners[2], corners[3],               // around
        corners[0], corners[2], corners[3], corners[1],               // across
        {}, {1.2 * w, 0, 0}, {0, 1.2 * l, 0}, {0, 0, 0.6 * (w + l)}}; // the origin and the tips of the axes
    // clang-format on
    Owned<zArray1> drawing;
    TRY(makeArray<zPoint3d32f>(drawing, std::size(points)));
    zPoint3d32f* target = itemsOf<zPoint3d32f>(drawing.get()).data;
    for (const zPoint3d64f point : points) *target++ = toFloat(pointToOuter(frame, point));
    TRY(RvoElementItem_SetOutputData(item, drawing.release()));
    return RvoElementItem_SetDisplayMode(item, RvoDisplayMode_Frame);
}

zResult showFrame(RvoElement* element, RvoElementItem* item, const RvoTransform3D& frame,
                  RvoTransform3D& onGrid) {
    RVOElementSurfaceData* const surface = item->links.Surface;
    TRY(RVOElementSurfaceData_SetTransItem(surface, item));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    element->TransformMatrix = frame;
    onGrid = rigidInverse(RVOElementSurfaceData_RotationTrans(surface)) * frame;
    return RvoElement_AddTransformGraphicOutput(item, onGrid);
}

namespace {

// The item has found a frame: the outputs show the surface in it.
zResult alignTo(RvoElement* element, RvoElementItem* item, const RvoTransform3D& frame) {
    RvoTransform3D onGrid;
    TRY(showFrame(element, item, frame, onGrid));
    return RvoElement_RunAlignSurfaceOut(element, item, onGrid);
}

// ---- to what the host hands in

// Expresses the mesh in the frame.
zResult moveMesh(RvoElement* element, const RvoElementItem* item, const RvoTransform3D& frame) {
    RVOElementSurfaceData* const surface = item->links.Surface;
    RvoGeomBcd* const mesh = RVOElementSurfaceData_BcdFile(surface);
    const Items<RvoElementItem*> job = itemsIn(element->ElementMapIO->ElementMap);
    const RvoTransform3D start = element->MeshMoves.startOf(job, item, mesh);
    TRY(RVOElementSurfaceData_TransformBcd(surface, start * frame, 0));
    return element->MeshMoves.keep(job, item, mesh, start);
}

// The mesh as height maps, from above and from below, as far as there are outputs for them.
zResult projectMesh(RVOElementSurfaceData* surface, RvoElementItem* item, const RvoTransform3D& placed) {
    const MeshOutputs outputs(surface, false);
    if (!outputs.exist()) return 1;
    TRY(outputs.fill(placed, transformItem::storesFile.in(item->block)));
    RvoGeomBcd* const mesh = RVOElementSurfaceData_BcdFile(surface);
    zPoint3d64f origin;
    TRY(RvoGeomBcd_SetRange(mesh));
    TRY(RvoGeomBcd_GetRange(mesh, &origin, &item->block.Dimension));
    return RvoElement_AddTransformGraphicOutput(item, rigidInverse(placed));
}

}

zResult RvoElement_RunTransformation(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    RVOElementSurfaceData* const surface = item->links.Surface;
    RvoGlobalParams* const params = element->GlobalParams;
    RvoTransform3D frame;
    TRY(RvoElement_TransformUsingFeatures(element, &frame));
    if (transformItem::usesPose.in(item->block))
        frame = frame * RvoGeomCommon_GetZYX_Trans(item->block.Coordinate);
    element->TransformMatrix = rigidInverse(frame);
    TRY(RVOElementSurfaceData_SetTransItem(surface, item));
    // Of a mesh and a scan that came after it, the scan counts.
    const bool usesMesh =
        RVOElementSurfaceData_BcdUsed(surface) && element->ScanOfMesh == surface->ScanNumber;
    TRY(RvoElementItem_SetMeasureStatus(item, usesMesh || seesSurface(surface)));
    TRY(RvoElementItem_SetProcessStatus(item, 1));

    // The frame is one of the maps: what lies in it is turned like their grid.
    const RvoTransform3D placed = RVOElementSurfaceData_RotationTrans(surface) * element->TransformMatrix;
    const RvoTransform3D shown = rigidInverse(placed);
    if (!usesMesh) {
        item->block.Dimension = {}; // that of an earlier mesh
        TRY(RvoElement_AddTransformGraphicOutput(item, shown));
        return RvoElement_RunAlignSurfaceOut(element, item, shown);
    }
    if (RvoGlobalParams_MeshOutputUsed(params) || RvoGlobalParams_PointCloudOutputUsed(params)) {
        TRY(moveMesh(element, item, shown));
        TRY(renewPointCloud(surface));
        return RvoElement_AddTransformGraphicOutput(item, shown);
    }
    return RvoGlobalParams_SurfaceOutputTransUsed(params) ? projectMesh(surface, item, placed) : 1;
}

zResult RvoElement_RunImportTransformation(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    return RVOElementSurfaceData_BcdUsed(item->links.Surface) ? RvoElement_RunTransformation(element, item)
                                                              : RvoElementItem_SetMeasureStatus(item, 1);
}

// ---- when the profiles are RvoRecordingState_Complete

static zResult afterRecording(RvoElement* element, RvoElementItem* item, RvoItemRun* run) {
    const bool isComplete =
        RvoGlobalParams_ProfileRecordingState(element->GlobalParams) >= RvoRecordingState_Complete;
    return isComplete ? run(element, item) : RvoElementItem_SetMeasureStatus(item, 1);
}

zResult RvoElement_UpdateProfileConvert(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    return afterRecording(element, item, RvoElement_RunTransformation);
}

zResult RvoElement_UpdatePyramidGridSensorCalibration(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    return afterRecording(element, item, RvoElement_RunPyramidGridSensorCalibration);
}

zResult RvoElement_RunOutputTopView(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    TRY(RvoElement_RunTopView(element, item));
    return seesSurface(item->links.Surface) ? RvoElementItem_SetMeasureStatus(item, 1) : 1;
}

// ---- to measured planes

namespace {

// Finds the first planes among the references and in their groups. Returns how many there are, at most
// `count`.
z32s findPlanes(const RvoElementItem& item, RvoElementItem** planes, z32s count) {
    z32s found = 0;
    const auto take = [&](RvoElementItem* reference) {
        if (found < count && reference && reference->block.Type == RvoItemType_Plane)
            planes[found++] = reference;
    };
    for (RvoElementItem* reference : referencesOf(item)) {
        take(reference);
        if (reference && reference->block.Type == RvoItemType_Group)
            for (RvoElementItem* member : referencesOf(*reference)) take(member);
    }
    return found;
}

struct Plane {
    zPoint3d64f point, normal;

    Plane(const RvoElementItem* item, const RvoTransform3D& grid)
        : point(pointToOuter(grid, positionOf(item->block.Coordinate))),
          normal(vectorToOuter(grid, RvoGeomCommon_Normale(item->block.Coordinate))) {}
};

// Gives the item the pose of a frame in place of its own.
void setPose(RvoElementItem* item, const RvoTransform3D& frame) {
    item->block.Coordinate = RvoGeomCommon_CoordinateParams(frame);
}

}

// The plane becomes level, with the height 0. The origin stays above or below the job's.
zResult RvoElement_RunPlaneAlign(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    constexpr z64f steep = 0.01; // here the plane meets the z axis too far away
    RVOElementSurfaceData* const surface = item->links.Surface;
    RvoElementItem* reference = nullptr;
    if (!findPlanes(*item, &reference, 1) || !RvoElementItem_IsMeasured(reference)) {
        TRY(RVOElementSurfaceData_SetTransItem(surface, nullptr));
        return RvoElementItem_SetProcessStatus(item, 1);
    }
    const auto [point, normal] = Plane(reference, RVOElementSurfaceData_RotationTrans(surface));
    const zPoint3d64f beside = {0, 0, point.z};
    const z64f distance = dot(normal, point - beside);
    const zPoint3d64f origin = std::abs(normal.z) > steep ? beside + zPoint3d64f{0, 0, distance / normal.z}
                                                          : beside + distance * normal;
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
    const RvoTransform3D frame = transformOf(axisX(tilt), axisY(tilt), axisZ(tilt), origin);
    setPose(item, frame);
    return alignTo(element, item, frame);
}

// The x axis is the line where the planes meet, the z axis lies between their normals. The origin is the
// line's point that is nearest to the job's z axis.
zResult RvoElement_RunPlaneSectionAlign(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    RVOElementSurfaceData* const surface = item->links.Surface;
    TRY(RVOElementSurfaceData_SetTransItem(surface, nullptr));
    RvoElementItem* found[2];
    if (findPlanes(*item, found, 2) < 2) return 1;
    if (!RvoElementItem_IsMeasured(found[0]) || !RvoElementItem_IsMeasured(found[1])) return 1;
    const RvoTransform3D grid = RVOElementSurfaceData_RotationTrans(surface);
    const Plane a(found[0], grid), b(found[1], grid);
    zPoint3d64f x;
    if (RvoGeomMath_N1_X_N2(&x, a.normal, b.normal) != 1) return 1; // they are parallel
    const zPoint3d64f z = normalized(a.normal + b.normal), middle = 0.5 * (a.point + b.point);

    // From the middle to the line, straight across it, and along it.
    const z64f toA = dot(a.normal, a.point - middle), toB = dot(b.normal, b.point - middle);
    const zPoint3d64f onLine = middle + 1 / dot(x, cross(a.normal, b.normal)) *
                                            (toA * cross(b.normal, x) + toB * cross(x, a.normal));
    const z64f slope = x.x * x.x + x.y * x.y; // 0 for a line that is parallel to the z axis
    const z64f along = slope > 1e-6 ? -(onLine.x * x.x + onLine.y * x.y) / slope : 0;
    const RvoTransform3D frame = transformOf(x, cross(z, x), z, onLine + along * x);
    setPose(item, frame);
    return alignTo(element, item, frame);
}

// ---- to a measured contour

zResult RvoElement_RunFreeContourTransform(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    if (!references.count || !references[0] || !RvoElementItem_IsMeasured(references[0])) return 1;
    const RvoTransform3D grid = RVOElementSurfaceData_RotationTrans(item->links.Surface);
    const RvoTransform3D contour = RvoGeomCommon_Transform3d(references[0]->block.Coordinate);
    const RvoTransform3D frame = grid * contour * rigidInverse(grid);
    setPose(item, frame);
    return alignTo(element, item, frame);
}

// ---- tools

zResult RvoElement_RunFeatureMatchingTransform(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    return withTool(RvoGeomTrans_Construct, [=](RvoGeomTrans* tool) { return RvoGeomTrans_Run(tool, item); });
}

zResult RvoElement_RunVibrationCorrection(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    return withTool(RvoGeomVibration_Construct, [=](RvoGeomVibration* tool) -> zResult {
        TRY(RvoGeomVibration_Run(tool, item));
        return RvoElementItem_SetProcessStatus(item, 1);
    });
}
