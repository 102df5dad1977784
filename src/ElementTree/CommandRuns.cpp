// What the commands run, in the order of their codes. CommandLabels.cpp has their labels.
#include "ElementTree/CommandRuns.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "MeshData/RvoBcdBBoxNew.h"
#include "MeshData/RvoBcdBoundingBox.h"
#include "MeshData/RvoBcdCurvature.h"
#include "MeshData/RvoBcdCut.h"
#include "MeshData/RvoCoarseMatching.h"
#include "MeshData/RvoGeomBcd.h"
#include "MeshData/RvoMeshDifference.h"
#include "MeshData/RvoMeshMatching.h"
#include "MeshData/RvoMeshPlanes.h"
#include "Platform/Class.h"
#include "ProfileGeometry/RvoDrawingContour.h"
#include "VolumeGeometry/RvoBodyVolume.h"

#include <algorithm>

RvoGeomBcd* meshInUse(RvoElement* element) {
    if (!element->SurfaceData) return nullptr;
    if (!element->BcdUsed) element->BcdUsed = RVOElementSurfaceData_BcdUsed(element->SurfaceData);
    return element->BcdUsed ? RVOElementSurfaceData_BcdFile(element->SurfaceData) : nullptr;
}

namespace {

// ---- meshes

using MeshRun = zResult(RvoGeomBcd* mesh, RvoElementItem* item);

bool hasData(RvoGeomBcd* mesh) { return mesh && RvoGeomBcd_HasData(mesh); }

template <MeshRun run> zResult measuredMesh(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    return hasData(mesh) ? run(mesh, item) : 1;
}
template <MeshRun run> zResult inputMesh(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const mesh = meshInUse(element);
    return mesh ? run(mesh, item) : 1;
}

zResult onePlane(RvoGeomBcd* mesh, RvoElementItem* item) { return RvoGeomMesh_RunOnePlane(mesh, item, 1); }

zResult boundingBox(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const mesh = meshInUse(element);
    if (!mesh) return 1;
    if (!element->BBoxNew) {
        TRY(RvoBcdBBoxNew_Construct(element->BBoxNew.out(), nullptr));
        TRY(RvoBcdBBoxNew_SetJobQueue(element->BBoxNew, element->JobQueue));
    }
    return RvoBcdBBoxNew_RunNew(element->BBoxNew, mesh, item, 0);
}

// Places the plane at a distance from the origin instead of fitting it.
zResult placePlane(RvoGeomBcd* mesh, RvoElementItem* item, SearchDirection direction) {
    zPoint3d64f origin, size, normal;
    TRY(RvoGeomBcd_GetRange(mesh, &origin, &size));
    TRY(RvoGeomCommon_VectorFromAB(&normal.x, direction.A, direction.B));
    const z64f distance = item->block.FilterWidth;
    item->block.Coordinate = {normal.x * distance, normal.y * distance, normal.z * distance, direction.A,
                              direction.B};
    item->block.Dimension = size;
    return RvoElementItem_SetMeasureStatus(item, 1);
}

// Becomes one of the plane commands behind it, by the way in which the user wants the plane.
zResult planeByMode(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    if (!hasData(mesh)) return 1;
    const z32s mode = item->block.DetectionMode;
    z32s command = mode == 3 ? 4511 : 4509;
    if (mode == 1 || mode == 2 || mode == 4) {
        const SearchDirection direction = searchDirectionOf(item->block);
        item->block.AngleMax = direction.A;
        item->block.AngleMin = direction.B;
        if (mode == 4) return placePlane(mesh, item, direction);
        command = 4510;
    }
    TRY(RvoElementItem_SetCommand(item, command));
    return onePlane(mesh, item);
}

// ---- measured and template mesh

bool isSound(RvoGeomBcd* mesh) { return hasData(mesh) && RvoGeomBcd_VertexCount(mesh) >= 100; }

zResult failWith(RvoElement* element, const char* message) {
    TRY(RvoGlobalParams_SetErrorMessage(element->GlobalParams, 3, "%s", message));
    return 0;
}

zResult checkMeshes(RvoElement* element) {
    if (!isSound(element->TemplateBcdFile.get()))
        return failWith(element,
                        "Error: The template mesh data was not found and the operation was not performed.");
    if (!isSound(element->MeasuredBcdFile.get()))
        return failWith(
            element, "Error: The mesh data was was invalid or empty and the operation was not carried out.");
    return 1;
}

// The tool, which is made for the first run, compares the two meshes.
template <class Tool>
zResult compareMeshes(RvoElement* element, RvoElementItem* item, Owned<Tool>& tool,
                      zResult (*make)(Tool**, zAlloc*),
                      zResult (*run)(Tool*, RvoGeomBcd*, RvoGeomBcd*, RvoElementItem*)) {
    RvoGeomBcd* const measured = element->MeasuredBcdFile.get();
    RvoGeomBcd* const reference = element->TemplateBcdFile.get();
    if (!hasData(measured) || !hasData(reference)) return 1;
    if (!tool) TRY(make(tool.out(), nullptr));
    if (!tool)
        return failWith(element,
                        "Error: When initializing the tools a memory allocation error was detected.");
    return run(tool, measured, reference, item);
}

zResult fineMatching(RvoElement* element, RvoElementItem* item) {
    TRY(compareMeshes(element, item, element->MeshMatching, RvoMeshMatching_Construct, RvoMeshMatching_Run));
    return checkMeshes(element);
}
zResult deviationMap(RvoElement* element, RvoElementItem* item) {
    TRY(checkMeshes(element));
    return compareMeshes(element, item, element->MeshDifference, RvoMeshDifference_Construct,
                         RvoMeshDifference_Run);
}
zResult coarseMatching(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const measured = element->MeasuredBcdFile.get();
    RvoGeomBcd* const reference = element->TemplateBcdFile.get();
    return hasData(measured) && hasData(reference) ? RvoGeomMesh_RunCoarseMatching(measured, reference, item)
                                                   : 1;
}

// ---- height maps

zResult pendingMesh(RvoElement* element, RvoElementItem* item) {
    if (!element->HeightmapsToBcdPending) return 1;
    TRY(RvoElement_HeightmapsToBcd(element, item));
    element->HeightmapsToBcdPending = 0;
    return 1;
}

template <zResult (*resample)(RvoElement*), RvoItemRun findContours>
zResult affineMaps(RvoElement* element, RvoElementItem* item) {
    TRY(resample(element));
    return element->HeightmapsToBcdPending ? pendingMesh(element, item) : findContours(element, item);
}

// ---- others

zResult markMeasured(RvoElement*, RvoElementItem* item) { return RvoElementItem_SetMeasureStatus(item, 1); }
zResult leaveOpen(RvoElement*, RvoElementItem*) { return 1; }

template <RvoItemRun first, RvoItemRun second> zResult both(RvoElement* element, RvoElementItem* item) {
    TRY(first(element, item));
    return second(element, item);
}
zResult mergeMaps(RvoElement* element, RvoElementItem*) { return RvoElement_MergeHeightmap(element); }

zResult fromReferences(RvoElement*, RvoElementItem* item) {
    return RvoElementItem_UpdateItemCoordinate(item, nullptr);
}
zResult parentContour(RvoElement*, RvoElementItem* item) {
    return item->ParentItem ? DrawingContour_UpdateMarkingContour(item->ParentItem) : 1;
}
zResult axesMove(RvoElement* element, RvoElementItem* item) {
    return RvoElementMapIO_CalculateAxesMoveProfile(item, element->SensorConfig);
}
zResult axesSensorMove(RvoElement* element, RvoElementItem* item) {
    RvoGeomBcd* const mesh = element->MeasuredBcdFile.get();
    return mesh ? RvoElementMapIO_CalculateAxesSensorMoveProfile(mesh, item) : 1;
}

// ---- the commands

struct Command {
    z32s first, last;
    RvoItemRun* run;
};

constexpr Command regions[] = {{510, 511, boundingBox}};

constexpr Command points[] = {
    {1014, 1014, RvoElement_RunPointCornerFromRegion},
    {1018, 1020, fromReferences},
    {1026, 1030, fromReferences},
    {1032, 1032, parentContour},
};

constexpr Command lines[] = {{1503, 1503, RvoElement_RunLineSurfaceFromRegion}};

constexpr Command circles[] = {
    {2004, 2004, RvoElement_RunCircleSurfaceFromRegion},
    {2007, 2008, RvoElement_RunCircleSurfaceFromRegion},
};

constexpr Command contours[] = {
    {3504, 3504, RvoElement_RunPlaneSectionContour},
    {3508, 3508, RvoElement_RunBandContourDetection},
    {3509, 3509, RvoElement_RunBandContourDetection1},
    {3510, 3510, RvoElement_RunBandContourDetection2},
};

constexpr Command planes[] = {
    {4502, 4502, RvoElement_RunPlaneDetection},
    {4504, 4504, RvoElement_RunSegmentPlaneDetection},
    {4505, 4505, RvoElement_RunSegmentPlaneDetection1},
    {4506, 4506, RvoElement_RunPyramidSegmentPlane},
    {4508, 4508, planeByMode},
    {4509, 4511, measuredMesh<onePlane>},
};

constexpr Command spheres[] = {{5002, 5002, RvoElement_RunSpheresDetection}};
constexpr Command cylinders[] = {{5502, 5502, RvoElement_RunCylinderDetection}};
constexpr Command contours3D[] = {{6506, 6506, axesMove}, {6509, 6509, axesSensorMove}};

// Those that aren't listed are marked as measured: the job only needs their items.
constexpr Command transforms[] = {
    {7001, 7001, RvoElement_RunFeatureMatchingTransform},
    {7004, 7004, RvoElement_RunVibrationCorrection},
    {7006, 7006, RvoElement_RunBallBarTransform},
    {7007, 7007, RvoElement_RunBallBarPlaneTransform},
    {7009, 7010, RvoElement_RunPlaneAlign},
    {7011, 7011, RvoElement_RunPlaneSectionAlign},
    {7012, 7012, RvoElement_RunCylinderTransform},
    {7013, 7014, RvoElement_RunTransformation},
    {7015, 7015, RvoElement_RunImportTransformation},
    {7016, 7016, RvoElement_RunCylinderQaRxyCalibration},
    {7017, 7017, RvoElement_PolygonizingOneRotationScan},
    {7018, 7018, RvoElement_RunCubeCalibration4Sensors},
    {7019, 7019, RvoElement_RunPyramidGridSensorCalibration},
    {7020, 7020, both<RvoElement_RunHeightmapStitching, markMeasured>},
    {7021, 7021, RvoElement_RunCuboidGaugeQaS6YCalibration},
    {7022, 7022, RvoElement_OffsetHeightmapToBcd},
    {7023, 7023, RvoElement_RunDoublePyramidQaS4YCalibration},
    {7024, 7024, RvoElement_RunSidePyramidSensorCalibration},
    {7025, 7025, RvoElement_RunSidePyramidMultiSensorCalibration},
    {7026, 7026, affineMaps<RvoElement_RunAffineHeightmapResample, RvoElement_RunPlanarContourDetection>},
    {7027, 7027,
     affineMaps<RvoElement_RunAffineHeightmapResampleMultiSensor, RvoElement_RunPlanarContourDetectionMS>},
    {7028, 7028, RvoElement_RunCgAssemblyPlanesCalibration},
    {7029, 7029, RvoElement_RunCgAssemblyPlanesCalibrationM},
    {7030, 7031, leaveOpen},
    {7035, 7035, leaveOpen},
    {7038, 7038, inputMesh<RvoGeomBcd_RunCurvature>},
    {7041, 7043, fineMatching},
    {7044, 7044, deviationMap},
    {7045, 7046, coarseMatching},
    {7047, 7047, RvoElement_RunBallBarPlaneEyeHandCalib},
    {7048, 7048, RvoElement_CylinderUnwrap},
    {7049, 7049, fineMatching},
    {7050, 7050, leaveOpen},
    {7051, 7051, inputMesh<RvoElement_RunCutMeshSurface>},
    {7052, 7052, RvoElement_RunSimulatorOutput},
    {7053, 7053, leaveOpen},
    {7054, 7054, measuredMesh<RvoGeomMesh_RunBodyVolume>},
    {7055, 7055, RvoElement_RunCheckBoardCalibration},
    {7056, 7056, RvoElement_RunCheckBoardRobotCalibration},
    {7057, 7057, RvoElement_RunRobotSurfaceInspection},
    {7058, 7058, RvoElement_RunSurfaceDistortionCorrection},
    {7059, 7059, RvoElement_RunOutputTopView},
    {7060, 7060, both<mergeMaps, markMeasured>},
    {7063, 7063, RvoElement_RunPlaneLineDetection},
    {7064, 7064, RvoElement_RunPlaneLineDetectionMS},
    {7066, 7066, RvoElement_RunSquareBarQaRadialCalibration},
    {7067, 7067, RvoElement_RunSurfaceQcCalibration},
    {7068, 7068, RvoElement_RunQbRingCalibration},
    {7069, 7069, RvoElement_CylinderXyrCalibration},
    {7070, 7070, RvoElement_CylinderXyrCalibrationM},
    {7071, 7071, RvoElement_CylinderStepDifference},
    {7072, 7072, RvoElement_RunSplineShaftQaS6YCalibration},
    {7073, 7073, RvoElement_RunSurfaceCircularCutContours},
    {7074, 7074, RvoElement_RunRotationalTireSurface},
    {7075, 7075, RvoElement_RunCameraCalibration},
    {7076, 7076, RvoElement_RunMarkerDetection},
    {7077, 7077, RvoElement_RunCameraAlignment},
    {7079, 7080, RvoElement_RunBallPlate5AxesCalibration},
    {7081, 7081, RvoElement_RunGluePath5AxesMeasure},
    {7082, 7082, RvoElement_Run5AxesExternalSensorAlign},
    {7093, 7093, leaveOpen},
    {7094, 7094, RvoElement_RunRvoSurfaceDrilledHole},
    {7096, 7096, RvoElement_RunPlaneAlign},
    {7098, 7098, RvoElement_UpdateProfileConvert},
    {7099, 7100, RvoElement_RunFreeContourTransform},
    {7101, 7101, RvoElement_RunPyramidGridSensorCalibration},
    {7103, 7103, RvoElement_RunPyramidGridSensorCalibration},
    {7104, 7105, both<RvoElement_QbPolygonizing, RvoElement_RunTransformation>},
    {7106, 7106, pendingMesh},
    {7107, 7107, RvoElement_RunFeatureMatchingTransform},
    {7108, 7108, RvoElement_RunGlassThickContour},
    {8002, 8002, measuredMesh<RvoGeomMesh_RunBodyVolume>},
    {8010, 8010, measuredMesh<RvoGeomMesh_RunBodyVolume>},
};

constexpr Command surfaces[] = {
    // and polynomials
    {7036, 7036, RvoElement_RunSurfacePolynomialFitting},
    {7510, 7510, measuredMesh<RvoGeomMesh_RunCutSurface>},
    {7512, 7514, measuredMesh<RvoGeomMesh_RunCutSurface>},
    {7516, 7523, measuredMesh<RvoGeomMesh_RunCutSurface>},
    {9002, 9003, RvoElement_RunSurfacePolynomialFitting},
};

constexpr Command volumes[] = {
    {8001, 8001, RvoElement_RunRvoBowlVolume},
    {8002, 8006, measuredMesh<RvoGeomMesh_RunBodyVolume>},
    {8010, 8010, measuredMesh<RvoGeomMesh_RunBodyVolume>},
};

constexpr Command groups[] = {
    {8514, 8514, RvoElement_RunPlaneDetection},    {8518, 8519, RvoElement_RunSpheresDetection},
    {8521, 8522, RvoElement_RunCylinderDetection}, {8530, 8530, RvoElement_RunVolumeDetection},
    {8538, 8538, RvoElement_RunSurfaceRoughness},  {8540, 8540, RvoElement_RunProfileRoughness},
};

constexpr Command checkerboards[] = {
    {12501, 12501, RvoElement_RunCheckerBoardDetection},
    {12503, 12503, RvoElement_RunLineGridDetection},
};

// ---- the item types

struct TypeCommands {
    z32s itemType;
    const Command* begin;
    const Command* end;
    RvoItemRun* others = nullptr; // runs the commands that aren't listed
};
template <size_t count>
constexpr TypeCommands commandsOf(z32s itemType, const Command (&commands)[count],
                                  RvoItemRun* others = nullptr) {
    return {itemType, commands, commands + count, others};
}

constexpr TypeCommands itemTypes[] = {
    commandsOf(RvoItemType_Region, regions),
    commandsOf(RvoItemType_Point, points),
    commandsOf(RvoItemType_Line, lines),
    commandsOf(RvoItemType_Circle, circles),
    commandsOf(RvoItemType_Contour, contours),
    commandsOf(RvoItemType_Plane, planes),
    commandsOf(RvoItemType_Sphere, spheres),
    commandsOf(RvoItemType_Cylinder, cylinders),
    commandsOf(RvoItemType_Contour3D, contours3D),
    commandsOf(RvoItemType_Transform, transforms, markMeasured),
    commandsOf(RvoItemType_Surface, surfaces),
    commandsOf(RvoItemType_Volume, volumes),
    commandsOf(RvoItemType_Group, groups),
    commandsOf(RvoItemType_Polynomial, surfaces),
    commandsOf(RvoItemType_Checkerboard, checkerboards),
};

}

RvoItemRun* commandRun(z32s itemType, z32s command) {
    for (const TypeCommands& type : itemTypes) {
        if (type.itemType != itemType) continue;
        const Command* const found = std::lower_bound(
            type.begin, type.end, command, [](const Command& entry, z32s code) { return entry.last < code; });
        return found != type.end && found->first <= command ? found->run : type.others;
    }
    return nullptr;
}
