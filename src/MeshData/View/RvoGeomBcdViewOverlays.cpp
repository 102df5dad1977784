// What lies over the surface in the view of a mesh: elements, coordinate systems, markings, and the sensors
// with their axes.
#include "Calibration/System/RvoAxesX1X2Y.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/View/RvoGeomBcdView.x.h"
#include "Utilities/Names/RVOElemUtilities.h"

// ---- elements and coordinate systems

namespace {

const RvoTransform3D& meshTransform(const RvoGeomBcd* mesh) { return mesh->JobRecords[0].transform; }
// Elements place themselves where the axes have moved them. Those of the part lie on the mesh.
RvoTransform3D elementTransform(RvoGeomBcd* mesh) {
    if (!mesh->AxesUsed) return meshTransform(mesh);
    return meshTransform(mesh) *
           rigidInverse(RvoSensorConfig_BodyAxisPosition(RvoGeomBcd_SensorConfig(mesh), 0));
}
z64f depthFactor(const RvoGeomBcd* mesh) { return mesh->ViewScale.x / mesh->ViewScale.z; }

// With the middle of the view, or in its corner, where it only shows the directions.
zResult drawAxes(RvoGeomBcd* mesh, bool inCorner) {
    const DisplayCanvas canvas = canvasOf(mesh);
    if (!canvas) return 1;
    const z32s width = mesh->ViewWidth, height = mesh->ViewHeight;
    const z64f length = inCorner ? mesh->CornerAxisLength : 0.45 * std::min(width, height);
    const z32s axes = inCorner ? mesh->CornerCoordinateMode : mesh->CoordinateMode;
    return RvoDisplay_DrawCoordinate(
        canvas.records, canvas.pixels, width, height, &mesh->ViewTransform, &mesh->ViewScale, length,
        inCorner ? mesh->MarkerSize : mesh->OriginLabelOffset, z32u(axes), inCorner, mesh->BackgroundMode);
}

// The line that shows what the active feature measures, for the host to label.
zResult placeAuxiliaryLine(RvoGeomBcd* mesh, RvoElemFeature* feature) {
    if (!feature || zArrayList_Count(RvoElemFeature_RefTab(feature)) < 1) return 1;
    RvoAuxiliaryLine line = RvoElemFeature_AuxiliaryLine(feature);
    for (zPoint3d32f* point : {&line.start, &line.end, &line.middle}) {
        zPoint3d64f place = pointToOuter(meshTransform(mesh), toDouble(*point));
        place.z /= depthFactor(mesh);
        *point = toFloat(place);
    }
    mesh->AuxiliaryLine = line;
    return 1;
}

zResult drawElements(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    enum { NewItems = 2, ActiveOnly = 3 };
    const RvoTransform3D transform = elementTransform(mesh);
    zArray2* const picture = mesh->ViewBmp.get();
    if (mesh->ElementDisplayMode == ActiveOnly && mesh->ActiveElement)
        return RvoDisplay_DrawOneElement(mesh->ActiveElement, mesh->DisplayMap, picture, &transform,
                                         &mesh->ViewScale, depthFactor(mesh), mesh->MarkerSize,
                                         mesh->OverlayWeight, 1);
    const zArrayList* items = nullptr;
    if (mesh->ElementDisplayMode == NewItems) items = RvoElementMapIO_NewItemMap(store);
    if (mesh->ElementDisplayMode > 0 && !items) items = RvoElementMapIO_ElementMap(store);
    return items ? RvoDisplay_DrawElements(items, mesh->DisplayMap, picture, &transform, &mesh->ViewScale,
                                           mesh->MarkerSize, mesh->OverlayWeight, mesh->AxesUsed,
                                           items == RvoElementMapIO_NewItemMap(store))
                 : 1;
}

zResult drawRotationCentre(RvoGeomBcd* mesh) {
    if (!mesh->HasRotationCenter) return 1;
    const DisplayCanvas canvas = canvasOf(mesh);
    const z64f diameter = 5 * mesh->MarkerSize;
    const zPoint3d64f size = {diameter, diameter, diameter}, centre = mesh->RotationCenter;
    RvoTransform3D transform =
        mesh->VertexMapTransform * transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, centre);
    transform.tz += diameter / 2 * depthFactor(mesh); // before the surface
    return RvoDisplay_DrawSphere(canvas.records, canvas.pixels, mesh->ViewWidth, mesh->ViewHeight, &transform,
                                 &size, depthFactor(mesh), -1, 0xFF808000);
}

