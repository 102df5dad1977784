#include "MeshData/Elements/RvoGeomBcdCreate.h"

#include "MeshData/Planes/RvoMeshPlanes.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/Selection/RvoBcdMaskBorder.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "Platform/Class.h"

#include "Simulator/RvoSimulator.h"

#include <algorithm>

namespace {

constexpr z32s pointCommands[] = {RvoCommand_LineFromPoints,    RvoCommand_CircleFromPoints,
                                  RvoCommand_EllipseFromPoints, RvoCommand_PlaneFromTouchPoints,
                                  RvoCommand_SphereFromPoints,  RvoCommand_CylinderFromPoints,
                                  RvoCommand_ConeFromPoints}; // of elements fitted to points

zResult createContour(RvoGeomBcd* mesh, z32s command) {
    switch (command) {
    case RvoCommand_ContourSection:
        return RvoGeomBcd_Create2DContourElements(mesh);
    case RvoCommand_ContourSensorProfile:
        return RvoGeomBcd_CreateSensorProfileElements(mesh);
    case RvoCommand_Contour3DBorder:
        return RvoGeomBcd_Create3DSurfaceBorderContourElement(mesh);
    case RvoCommand_Contour3DOffset:
        return RvoGeomBcd_Create3DOffsetContourElement(mesh);
    case RvoCommand_Contour3DSplit:
        return RvoGeomBcd_CreateSplit3DContourElement(mesh);
    case RvoCommand_Contour3DAxesMove:
        return RvoGeomBcd_CreateAxesMoveProfileElement(mesh);
    case RvoCommand_Contour3DSensorMove:
        return RvoGeomBcd_CreateAxesSensorMoveProfileElement(mesh);
    default:
        return 1;
    }
}

zResult createMachine(RvoGeomBcd* mesh, z32s command) {
    RvoElementMapIO* store = mesh->ElementMapIO.get();
    if (command == RvoCommand_GroupMachine5Axes) return RvoSimulator_AddXZ0YRYRZ_Machine(store);
    return command == RvoCommand_GroupRobot6Axes ? RvoSimulator_AddRobot_6Axes_Machine(store) : 1;
}

zResult createCoordinate(RvoGeomBcd* mesh, z32s command) {
    if (command == RvoCommand_SystemSensorPose) return RvoGeomBcd_CreateSensorPoseElement(mesh, command);
    if (command == RvoCommand_SystemSensorFrames) return RvoGeomBcd_CreateSensorFrames(mesh, command);
    return RvoGeomBcd_CreateCoordinateElement(mesh, command);
}

constexpr z32s drawnContour = 22; // not an item type, but a request

zResult create(RvoGeomBcd* mesh, z32s itemType, z32s command, RvoElementItem** item) {
    switch (itemType) {
    case RvoItemType_Region:
        return RvoGeomBcd_CreateRegionElements(mesh);
    case RvoItemType_Point:
        return RvoGeomBcd_CreatePointElements(mesh, command, mesh->CreationValues[0], mesh->CreationValues[2],
                                              mesh->CreationCounts[0], mesh->CreationCounts[1]);
    case RvoItemType_Line:
    case RvoItemType_Circle:
    case RvoItemType_Ellipse:
    case RvoItemType_Rectangle:
        return RvoGeomBcd_CreateDrawElements(mesh, z16u(itemType));
    case RvoItemType_Contour:
        return command < 4000 ? createContour(mesh, command) : 1;
    case RvoItemType_Contour3D:
        return command > 6000 ? createContour(mesh, command) : 1;
    case RvoItemType_Plane:
        return command == RvoCommand_PlaneFromPaint ? RvoGeomMesh_ApplyOnePlane(mesh, command)
                                                    : RvoGeomBcd_CreateDefinePlaneElements(mesh, command);
    case RvoItemType_Sphere:
        return RvoGeomBcd_CreateSphereElements(mesh, command);
    case RvoItemType_Cylinder:
        return RvoGeomBcd_CreateCylinderElements(mesh, command);
    case RvoItemType_Cone:
        return RvoGeomBcd_CreateConeElements(mesh, command);
    case RvoItemType_Transform:
        return RvoGeomBcd_CreateTransformElement(mesh, item, nullptr, command);
    case RvoItemType_Surface:
        return RvoGeomBcd_CreateSurfaceElement(mesh, item, nullptr, command);
    case RvoItemType_Group:
        return createMachine(mesh, command);
    case RvoItemType_Coordinate:
        return createCoordinate(mesh, command);
    case RvoItemType_StickMarker:
        return RvoGeomBcd_CreateStickMarkerElements(mesh);
    case drawnContour:
        return command == RvoCommand_DrawnContours ? RvoGeomBcd_Create2DDrawContourElements(mesh) : 1;
    case RvoItemType_Pyramid:
        return RvoGeomBcd_CreatePyramidElements(mesh);
    case RvoItemType_Checkerboard:
        return RvoGeomBcd_CreateCheckerBoardElements(mesh);
    case RvoItemType_BallBar:
        return RvoGeomBcd_CreateBallBarElements(mesh);
    case RvoItemType_ConvexCone:
        return RvoGeomBcd_CreateConvexConeElements(mesh);
    case RvoItemType_ConcaveCone:
        return RvoGeomBcd_CreateConcaveConeElements(mesh);
    default:
        return 1;
    }
}

Items<RvoElementItem*> elementsOf(RvoGeomBcd* mesh) {
    return itemsOf<RvoElementItem*>(RvoGeomBcd_ElementMap(mesh));
}

zResult showActiveElement(RvoGeomBcd* mesh) {
    RvoElementItem* active = mesh->ActiveElement;
    if (!active || !RvoElementItem_DisplayStatus(active)) return 1;
    TRY(RvoGeomBcd_SetElementCoordinate(mesh));
    const z32s type = RvoElementItem_Type(active), command = RvoElementItem_Command(active);
    if (type == RvoItemType_Surface && command != RvoCommand_SurfaceUniform)
        return RvoGeomBcd_SetBorderMask(mesh, active, RvoBcdFlag_Marked);
    return type == RvoItemType_Group && command == RvoCommand_GroupSurfaces
               ? RvoGeomBcd_SetGroupBorderMask(mesh, active)
               : 1;
}

}

