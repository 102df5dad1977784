// Transform items: each is one operation of a job, which its command selects.
#include "ElementTree/ItemGroups.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "InfoManage/ToolParams/RvoTransformParams.h"
#include "Platform/Class.h"
#include "Utilities/Names/CodeRange.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <algorithm>

namespace {

// ---- labels

struct CommandLabel {
    CodeRange commands;
    const char* label;
};
constexpr CommandLabel commandLabels[] = {
    {RvoCommand_CircleHole, "Matching"},
    {RvoCommand_FeatureMatching, "Matching"},
    {RvoCommand_SurfaceMatching, "Matching"},
    {RvoCommand_VibrationCorrection, "Vibration"},
    {RvoCommand_BallBar, "Ball Bar Distance"},
    {RvoCommand_PlaneFit, "Plane Checker"},
    {RvoCommand_Flatness, "Plane Flatness"},
    {RvoCommand_PlaneStep, "Planes Distance"},
    {RvoCommand_Orthogonality, "Planes Angle"},
    {RvoCommand_CylinderFrame, "Cylinder Checker"},
    {RvoCommand_RadialMeshScan, "Surface Polygonization"},
    {RvoCommand_MergeWide, "Surface Stitch"},
    {range(RvoCommand_SidePyramidAlign, RvoCommand_SidePyramidAlignExternal), "System Alignment"},
    {range(RvoCommand_AffineMaps, RvoCommand_AffineMapsExternal), "Affinity Correction"},
    {range(RvoCommand_AssemblyAlign, RvoCommand_AssemblyAlignExternal), "System Alignment"},
    {range(RvoCommand_AssemblyTransform, RvoCommand_AssemblyTransformExternal), "Affinity Correction"},
    {range(RvoCommand_AxesAlign, RvoCommand_AxesAlignExternal), "System Alignment"},
    {range(RvoCommand_AxesCorrection, RvoCommand_AxesCorrectionExternal), "Affinity Correction"},
    {range(RvoCommand_FreeFormAlign, RvoCommand_FreeFormAlignExternal), "Freeform XYR Adjustment"},
    {range(RvoCommand_FiveAxesAlign, RvoCommand_FiveAxesAlignExternal), "System Alignment"},
    {range(RvoCommand_GluePath, RvoCommand_EndEffectorAlign), "Glue Path Detection"},
    {RvoCommand_PlaneAlign, "Plane Alignment"},
    {RvoCommand_EdgeInspection, "Plane Checker"},
    {RvoCommand_ProfilesToCloud, "Profile Convert"},
    {range(RvoCommand_FreeContourAlign, RvoCommand_EllipseAlign), "Free Form Contour"},
    {RvoCommand_PyramidGridAlign, "System Alignment"},
    {RvoCommand_MultiScan, "Surface Stitch"},
    {RvoCommand_PyramidPlateCalibration, "System Alignment"},
    {range(RvoCommand_PolygonView, RvoCommand_PolygonProjection), "Surface Polygonization"},
    {RvoCommand_GlassThickness, "Glass Thickness Profile"},
};

// Their items are called as they are.
constexpr CodeRange ownLabels[] = {RvoCommand_BallBarPlane,
                                   RvoCommand_MeshProjection,
                                   RvoCommand_AlignRingCube,
                                   range(RvoCommand_AlignRing, RvoCommand_DoublePyramidAlign),
                                   range(RvoCommand_EyeHandAlign, RvoCommand_ProfileRoughness),
                                   RvoCommand_QcCalibration,
                                   range(RvoCommand_AlignSplineShaft, RvoCommand_TireSurface),
                                   RvoCommand_PlaneRing,
                                   RvoCommand_CustomerTask};

zResult copyLabel(zText256& label, z32s command) {
    const auto isMeant = [=](const CodeRange& commands) { return commands.has(command); };
    if (std::ranges::any_of(ownLabels, isMeant))
        return RVOElemUtilities_CommandLabel(label, sizeof label, command, -1);
    const CommandLabel* const entry = std::ranges::find_if(commandLabels, isMeant, &CommandLabel::commands);
    return zStrCopy(label, sizeof label,
                    entry == std::end(commandLabels) ? "Surface Filtering" : entry->label);
}

// ---- settings

#define COPY(Setting, named) COPY_TO(RvoTransformParams, Setting, transformItem::named, uncounted)

// The balls that are looked for are those with the nominal distance, if it is used. False when it neither is
// nor can be.
bool copyNominalDistance(RvoElementItem* item, RvoTransformParams* params, z8u shownUnlessEditable) {
    RvoElementItemParams& block = item->block;
    const bool isUsed = RvoTransformParams_UseNominalDistance(params);
    const bool isEditable = RvoTransformParams_UseNominalDistanceEditable(params);
    transformItem::usesDistance.in(block) = isUsed;
    transformItem::nominalDistance.in(block) = RvoTransformParams_NominalDistance(params);
    transformItem::distanceTolerance.in(block) = RvoTransformParams_DistanceTol(params);
    if (!isUsed && !isEditable) return false;
    const z8u shown = isEditable ? shownWithDecision : shownUnlessEditable;
    offer(item, transformItem::usesDistance.editSlot, uncounted);
    offer(item, transformItem::nominalDistance.editSlot, uncounted, shown);
    if (RvoTransformParams_DistanceTolEditable(params))
        offer(item, transformItem::distanceTolerance.editSlot, uncounted, shown);
    return true;
}

void copyMeshSettings(RvoElementItem* item, RvoTransformParams* params) {
    COPY(MeshRepairMode, meshRepair);
    COPY(MeshMaxTilt, meshTilt);
    COPY(AlignmentTolerance, alignmentTolerance);
}

void copyInputCoordinate(RvoElementItem* item, RvoTransformParams* params) {
    COPY(UseInputCoord, usesPose);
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
    transformItem::unrolledWidth.in(block) = 0.2;
    transformItem::unrolls.in(block) = 1;
    transformItem::unrolledFrom.in(block) = -2.5;
    transformItem::unrolledTo.in(block) = 3;
    block.MaxCount = 3;
    transformItem::pixelStep.in(block) = 0;
    for (const z32s slot : {transformItem::unrolledWidth.editSlot, transformItem::unrolls.editSlot,
                            transformItem::pixelStep.editSlot})
        offer(item, slot, uncounted);
    for (const z32s slot :
         {transformItem::unrolledFrom.editSlot, transformItem::unrolledTo.editSlot, z32s(editSlotMaxCount)})
        offer(item, slot, uncounted, shownWithDecision1);
}

void copyProcessing(RvoElementItem* item, RvoTransformParams* params, z32s command) {
    if (command == RvoCommand_SurfaceTransform || command == RvoCommand_MeshProjection) {
        COPY(UseXReserved, outputs);
        COPY(UseZReserved, matchesFinely);
        if (command == RvoCommand_MeshProjection) COPY(ProjectionMode, storesFile);
    } else {
        COPY(PerformTransform, outputs);
        COPY(FineMatching, matchesFinely);
        COPY(StoreFile, storesFile);
        COPY(ProjectionMode, projectionMode);
    }
    COPY(PixelStep, pixelStep);
    transformItem::pixelStep.in(item->block) = std::max(transformItem::pixelStep.of(item), 0);
}

}