zResult drawElementTree(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    // While shapes are drawn with the mouse, nothing else is in the way.
    if (hidesElements(mesh->DrawMode)) return 1;
    constexpr z32s activeOnly = 3;
    const DisplayCanvas canvas = canvasOf(mesh);
    TRY(drawCornerAxes(mesh));
    if (mesh->ElementDisplayMode != activeOnly) TRY(drawAxes(mesh, false));
    TRY(placeAuxiliaryLine(mesh, RvoElementMapIO_ActiveFeature(store)));
    TRY(drawElements(mesh, store));
    TRY(drawRotationCentre(mesh));
    if (mesh->ElementDisplayMode == activeOnly) return 1;
    return RvoDisplay_DrawCoordinatePlanes(canvas.records, canvas.pixels, mesh->ViewWidth, mesh->ViewHeight,
                                           &mesh->ViewTransform, &mesh->ViewScale,
                                           0.4 * std::min(mesh->ViewWidth, mesh->ViewHeight),
                                           mesh->OverlayWeight, 1, z32u(mesh->CoordinateMode));
}

// Lines between vertices that the mesh repair has joined.
zResult drawMeshNodes(RvoGeomBcd* mesh) {
    if (!mesh->MeshNodeValid || !hasData(*mesh->Core)) return 1;
    const DisplayCanvas canvas = canvasOf(mesh);
    const Items<RvoBcdViewPoint> points = inUse<RvoBcdViewPoint>(mesh->ViewPoint, mesh->Core->VertexCount);
    const auto place = [&](z32s i) {
        return zPoint3d32f{z32f(points[i].X), z32f(points[i].Y), z32f(points[i].Z)};
    };
    constexpr z32s pick = 1022;
    for (const zPoint3d32s& node : itemsOf<zPoint3d32s>(mesh->MeshNode)) {
        if (z32u(node.x) >= z64u(points.count) || z32u(node.y) >= z64u(points.count)) continue;
        z8u colour[3];
        TRY(RvoDisplay_SetRgb(colour, RVOElemUtilities_DefaultColor(z32u(node.z))));
        const zPoint3d32f ends[] = {place(node.x), place(node.y)};
        TRY(RvoDisplay_DrawLineMap(canvas.records, canvas.pixels, mesh->ViewWidth, mesh->ViewHeight, ends, 1,
                                   pick, 2, colour));
    }
    return 1;
}

zResult drawMarkings(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    if (!mesh->Marking) return 1;
    const zArrayList* items = store ? RvoElementMapIO_ElementMap(store) : nullptr;
    return RvoDisplay_DrawMarking(mesh->Marking, mesh->DisplayMap, mesh->ViewBmp.get(), &meshTransform(mesh),
                                  &mesh->ViewScale, items ? z32s(zArrayList_Count(items)) : -1);
}

// ---- sensors

enum SensorParts : z32s { // beside a bit for each sensor
    SensorParts_Housings = 0x400,
    SensorParts_Fields = 0x800,
    SensorParts_ScanPaths = 0x2000
};

// The field of the first sensor that is shown, from where a frame starts to where it ends. The work positions
// of the axes are left there.
zResult drawScanPath(RvoGeomBcd* mesh, RvoSensorConfig* config, z32s frame) {
    z32s sensor = 0;
    for (z32s i = RvoSensorConfig_SensorCount(config); i-- > 0;)
        if (RvoSensorConfig_SensorType(config, i) > 0 && mesh->SensorDisplayMode >> i & 1) sensor = i;
    const z64f nearWidth = RvoSensorConfig_SensorXRangeMin(config, sensor) / 2;
    const z64f farWidth = RvoSensorConfig_SensorXRangeMax(config, sensor) / 2;
    const z64f range = RvoSensorConfig_SensorZRange(config, sensor) / 2;

    constexpr z32s workPositions = 1;
    const RvoTransform3D toPart = rigidInverse(RvoSensorConfig_BodyAxisPosition(config, 0));
    TRY(RvoSensorConfig_CalculateFrameAxisPoisition(config, frame, workPositions));
    zPoint3d32f corners[8];
    zPoint3d64f places[2];
    for (z32s end = 0; end < 2; ++end) {
        TRY(RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, end, workPositions));
        const RvoTransform3D toSensor =
            RvoSensorConfig_SensorAxisPositionLocal(config, sensor, workPositions) * toPart;
        places[end] = originOf(toSensor);
        const RvoTransform3D toView = mesh->VertexMapTransform * rigidInverse(toSensor);
        const zPoint3d64f field[] = {
            {-nearWidth, 0, range}, {-farWidth, 0, -range}, {farWidth, 0, -range}, {nearWidth, 0, range}};
        for (z32s i = 0; i < 4; ++i) corners[4 * end + i] = toFloat(pointToOuter(toView, field[i]));
    }
    if (!(lengthOf(places[1] - places[0]) > 1)) return 1; // it hardly moves
    const DisplayCanvas canvas = canvasOf(mesh);
    return RvoDisplay_MeasuringField(canvas.records, canvas.pixels, mesh->ViewWidth, mesh->ViewHeight,
                                     corners, mesh->OverlayWeight, 1, 1056 + frame, RvoDisplayField_Box,
                                     0xFFFFFF00);
}

