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
    {{RvoCommand_FreeFormAlign, RvoCommand_FreeFormAlignExternal}, "Use Dynamic Rotation Center"},
    {{RvoCommand_FreeFormAssembly}, "Use Search Range"},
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

zResult showItemSwitch(RvoElemDefine& definition, const RvoElementItem& item, const char* word, z32s on,
                       std::span<const Setting> table) {
    TRY(setItemTexts(definition, item, word, settingFor(table, item).label));
    setSwitch(definition, on);
    return 1;
}

}

#define ITEM_SWITCH(Builder, word, on, table)                                                                \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item) {                    \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showItemSwitch(*definition, *item, word, on, table);                                          \
    }

ITEM_SWITCH(Decision, "Decision", item->block.Decision, decisions)
ITEM_SWITCH(Decision1, "Decision1", item->block.Decision1, decisions1)
ITEM_SWITCH(Decision2, "Decision2", item->block.Decision2, decisions2)
ITEM_SWITCH(Decision3, "Decision3", item->block.Decision3, decisions3)
ITEM_SWITCH(Decision4, "Decision4", item->block.Decision4, decisions4)
// The host opens and closes lists with these.
ITEM_SWITCH(ParameterEditItem, "Edit", RvoElementItem_IsItemEditable(item) != 0, parameters)
ITEM_SWITCH(RegionEditEnabled, "Edit", 0, regionParameters)
ITEM_SWITCH(FilterEnabled, "FilterEnabled", 0, filterSwitches)

zResult RvoElemDefine_SetParameterExtra(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    if (!item->ExtraParams || !settingFor(extraParameters, *item).label) return 1;
    const bool isOpen = item->block.Command == RvoCommand_VolumeBowl && item->block.ExtraDisplyed;
    return showItemSwitch(*definition, *item, "Additional", isOpen, extraParameters);
}

zResult RvoElemDefine_SetRegion3d(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    TRY(setItemTexts(*definition, *item, "", "%s"));
    definition->block.Type = RvoDefineType_Region;
    definition->block.Unit = none;
    return RvoElementItem_RegionValue(item, &definition->block.Reg3dValue);
}