zResult RvoGeomBcd_CreateNewElement(RvoGeomBcd* mesh, z32s itemType, z32s command, z64f value, z64f value2,
                                    z64f value3, z32s count, z32s count2) {
    CHECK(mesh);
    const z64f values[] = {value, value2, value3};
    std::ranges::copy(values, mesh->CreationValues);
    mesh->CreationCounts[0] = count;
    mesh->CreationCounts[1] = count2;
    if (std::ranges::find(pointCommands, command) != std::end(pointCommands))
        return RvoGeomBcd_CreateElementFromPoints(mesh, command);
    RvoElementItem* item = nullptr;
    TRY(create(mesh, itemType, command, &item));
    if (item) mesh->NewElement = item;
    return 1;
}

zArrayList* RvoGeomBcd_NewElementMap(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return RvoElementMapIO_NewItemMap(mesh->ElementMapIO.get());
}

RvoElementItem* RvoGeomBcd_ActiveElementAfterID(RvoGeomBcd* mesh, z32s id) {
    CHECK(mesh);
    const Items<RvoElementItem*> elements = elementsOf(mesh);
    if (id < 0 || id >= elements.count) return nullptr;
    for (RvoElementItem* element : elements)
        if (element && RvoElementItem_ID(element) == id) return element;
    return nullptr;
}

RvoElementItem* RvoGeomBcd_DisplayActiveElement(RvoGeomBcd* mesh, z32s index, z32s activate) {
    CHECK(mesh);
    const Items<RvoElementItem*> elements = elementsOf(mesh);
    if (index < 0 || index >= elements.count) return nullptr;
    if (!activate) return elements[index];
    RvoElementItem* element = mesh->ActiveElement = elements[index];
    if (element) {
        mesh->ActiveElementIndex = index;
        showActiveElement(mesh);
    }
    RvoElementMapIO_SetActiveElement(mesh->ElementMapIO.get(), element);
    return element;
}

RvoElementItem* RvoGeomBcd_CurrentActiveElement(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const z32s index = mesh->ActiveElementIndex;
    return index >= 0 && index < elementsOf(mesh).count ? mesh->ActiveElement : nullptr;
}

zResult RvoGeomBcd_EditActiveElement(RvoGeomBcd* mesh, z32s index) {
    CHECK(mesh);
    const Items<RvoElementItem*> elements = elementsOf(mesh);
    if (index < 0 || index >= elements.count || !elements[index]) return 0;
    mesh->ActiveElement = elements[index];
    TRY(RvoElementMapIO_SetActiveElement(mesh->ElementMapIO.get(), elements[index]));
    mesh->ActiveElementIndex = index;
    return RvoGeomBcd_ResetActiveElement(mesh) == 1;
}

zResult RvoGeomBcd_ResetActiveElement(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!mesh->ActiveElement) return 0;
    switch (RvoElementItem_Type(mesh->ActiveElement)) {
    case RvoItemType_Region:
    case RvoItemType_Circle:
    case RvoItemType_Ellipse:
    case RvoItemType_Rectangle:
    case RvoItemType_Plane:
    case RvoItemType_Sphere:
    case RvoItemType_Cylinder:
        mesh->DrawMode = RvoBcdDrawMode_EditAlongZ;
        mesh->ElementDisplayMode = 3;
        return RvoGeomBcd_SetupActiveElementView(mesh, 1);
    default:
        return 0;
    }
}
