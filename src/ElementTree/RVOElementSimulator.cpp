// The scan simulator of a job, and the scenes that it scans: items of the job or a calibration body.
#include "Simulator/RvoSimulator.h"

#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementGroups.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

// ---- the simulator and its mesh

DEFINE_GETTER(RvoElement, Simulator, RvoSimulator*, Simulator);

zResult RvoElement_CreateSimulator(RvoElement* element) {
    CHECK(element);
    if (!element->Simulator) TRY(RvoSimulator_Construct(element->Simulator.out(), nullptr));
    TRY(RvoElement_CheckSensorConfig(element));
    TRY(RvoSimulator_SetSensorConfig(element->Simulator, element->SensorConfig));
    TRY(RvoSimulator_SetJobQueue(element->Simulator, element->JobQueue));
    return RvoSimulator_SetGlobalParams(element->Simulator, element->GlobalParams);
}

zResult RvoElement_TakeOverSimulatorBcdFile(RvoElement* element) {
    CHECK(element);
    RvoGeomBcd* const scene = element->Simulator ? RvoSimulator_BcdFile(element->Simulator) : nullptr;
    if (!scene || scene == element->MeasuredBcdFile.get()) return 1;
    TRY(RvoSimulator_SetBcdFileNull(element->Simulator));
    TRY(replaceMeasured(element, scene, true));
    TRY(RvoGeomBcd_SetJobQueue(scene, element->JobQueue));
    return RvoGeomBcd_SetElementMapIO(scene, element->ElementMapIO);
}

// ---- items as bodies

zResult RvoElement_CreateSimulatorElementBody(RvoElement* element, z32s takeOver) {
    CHECK(element);
    TRY(RvoElement_CreateSimulator(element));
    TRY(RvoSimulator_AddElements(element->Simulator, element->ElementMapIO));
    return takeOver ? RvoElement_TakeOverSimulatorBcdFile(element) : 1;
}

zResult RvoElement_CreateSimulatorActiveBody(RvoElement* element, RvoElementItem* item, z32s command,
                                             z32s takeOver) {
    CHECK(element);
    TRY(RvoElement_CreateSimulator(element));
    TRY(RvoSimulator_SetElementMapIO(element->Simulator, element->ElementMapIO));
    TRY(RvoSimulator_AddActiveElement(element->Simulator, item, command));
    return takeOver ? RvoElement_TakeOverSimulatorBcdFile(element) : 1;
}

// ---- calibration bodies

