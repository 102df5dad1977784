// Transform items: each is one operation of a job, which its command selects.
#include "ElementTree/ItemGroups.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "InfoManage/ToolParams/RvoTransformParams.h"
#include "Platform/Class.h"

#include <algorithm>

namespace {

// ---- labels

struct CommandLabel {
    z32s first, last;
    const char* label;
};
constexpr CommandLabel commandLabels[] = {
    {2004, 2004, "Matching"},
    {7001, 7001, "Matching"},
    {7003, 7003, "Matching"},
    {7004, 7004, "Vibration"},
    {7006, 7006, "Ball Bar Distance"},
    {7007, 7007, "Surface Ball Bar"},
    {7008, 7008, "Plane Checker"},
    {7009, 7009, "Plane Flatness"},
    {7010, 7010, "Planes Distance"},
    {7011, 7011, "Planes Angle"},
    {7012, 7012, "Cylinder Checker"},
    {7014, 7014, "Mesh Projection"},
    {7017, 7017, "Surface Polygonization"},
    {7018, 7018, "Surface Align Ring Advanced"},
    {7020, 7020, "Surface Stitch"},
    {7021, 7021, "Surface Align Ring"},
    {7022, 7022, "Mesh Stitching"},
    {7023, 7023, "Double Pyramid Alignment"},
    {7024, 7025, "System Alignment"},
    {7026, 7027, "Affinity Correction"},
    {7028, 7029, "System Alignment"},
    {7030, 7031, "Affinity Correction"},
    {7032, 7033, "System Alignment"},
    {7034, 7035, "Affinity Correction"},
    {7047, 7047, "Eye-Hand Alignment"},
    {7048, 7048, "Surface Cylindrical Unwrap"},
    {7049, 7049, "Mesh Template Matching"},
    {7050, 7050, "Mesh 321 Alignment"},
    {7051, 7051, "Mesh Bounding Box"},
    {7052, 7052, "Mesh Simulator"},
    {7053, 7053, "Mesh Plane"},
    {7054, 7054, "Mesh Volume"},
    {7055, 7055, "Top View Rotation Alignment"},
    {7056, 7056, "Top View Robot Alignment"},
    {7057, 7057, "Robot Surface Inspection"},
    {7058, 7058, "Surface Distortion Resample"},
    {7059, 7059, "Surface Resample (Top View)"},
    {7060, 7060, "Surface Merge Advanced"},
    {7061, 7061, "Surface Roughness"},
    {7062, 7062, "Surface Roughness Wire"},
    {7063, 7064, "Surface Plane Line Transform"},
    {7065, 7065, "Profile Roughness"},
    {7067, 7067, "Qc Sensor Calibration"},
    {7069, 7070, "Freeform XYR Adjustment"},
    {7072, 7072, "Surface Align Spline Shaft"},
    {7073, 7073, "Surface Circular Cut Contours"},
    {7074, 7074, "Rotational Tire Surface"},
    {7079, 7080, "System Alignment"},
    {7081, 7082, "Glue Path Detection"},
    {7093, 7093, "Surface Plane Ring"},
    {7096, 7096, "Plane Alignment"},
    {7097, 7097, "Plane Checker"},
    {7098, 7098, "Profile Convert"},
    {7099, 7100, "Free Form Contour"},
    {7101, 7101, "System Alignment"},
    {7102, 7102, "Surface Stitch"},
    {7103, 7103, "System Alignment"},
    {7104, 7105, "Surface Polygonization"},
    {7108, 7108, "Glass Thickness Profile"},
    {7111, 7111, "Customer Specific Task"},
};

const char* labelOf(z32s command) {
    for (const CommandLabel& entry : commandLabels)
        if (command >= entry.first && command <= entry.last) return entry.label;
    return "Surface Filtering";
}

// ---- settings

enum Command : z32s {
    ballBar = 7006,
    ballBarPlane = 7007,
    transformation = 7013,
    meshProjection = 7014,
    surfaceMerge = 7020,
    meshStitching = 7022,
    eyeHand = 7047,
    cylindricalUnwrap = 7048,
    polygonView = 7104,
    polygonProjection = 7105
};

#define COPY(Setting, field) COPY_SETTING(RvoTransformParams, Setting, field, uncounted)

// The balls that are looked for are those with the nominal distance, if it is used. False when it neither is
// nor can be.
bool copyNominalDistance(RvoElementItem* item, RvoTransformParams* params, z8u shownUnlessEditable) {
    RvoElementItemParams& block = item->block;
    const bool isUsed = RvoTransformParams_UseNominalDistance(params);
    const bool isEditable = RvoTransformParams_UseNominalDistanceEditable(params);
    block.Decision = isUsed;
    block.LowThreshold = RvoTransformParams_NominalDistance(params);
    block.HighThreshold = RvoTransformParams_DistanceTol(params);
    if (!isUsed && !isEditable) return false;
    const z8u shown = isEditable ? shownWithDecision : shownUnlessEditable;
    offer(item, editSlotDecision, uncounted);
    offer(item, editSlotLowThreshold, uncounted, shown);
    if (RvoTransformParams_DistanceTolEditable(params)) offer(item, editSlotHighThreshold, uncounted, shown);
    return true;
}

void copyMeshSettings(RvoElementItem* item, RvoTransformParams* params) {
    COPY(MeshRepairMode, Sensitivity2);
    COPY(MeshMaxTilt, LowThreshold);
    COPY(AlignmentTolerance, HighThreshold);
}

void copyInputCoordinate(RvoElementItem* item, RvoTransformParams* params) {
    COPY(UseInputCoord, Decision);
    const z8u shown = RvoTransformParams_UseInputCoordEditable(params) ? shownWithDecision : offeredAndShown;
    const zBool isEditable[] = {
        RvoTransformParams_PositionXEditable(params), RvoTransformParams_PositionYEditable(params),
        RvoTransformParams_PositionZEditable(params), RvoTransformParams_AngleAEditable(params),
        RvoTransformParams_AngleBEditable(params),    RvoTransformParams_AngleCEditable(params)};
    for (z32s part = 0; part < 6; ++part)
        if (isEditable[part]) offer(item, editSlotCoordinateX + part, uncounted, shown);
}

void setUnwrapping(RvoElementItem* item) {
    RvoElementItemParams& block = item->block;
    block.FilterWidth = 0.2;
    block.Decision1 = 1;
    block.AngleMin = -2.5;
    block.AngleMax = 3;
    block.MaxCount = 3;
    block.Sensitivity3 = 0;
    for (const z32s slot : {editSlotFilterWidth, editSlotDecision1, editSlotSensitivity3})
        offer(item, slot, uncounted);
    for (const z32s slot : {editSlotAngleMin, editSlotAngleMax, editSlotMaxCount})
        offer(item, slot, uncounted, shownWithDecision1);
}

void copyProcessing(RvoElementItem* item, RvoTransformParams* params, z32s command) {
    if (command == transformation || command == meshProjection) {
        COPY(UseXReserved, Decision1);
        COPY(UseZReserved, Decision2);
        if (command == meshProjection) COPY(ProjectionMode, Decision3);
    } else {
        COPY(PerformTransform, Decision1);
        COPY(FineMatching, Decision2);
        COPY(StoreFile, Decision3);
        COPY(ProjectionMode, Sensitivity1);
    }
    COPY(PixelStep, Sensitivity3);
    item->block.Sensitivity3 = std::max(item->block.Sensitivity3, 0);
}

}