zResult drawSensor(RvoGeomBcd* mesh, RvoSensorConfig* config, z32s sensor) {
    const zPoint3d64f size = RvoSensorConfig_SensorDimension(config, sensor);
    const z64f fromHousing = size.y / 2 - RvoSensorConfig_SensorLaserPlaneX(config, sensor);
    const bool isReversed = (RvoSensorConfig_SensorXReversed(config, sensor) != 0) !=
                            (RvoSensorConfig_SensorYReversed(config, sensor) != 0);
    const z64f above = RvoSensorConfig_SensorClearanceDistance(config, sensor) +
                       (RvoSensorConfig_SensorZRange(config, sensor) + size.z) / 2;

    const RvoTransform3D pose = RvoSensorConfig_SensorAxisPosition(config, sensor, 0) *
                                RvoSensorConfig_SensorDisplayTransformMatrix(config, sensor);
    const zPoint3d64f middle = {0, isReversed ? fromHousing : -fromHousing, above};
    zArray2* const picture = mesh->ViewBmp.get();
    if (mesh->SensorDisplayMode & SensorParts_Housings) {
        const RvoTransform3D toView =
            mesh->VertexMapTransform * pose * transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, middle);
        TRY(RvoDisplay_DrawPolygonBox(mesh->DisplayMap, picture, config, sensor, &toView, depthFactor(mesh),
                                      firstHousingPick + sensor));
    }
    if (mesh->SensorDisplayMode & SensorParts_Fields) {
        const RvoTransform3D toView = mesh->VertexMapTransform * pose;
        TRY(RvoDisplay_DrawMeasuringField(mesh->DisplayMap, picture, config, sensor, &toView,
                                          depthFactor(mesh), mesh->OverlayWeight, firstFieldPick + sensor));
    }
    return 1;
}

zResult drawSensors(RvoGeomBcd* mesh, RvoElementMapIO* store) {
    RvoSensorConfig* const config = RvoElementMapIO_SensorConfig(store);
    RvoGlobalParams* const params = RvoElementMapIO_GlobalParams(store);
    if (mesh->SensorDisplayMode < 1 || !config || !params) return 1;
    bool isShown = false;
    for (z32s i = 0; i < RvoGlobalParams_SensorCount(params); ++i) {
        if (RvoSensorConfig_SensorType(config, i) <= 0 || !(mesh->SensorDisplayMode >> i & 1)) continue;
        isShown = true;
        TRY(drawSensor(mesh, config, i));
    }
    if (!isShown || !(mesh->SensorDisplayMode & SensorParts_ScanPaths)) return 1;
    const z32s frame = RvoSensorConfig_FrameIndex(config), frames = RvoSensorConfig_FrameCount(config);
    for (z32s i = 0; i < frames; ++i)
        if (frame < 0 || frame == i) TRY(drawScanPath(mesh, config, i));
    return 1;
}

}

zResult drawCornerAxes(RvoGeomBcd* mesh) {
    constexpr z32s cornerAxes = 0x40;
    return mesh->CoordinateMode & cornerAxes ? drawAxes(mesh, true) : 1;
}

zResult RvoGeomBcd_DrawAxesX1X2Y(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoElementMapIO* const store = mesh->ElementMapIO.get();
    RvoAxesX1X2Y* const axes = store ? RvoElementMapIO_AxesX1X2Y(store) : nullptr;
    if (!axes || !canvasOf(mesh)) return 1;
    const RvoTransform3D transform = elementTransform(mesh);
    return RvoDisplay_DrawAxesX1X2Y(mesh->DisplayMap, mesh->ViewBmp.get(), RvoAxesX1X2Y_PlateItem(axes),
                                    &transform, &mesh->ViewScale, depthFactor(mesh), mesh->MarkerSize,
                                    mesh->OverlayWeight);
}

zResult drawOverlays(RvoGeomBcd* mesh) {
    if (!canvasOf(mesh)) return 1;
    RvoElementMapIO* const store = mesh->ElementMapIO.get(); // drawing makes none
    mesh->AxesUsed = 0;
    if (store) {
        if (RvoSensorConfig* config = RvoElementMapIO_SensorConfig(store))
            mesh->AxesUsed = RvoSensorConfig_HasAxisUsed(config);
        TRY(drawElementTree(mesh, store));
        TRY(drawSensors(mesh, store));
        if (mesh->SensorDisplayMode > 0) TRY(RvoGeomBcd_DrawQaSensorProfiles(mesh));
    }
    if (mesh->ViewImageMode == 0) TRY(drawMeshNodes(mesh));
    return drawMarkings(mesh, store);
}