namespace {

constexpr z32s lastBody = 23; // stands for none

template <z32s kind> zResult addCube(RvoSimulator* simulator) {
    return RvoSimulator_AddCalibCube(simulator, kind);
}

// Bodies with the dimensions of the job's settings.
struct PlainBody {
    z32s type;
    zResult (*add)(RvoSimulator*);
    z32s centre = 1;
};
constexpr PlainBody plainBodies[] = {
    {RvoCalibrationBodyType_SquareBar, addCube<0>},
    {RvoCalibrationBodyType_Cylinder, RvoSimulator_AddCalibCylinder},
    {RvoCalibrationBodyType_Sphere, RvoSimulator_AddCalibSphere},
    {RvoCalibrationBodyType_Cone, RvoSimulator_AddCalibCone},
    {RvoCalibrationBodyType_Pyramid, RvoSimulator_AddCalibPyramid},
    {RvoCalibrationBodyType_BallBar, RvoSimulator_AddCalibBallBar, 0},
    {RvoCalibrationBodyType_SixSidedPyramid, RvoSimulator_AddSixSidedPyramid},
    {RvoCalibrationBodyType_PyramidAroundCylinder, RvoSimulator_AddCylinderPyramid},
    {RvoCalibrationBodyType_ConvexCone, RvoSimulator_AddCalibConvexCone},
    {RvoCalibrationBodyType_ConcaveCone, RvoSimulator_AddCalibConcaveCone},
    {RvoCalibrationBodyType_Checkerboard, RvoSimulator_AddCalibCheckerBoard},
    {RvoCalibrationBodyType_RoughnessStandard, addCube<1>},
    {RvoCalibrationBodyType_BallGrid, addCube<2>},
    {RvoCalibrationBodyType_Tetrahedron, RvoSimulator_AddCalibTetrahedron},
    {RvoCalibrationBodyType_PolygonSphere, RvoSimulator_AddCalibPolygonSphere},
    {RvoCalibrationBodyType_CubeSpheres, RvoSimulator_AddCalibSquareBarSpheres},
    {RvoCalibrationBodyType_FoldingCheckerboard, RvoSimulator_AddCalibFoldingCheckerBoard},
};

// ---- points that a side pyramid brings along

template <class T> zResult copyItems(Owned<zArray1>& array, const zArrayList* list) {
    const Items<T> items = itemsOf<T>(list);
    if (items.count == 0) return 1;
    TRY(makeArray<T>(array, items.count));
    return zMemCopy(zArray_Data(array), items.data, z64u(items.count) * sizeof(T));
}

// They are switched off now, and gone from the next run on.
zResult dropPointGroups(RvoElement* element) {
    TRY(RvoElement_DeleteAllGroupElements(element, RvoCommand_GroupPoints));
    for (RvoElementItem* group : itemsIn(element->ElementMapIO->ElementMap)) {
        if (!group || group->block.Command != RvoCommand_GroupPoints) continue;
        TRY(RvoElementItem_SetDynamic(group, 1));
        for (RvoElementItem* point : referencesOf(*group))
            if (point) TRY(RvoElementItem_SetDynamic(point, 1));
    }
    return 1;
}

zResult addPyramidPoints(RvoElement* element, RvoSidePyramid* body) {
    Owned<zArray1> onPlanes, vertices, nominal, valid;
    TRY(copyItems<zPoint3d32f>(onPlanes, RvoSidePyramid_PlaneElemPoints(body)));
    TRY(copyItems<zPoint3d32f>(vertices, RvoSidePyramid_VertexElemPoints(body)));
    TRY(copyItems<zPoint3d32f>(nominal, RvoSidePyramid_VertexRefPoints(body)));
    TRY(copyItems<z8u>(valid, RvoSidePyramid_VertexValidList(body)));
    if (zArray_Count(nominal) < zArray_Count(vertices)) nominal.reset(); // they belong to other points
    TRY(dropPointGroups(element));                                       // those of an earlier body
    TRY(RvoElement_AddVertexPointGroup(element, onPlanes, nullptr, nullptr, 1));
    return RvoElement_AddVertexPointGroup(element, vertices, nominal, valid, 2);
}

// ---- plates, which the job describes with objects of their own

template <class Body>
zResult addPlate(RvoElement* element, const Owned<Body>& body, zResult (*make)(RvoElement*),
                 zResult (*set)(RvoSimulator*, Body*), zResult (*add)(RvoSimulator*)) {
    if (!body) TRY(make(element));
    TRY(set(element->Simulator, body));
    return add(element->Simulator);
}

// `*added` stays false when there is nothing to build.
zResult addBody(RvoElement* element, z32s type, bool& added) {
    RvoSimulator* const simulator = element->Simulator;
    z32s centre = 0;
    switch (type) {
    case RvoCalibrationBodyType_CubiodGauge:
        TRY(addPlate(element, element->CuboidPlate, RvoElement_CreateCuboidPlate, RvoSimulator_SetCuboidPlate,
                     RvoSimulator_AddCuboidGaugePlate));
        centre = 1;
        break;
    case RvoCalibrationBodyType_WedgePyramid:
        if (!element->WedgePyramid) return 1; // isn't made here
        TRY(addPlate(element, element->WedgePyramid, RvoElement_CreateWedgePyramid,
                     RvoSimulator_SetWedgePyramid, RvoSimulator_AddWedgePyramid));
        break;
    case RvoCalibrationBodyType_SidePyramid:
        TRY(addPlate(element, element->SidePyramid, RvoElement_CreateSidePyramid, RvoSimulator_SetSidePyramid,
                     RvoSimulator_AddSidePyramid));
        TRY(addPyramidPoints(element, element->SidePyramid));
        break;
    case RvoCalibrationBodyType_SphereArrayPlate:
        TRY(RvoSimulator_ResetTransform(simulator));
        TRY(addPlate(element, element->SphereArrayPlate, RvoElement_CreateSphereArrayPlate,
                     RvoSimulator_SetSphereArrayPlate, RvoSimulator_AddSphereArrayPlate));
        break;
    case RvoCalibrationBodyType_InclinedPyramid:
        TRY(RvoSimulator_ResetTransform(simulator));
        TRY(addPlate(element, element->InclinedPyramid, RvoElement_CreateInclinedPyramid,
                     RvoSimulator_SetInclinedPyramidArray, RvoSimulator_AddInclinedPyramidArray));
        break;
    default:
        for (const PlainBody& body : plainBodies) {
            if (body.type != type) continue;
            TRY(body.add(simulator));
            centre = body.centre;
            added = true;
        }
        if (!added) return 1;
    }
    added = true;
    return RvoSimulator_AddNoise(simulator, centre);
}

// ---- the pose in which some tasks expect the job's body

bool poseFor(RvoElement* element, z32s type, RvoCoordinate& pose) {
    const z32s task = RvoGlobalParams_ProfileRecordingMode(element->GlobalParams);
    if ((task == RvoCommand_AlignRadial && type == RvoCalibrationBodyType_Cylinder) ||
        (task == RvoCommand_AlignRingCube && type == RvoCalibrationBodyType_PolygonSphere)) {
        pose = {.A = 90, .B = 90};
        return true;
    }
    if (task != RvoCommand_AlignRadial || type != RvoCalibrationBodyType_BallBar) return false;
    const RvoCoordinate sensor = RvoSensorConfig_AffineCoordinate(element->SensorConfig, 0);
    pose = {.X = sensor.X, .Y = sensor.Y, .Z = sensor.Z};
    return true;
}

}

zResult RvoElement_CreateSimulatorCalibBody(RvoElement* element, z32s type, z32s takeOver) {
    CHECK(element);
    RvoGlobalParams* const params = element->GlobalParams;
    TRY(RvoElement_CheckSensorConfig(element));
    bool hasNewPose = false;
    if (type < 0) {
        type = RvoGlobalParams_CalibrationBodyType(params);
        RvoCoordinate pose;
        hasNewPose = poseFor(element, type, pose);
        if (hasNewPose)
            TRY(RvoGlobalParams_SetBodyCoordinate(params, &pose,
                                                  RvoGlobalParams_BodyCoordinateEditable(params)));
    }
    if (type < 1 || type > lastBody) return 1;
    TRY(RvoGlobalParams_SetCalibrationBodyType(params, type,
                                               RvoGlobalParams_CalibrationBodyTypeEditable(params)));
    TRY(RvoElement_CreateSimulator(element));
    if (hasNewPose) TRY(RvoSimulator_ResetTransform(element->Simulator));

    bool added = false;
    TRY(addBody(element, type, added));
    if (!added) return 1;
    TRY(RvoSimulator_CheckTransformBody(element->Simulator));
    if (type == RvoCalibrationBodyType_FoldingCheckerboard)
        TRY(RvoSimulator_AddFoldingCheckerBoardSphere(element->Simulator));
    return takeOver ? RvoElement_TakeOverSimulatorBcdFile(element) : 1;
}