zResult RvoElement_AddTransformItem(RvoElement* element, RvoElementItem** item, RvoElementItem* parent,
                                    RvoTransformParams* params) {
    CHECK(element, params);
    const z32s command = RvoTransformParams_Command(params);
    const bool isMatching = RvoGlobalParams_MatchingOptionEditable(RvoElement_GlobalParams(element));
    zText256 label;
    TRY(copyLabel(label, command));
    return RvoElement_CreateTransformItem(element, item, parent, label, command, isMatching);
}

zResult RvoElement_SetTransformParameters(RvoElement* element, RvoElementItem* item,
                                          RvoTransformParams* params) {
    CHECK(element, item, params);
    const z32s command = RvoTransformParams_Command(params);
    TRY(RvoElementItem_ClearEditItems(item));
    switch (command) {
    case RvoCommand_BallBar:
    case RvoCommand_BallBarPlane:
    case RvoCommand_EyeHandAlign:
        COPY(OriginMode, originMode);
        break;
    case RvoCommand_MergeWide:
    case RvoCommand_MeshStitching:
    case RvoCommand_CylinderUnwrap:
    case RvoCommand_PolygonView:
    case RvoCommand_PolygonProjection:
        copyMeshSettings(item, params);
        break;
    }
    if (command == RvoCommand_BallBarPlane || command == RvoCommand_EyeHandAlign) {
        copyNominalDistance(item, params, offeredAndShown);
    } else {
        if (command == RvoCommand_BallBar && !copyNominalDistance(item, params, shownWithDecision))
            transformItem::nominalDistance.in(item->block) =
                transformItem::distanceTolerance.in(item->block) = 0;
        copyInputCoordinate(item, params);
    }
    if (command == RvoCommand_CylinderUnwrap)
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