zResult RvoElement_AddTransformItem(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                                    RvoTransformParams* params) {
    CHECK(element);
    CHECK(params);
    const z32s command = RvoTransformParams_Command(params);
    const bool isMatching = RvoGlobalParams_MatchingOptionEditable(RvoElement_GlobalParams(element));
    return RvoElement_CreateTransformItem(element, item, parent, labelOf(command), command, isMatching);
}

zResult RvoElement_SetTransformParameters(RvoElement* element, RvoElementItem* item,
                                          RvoTransformParams* params) {
    CHECK(element);
    CHECK(item);
    CHECK(params);
    const z32s command = RvoTransformParams_Command(params);
    TRY(RvoElementItem_ClearEditItems(item));
    switch (command) {
    case ballBar:
    case ballBarPlane:
    case eyeHand:
        COPY(OriginMode, Sensitivity2);
        break;
    case surfaceMerge:
    case meshStitching:
    case cylindricalUnwrap:
    case polygonView:
    case polygonProjection:
        copyMeshSettings(item, params);
        break;
    }
    if (command == ballBarPlane || command == eyeHand) {
        copyNominalDistance(item, params, offeredAndShown);
    } else {
        if (command == ballBar && !copyNominalDistance(item, params, shownWithDecision))
            item->block.LowThreshold = item->block.HighThreshold = 0;
        copyInputCoordinate(item, params);
    }
    if (command == cylindricalUnwrap)
        setUnwrapping(item);
    else
        copyProcessing(item, params, command);

    const zBool hasRegion = RvoTransformParams_UseOutputROI(params);
    if (hasRegion || RvoTransformParams_UseOutputROIEditable(params))
        TRY(RvoElement_AddElementRoiRegion(element, item, hasRegion));
    item->block.Dimension = RvoTransformParams_Dimension(params);
    if (RvoTransformParams_DimensionEditable(params))
        for (z32s axis = 0; axis < 3; ++axis) offer(item, editSlotDimensionX + axis, uncounted);
    return 1;
}
