// Settings of items that are switched on or off, and the item's region.
#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"

namespace {

// clang-format off
constexpr Setting decisions[] = {
    {{RvoCommand_RegionMask, RvoCommand_RegionSingle, RvoCommand_RegionOfInterest,
     RvoCommand_RegionOfInterestSingle, RvoCommand_SphereManual, RvoCommand_CylinderManual,
     RvoCommand_CylinderCircumscribed, RvoCommand_CylinderInscribed}, "Use %s"},
    {{RvoCommand_CircleHole, RvoCommand_CircleOnMark}, "Planar environment"},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Remove Form"},
    {{RvoCommand_PlaneAny, detectedPlanes, RvoCommand_PlaneManual, planesOnMarks, planeGroups},
     "Use only one segment"},
    {{RvoCommand_PlaneOffset}, "Use Offset Plane"},
    {{ballSearches, cylinderSearches, sphereGroups, cylinderGroups}, "Use Nominal Radius"},
    {{RvoCommand_Contour3DAxesMove, RvoCommand_Contour3DSensorMove}, "Use Positive Side"},
    {{RvoCommand_SurfaceMatching}, "Perform Fine Matching"},
    {{RvoCommand_VibrationCorrection}, "Correct Input Data"},
    {{RvoCommand_BallBar, RvoCommand_BallBarPlane, RvoCommand_EyeHandAlign}, "Use Nominal Distance"},
    {{RvoCommand_SurfaceTransform, RvoCommand_MeshProjection, RvoCommand_ImportTransform},
     "Add Fixed Transform"},
    {{range(RvoCommand_SidePyramidAlign, RvoCommand_AxesCorrectionExternal), planeLines,
     RvoCommand_RigidAlign, RvoCommand_FreeFormAlign, RvoCommand_FreeFormAlignExternal, fiveAxesAligns},
     "Final Calculation"},
    {{RvoCommand_SurfaceCurvature, RvoCommand_PolynomialFit}, "Exclude Features"},
    {{RvoCommand_SurfaceSegments, RvoCommand_GroupSegmentation}, "Use Ellipse Model"},
    {{RvoCommand_MeshTemplateMatching}, "Use Coarse Matching"},
    {{RvoCommand_MeshBoundingBox}, "Remove Small Isolated Surfaces"},
    {{RvoCommand_DistortionResample}, "Flat correction"},
    {{RvoCommand_AlignSplineShaft}, "Align Target Axis"},
    {{RvoCommand_CircularCuts}, "Circumscribed Circle"},
    {{RvoCommand_PlaneAlign}, "Change Lateral Resolution"},
    {{RvoCommand_GroupSurfaceRoughness, RvoCommand_GroupProfileRoughness}, "Use the Same Parameters"},
    {{gears}, "Use Group Parameters"},
    {{}, "Decision"},
};

constexpr Setting decisions1[] = {
    {{RvoCommand_RegionBoundingBox, range(RvoCommand_BallBar, RvoCommand_CylinderFrame),
     RvoCommand_EyeHandAlign, RvoCommand_PlaneRing, RvoCommand_PlaneAlign}, "Perform Transform"},
    {{corners}, "Use Planar Alignment"},
    {{RvoCommand_CircleHole, RvoCommand_CircleMarker, RvoCommand_CircleOnMark}, "Use Nominal Radius"},
    {{RvoCommand_ContourSection}, "Use Template   "},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Remove Outliers"},
    {{RvoCommand_PlaneAny, detectedPlanes, range(RvoCommand_PlaneLine, RvoCommand_PlaneOnMarkDirected),
     RvoCommand_PlaneOffset, planeGroups}, "Use Expanding Semi Plane"},
    {{RvoCommand_VibrationCorrection, RvoCommand_SurfaceCurvature, RvoCommand_PolynomialFit},
     "Correct region only"},
    {{RvoCommand_SurfaceTransform, RvoCommand_MeshProjection}, "X Reversed"},
    {{RvoCommand_MergeWide}, "Check Multiple Layers"},
    {{sidePyramidAligns, assemblyAligns, axesAligns}, "Correct Axes Affinity"},
    {{affineMaps, assemblyTransforms, axesCorrections}, "Use Dynamic Offset"},
    {{RvoCommand_MeshSimulator}, "Export Part Frames"},
    {{planeLines}, "Reset Measurement"},
    {{freeForms}, "Use Search Range"},
    {{RvoCommand_AlignSplineShaft}, "Export Cutting Contours"},
    {{RvoCommand_CircularCuts}, "Inscribed Circle"},
    {{RvoCommand_GluePath}, "Missing Points Filling"},
    {{RvoCommand_DrilledHole}, "Use Plane Direction"},
    {{RvoCommand_GroupSurfaceRoughness}, "Nominal Sa Used"},
    {{RvoCommand_GroupProfileRoughness}, "Nominal Ra Used"},
    {{}, "Decision 1"},
};

constexpr Setting decisions2[] = {
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Remove Waviness"},
    {{RvoCommand_PlaneAny, detectedPlanes, range(RvoCommand_PlaneLine, RvoCommand_PlaneOnMarkDirected),
     RvoCommand_PlaneOffset, planeGroups}, "Trimming Border"},
    {{RvoCommand_SurfaceTransform}, "Z Reversed"},
    {{affineMaps, assemblyTransforms, axesCorrections}, "Export Contour"},
    {{planeLines}, "Output Gaps Before Motion"},
    {{RvoCommand_CircularCuts}, "Concave Circles"},
    {{RvoCommand_GroupSurfaceRoughness}, "Nominal Sq Used"},
    {{RvoCommand_GroupProfileRoughness}, "Nominal Rq Used"},
    {{}, "Decision 2"},
};

constexpr Setting decisions3[] = {
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Use S-Filter"},
    {{RvoCommand_PlaneAny, range(RvoCommand_PlaneDetect, RvoCommand_PlaneOnMarkDirected),
     RvoCommand_PlaneOffset, planeGroups}, "Use Planar Alignment"},
    {{RvoCommand_MeshProjection}, "Use Continuous Surface"},
    {{RvoCommand_MeshStitching, RvoCommand_CylinderUnwrap, RvoCommand_MeshSimulator, polygonViews,
     RvoCommand_MeshFromMaps}, "Save Surface to Disk"},
    {{affineMaps, assemblyTransforms, axesCorrections}, "Use Original Output"},
    {{RvoCommand_CircularCuts}, "Cylinder Circle"},
    {{}, "Decision 3"},
};

constexpr Setting decisions4[] = {
    {{RvoCommand_MeshTemplateMatching}, "Output Transform Parameter"},
    {{RvoCommand_CircularCuts}, "Circle Center Ring"},
    {{}, "Decision 4"},
};

constexpr Setting parameters[] = {
    {{RvoCommand_SurfaceCurvature, RvoCommand_PolynomialFit}, "Show Advanced Parameters"},
    {{}, "%s Parameters"},
};
constexpr Setting regionParameters[] = {{{}, "%s Parameters"}};
constexpr Setting filterSwitches[] = {{{}, "Filter Enabled"}};
constexpr Setting extraParameters[] = {
    {{RvoCommand_ContourBand}, "Show Parameters"},
    {{RvoCommand_VolumeBowl}, "Show Sliced Volumes"},
};
// clang-format on

// A list of extra parameters that the host opens and closes.
zResult showExtra(RvoElemDefine* definition, RvoElementItem* item) {
    const char* const label = settingFor(extraParameters, *item).label;
    if (!item->ExtraParams || !label) return 1;
    TRY(setItemTexts(*definition, *item, "Additional", label));
    setSwitch(*definition, item->block.Command == RvoCommand_VolumeBowl && item->block.ExtraDisplyed);
    return 1;
}

zResult showBox(RvoElemDefine* definition, RvoElementItem* item) {
    TRY(setItemTexts(*definition, *item, "", "%s"));
    definition->block.Type = RvoDefineType_Region;
    definition->block.Unit = none;
    return RvoElementItem_RegionValue(item, &definition->block.Reg3dValue);
}

SettingValue readEditable(RvoElementItem* item) { return RvoElementItem_IsItemEditable(item) != 0; }
SettingValue readRegionEdit(RvoElementItem* item) {
    return (item->block.EditItemValue[editSlotRegion] & RvoEditSlot_ContentEnabled) != 0;
}
// New lists show the region closed.
zResult closeRegion(RvoElemDefine* definition, RvoElementItem*) {
    definition->block.BoolValue = 0;
    return 1;
}

constexpr SettingKind toggle = {RvoDefineType_Bool};

constexpr ItemSetting settings[] = {
    {editSlotChildren, toggle, "Edit", parameters, HOSTS(ItemEditable), readEditable},
    {editSlotDecision, toggle, "Decision", decisions, BOTH(Decision)},
    {editSlotDecision1, toggle, "Decision1", decisions1, BOTH(Decision1)},
    {editSlotDecision2, toggle, "Decision2", decisions2, BOTH(Decision2)},
    {editSlotDecision3, toggle, "Decision3", decisions3, BOTH(Decision3)},
    {editSlotDecision4, toggle, "Decision4", decisions4, BOTH(Decision4)},
    {editSlotFilterOn, toggle, "FilterEnabled", filterSwitches},
    {editSlotRegion, toggle, "Edit", regionParameters, HOSTS(RegionEditContent), readRegionEdit, closeRegion},
    {editSlotBox, toggle, nullptr, {}, nullptr, nullptr, showBox},
    {editSlotExtraParams, toggle, nullptr, {}, BOTH(ExtraDisplyed), showExtra},
};

}

constexpr std::span<const ItemSetting> itemSwitches = settings;
