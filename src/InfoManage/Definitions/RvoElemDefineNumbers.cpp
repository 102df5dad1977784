// Settings of items that are numbers with a unit. What they mean depends on the item's command or type.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Utilities/Names/RvoGeomUnits.h"

#include <algorithm>

namespace {

// Units that the job gives.
enum JobUnit : z32s {
    // Adding ofJob marks a unit as an index into the caller's units array, and showLabelled
    // subtracts it again. A score in this unit therefore still reads units[RvoUnitSlot_None]
    // instead of carrying a fixed unit.
    dimensionless = ofJob + RvoUnitSlot_None,
    length = ofJob + RvoUnitSlot_Length,
    area = ofJob + RvoUnitSlot_Area,
    // Follows the job, unlike degrees, which some rows below name for angles whose unit is fixed.
    angle = ofJob + RvoUnitSlot_Angle
};

// clang-format off
constexpr Setting startAngles[] = {
    {{detectedPlanes, range(RvoCommand_PlaneLine, RvoCommand_PlaneOnMarkDirected), planeGroups},
     "%s Tolerance", length},
    {{RvoCommand_PlaneOffset}, "Offset", length},
    {{ballSearches, sphereGroups}, "Minimum Coverage Rate", percent},
    {{RvoCommand_CylinderUnwrap}, "Minimum Defect Height", length},
    {{planeLines}, "Short Side Gap Width", length},
    {{RvoCommand_AlignSplineShaft, RvoCommand_CircularCuts}, "Start Offset", length},
    {{RvoCommand_PlaneAlign}, "Lateral Resolution", length},
    {{}, "Start Angle", angle},
};

// The slot holds an angle for some commands and a length for others, so label and unit have to
// change together. Several rows pair with one in minAngles: the tilt angle of manual planes here
// goes with their direction angle there, and "Z Max:" with "Z Min:". A command moved in one table
// usually has to move in the other.
constexpr Setting maxAngles[] = {
    {{regions}, "Step", length},
    {{contourBands}, "Maximum Wavelength", length},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Cut-Off (Nesting Index)", micrometres},
    {{RvoCommand_PlaneAny, detectedPlanes, RvoCommand_PlaneLine, RvoCommand_GroupPlanesDetected},
     "Maximum Height", length},
    {{RvoCommand_PlaneManual, planesOnMarks, RvoCommand_PlaneOffset}, "Tilt Angle", angle},
    {{RvoCommand_CylinderUnwrap}, "Nominal Radius", length},
    {{planeLines}, "Support Plane Depth", length},
    {{freeForms}, "Z Max:", length},
    {{RvoCommand_AlignSplineShaft, RvoCommand_CircularCuts}, "Averaging Width", length},
    {{RvoCommand_GroupSurfaceRoughness}, "Nominal Sq", micrometres},
    {{RvoCommand_GroupProfileRoughness}, "Nominal Rq", micrometres},
    {{}, "Max Angle", angle},
};

// The row with a null label still sets the name, ending in "MinAngle", and the float type, but
// label, value and unit stay as they were. RvoCommand_PlaneLine is kept out of that row, though it
// shares one with the same planes in maxAngles, because it uses this slot for a width. For regions
// the step is an angle here and a length in maxAngles.
constexpr Setting minAngles[] = {
    {{regions}, "Step", angle},
    {{contourBands}, "Minimum Wavelength", length},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "S-Filter Cut-Off", micrometres},
    {{RvoCommand_PlaneAny, detectedPlanes, RvoCommand_GroupPlanesDetected}, nullptr}, // isn't used
    {{RvoCommand_PlaneLine}, "%s Width", length},
    {{RvoCommand_PlaneManual, planesOnMarks, RvoCommand_PlaneOffset}, "Direction Angle", angle},
    {{RvoCommand_Contour3DSensorMove}, "Tilt Angle", angle},
    {{RvoCommand_CylinderUnwrap}, "Reference Height", length},
    {{planeLines}, "Top Plane Width", length},
    {{freeForms}, "Z Min:", length},
    {{RvoCommand_AlignSplineShaft, RvoCommand_CircularCuts}, "Increment", length},
    {{RvoCommand_GroupSurfaceRoughness}, "Nominal Sa", micrometres},
    {{RvoCommand_GroupProfileRoughness}, "Nominal Ra", micrometres},
    {{}, "Min Angle", angle},
};

// Lengths, areas and plain numbers share this slot. A minimum area must keep the unit area, since
// a length unit would scale the stored number wrongly. The roughness threshold and "Scaling" name
// no unit and so take the default of Setting. For corners the item's label comes first: "Corner 1"
// gives "Corner 1 Radius".
constexpr Setting filterWidths[] = {
    {{regions}, "Radius", length},
    {{corners}, "%s Radius", length},
    {{RvoCommand_CircleHole, RvoCommand_CircleMarker, RvoCommand_CircleOnMark}, "Nominal Radius", length},
    {{RvoCommand_ContourSection}, "Search Width   ", length},
    {{contourBands}, "Band Width", length},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Threshold (ISO = 0.2)"},
    {{RvoCommand_PlaneAny, detectedPlanes, RvoCommand_PlaneLine, planesOnMarks, RvoCommand_SphereAccuracy,
     RvoCommand_BallBarPlane, RvoCommand_EyeHandAlign, RvoCommand_GroupPlanesDetected}, "Minimum Area", area},
    {{RvoCommand_PlaneManual, RvoCommand_PlaneOffset, affineMaps, assemblyTransforms, axesCorrections,
     RvoCommand_RigidAlign}, "Offset", length},
    {{RvoCommand_SurfaceSegments, RvoCommand_GluePath, RvoCommand_GroupSegmentation}, "Contour Smooth",
     length},
    {{RvoCommand_CylinderUnwrap, RvoCommand_CircularCuts}, "Angle Resolution", degrees},
    {{planeLines}, "Cutoff Depth", length},
    {{freeForms}, "Effective Depth", length},
    {{RvoCommand_GroupSurfaceRoughness, RvoCommand_GroupProfileRoughness}, "Scaling"},
    {{}, "Filter Width", length},
};

// Commands without a row of their own get the last one, an outlier share in percent. The "Nominal
// Radius" of ball and cylinder searches is a first version of the label, because numberRadius adds
// a number when several were found together. The groups with the same label stay unnumbered, as
// numberRadius tests the search lists alone. "Maximum Mesh Tilt" follows the job's angle unit,
// while "Angle Tol" and "Initial Angle" are fixed to degrees.
constexpr Setting lowThresholds[] = {
    {{regions}, "Step X", length},
    {{RvoCommand_CircleHole, RvoCommand_CircleOnMark}, "Tolerance", length},
    {{contourBands}, "Band Height", length},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Low Threshold", percent},
    {{RvoCommand_PlaneAny, detectedPlanes, range(RvoCommand_PlaneLine, RvoCommand_PlaneOnMarkDirected)},
     "%s Outlier Elimination", percent},
    {{ballSearches, cylinderSearches}, "Nominal Radius", length},
    {{RvoCommand_Contour3DOffset}, "Offset", length},
    {{RvoCommand_Contour3DAxesMove, RvoCommand_Contour3DRobotMove, RvoCommand_Contour3DSensorMove},
     "Move Step", length},
    {{RvoCommand_VibrationCorrection}, "Correction Gain"},
    {{RvoCommand_BallBar, RvoCommand_BallBarPlane, RvoCommand_EyeHandAlign}, "Nominal Distance", length},
    {{RvoCommand_MergeWide}, "Lower Threshold", length},
    {{RvoCommand_MeshStitching, RvoCommand_MeshSimulator, polygonViews, RvoCommand_MeshFromMaps},
     "Maximum Mesh Tilt", angle},
    {{RvoCommand_SurfaceCurvature, RvoCommand_PolynomialFit}, "Negative area", percent},
    {{RvoCommand_SurfaceSegments, RvoCommand_GroupSegmentation}, "Offset Height", length},
    {{fineMatchings, RvoCommand_MeshTemplateMatching}, "Exclude Features", percent},
    {{RvoCommand_CylinderUnwrap}, "Minimum Defect Width", length},
    {{RvoCommand_MeshVolume}, "Start Position", length},
    {{planeLines}, "Curved Surface Width", length},
    {{RvoCommand_FreeFormAlign, RvoCommand_FreeFormAlignExternal}, "Rod Height", length},
    {{RvoCommand_CircularCuts}, "Origin offset", length},
    {{RvoCommand_MarkerDetection}, "Score Threshold", dimensionless},
    {{RvoCommand_PlanarContour}, "Contrast Min (0 - 1)", dimensionless},
    {{RvoCommand_SurfaceFromPoints}, "Angle Tol", degrees},
    {{sphereGroups, cylinderGroups}, "Nominal Radius", length},
    {{RvoCommand_GroupSurfaceRoughness}, "Sa Background", micrometres},
    {{RvoCommand_GroupProfileRoughness}, "Ra Background", micrometres},
    {{RvoCommand_SystemSensorFrames}, "Initial Angle", degrees},
    {{}, "Outlier Elimination", percent},
};

// The closing row is a length, while that of lowThresholds is a percentage, so the two thresholds
// of an unlisted command aren't in the same unit. Where they do form a pair, as in "Step X" and
// "Step Y" or "Lower Threshold" and "Upper Threshold", both tables need the command.
constexpr Setting highThresholds[] = {
    {{regions}, "Step Y", length},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "High Threshold", percent},
    {{RvoCommand_PlaneAny, detectedPlanes, RvoCommand_PlaneManual, planesOnMarks,
     RvoCommand_GroupPlanesDetected}, "Minimum Height", length},
    {{ballSearches, sphereGroups}, "Nominal Radius 2", length},
    {{RvoCommand_BallBar, RvoCommand_BallBarPlane, RvoCommand_MeshStitching, RvoCommand_EyeHandAlign,
     RvoCommand_CylinderUnwrap, RvoCommand_MeshSimulator, freeForms, polygonViews, RvoCommand_MeshFromMaps},
     "Distance Tolerance", length},
    {{RvoCommand_MergeWide}, "Upper Threshold", length},
    {{RvoCommand_SurfaceCurvature, RvoCommand_PolynomialFit}, "Positive area", percent},
    {{RvoCommand_SurfaceSegments, RvoCommand_GroupSegmentation}, "Minimum Area Size", area},
    {{RvoCommand_MeshVolume}, "End Position", length},
    {{planeLines}, "Smooth Width", length},
    {{RvoCommand_GroupSurfaceRoughness}, "Sq Background", micrometres},
    {{RvoCommand_GroupProfileRoughness}, "Rq Background", micrometres},
    {{}, "High Threshold", length},
};

// ---- size. Codes are types, and commands where these differ from their type.

constexpr Setting dimensionsX[] = {
    {{RvoCommand_PlaneRoughness}, "Margin X", given, {}, "Width"},
    {{RvoCommand_CylinderManual, RvoCommand_CylinderNominal, RvoCommand_CylinderCircumscribed,
     RvoCommand_CylinderInscribed}, "Diameter", given, {}, "diameter"},
    {{wholeSurfaces}, "X Resolution", given, {}, "Width"},
    {{gears}, "Diameter (Top)", given, {}, "diameter2"},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Rectangle, RvoItemType_Plane}, "%s Width", given, {},
     "Width"},
    {{RvoItemType_Circle, RvoItemType_StickMarker}, "%s Radius", given, {}, "Radius"},
    {{RvoItemType_Ellipse, RvoItemType_Cone}, "%s Max Radius", given, {}, "RadiusMax"},
    {{RvoItemType_Sphere, RvoItemType_Cylinder}, "%s Diameter", given, {}, "diameter"},
    {{RvoItemType_Pyramid}, "%s Bottom Width", given, {}, "BottomWidth"},
    {{}, "Width", given, {}, "Width"},
};

// Round types keep a coverage here, which is in percent whatever unit the caller passes. Surfaces
// and groups have neither label nor name, and the setting has no word to fall back on, so both
// texts stay untouched, but given still makes showLabelled set the value. Command rows stand above
// the type rows because they are the exceptions to them.
constexpr Setting dimensionsY[] = {
    {{RvoCommand_PlaneRoughness}, "Margin Y", given, {}, "Length"},
    {{wholeSurfaces}, "Y Resolution", given, {}, "Length"},
    {{gears}, "Diameter (Bottom)", given, {}, "diameter"},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Rectangle, RvoItemType_Plane}, "%s Length", given, {},
     "Length"},
    {{RvoItemType_Circle, RvoItemType_Sphere, RvoItemType_Cylinder, RvoItemType_StickMarker}, "Coverage",
     percent, {}, "Coverage"},
    {{RvoItemType_Ellipse, RvoItemType_Cone}, "%s Min Radius", given, {}, "RadiusMin"},
    {{RvoItemType_Surface, RvoItemType_Group}, nullptr, given},
    {{RvoItemType_Pyramid}, "%s Top Width", given, {}, "TopWidth"},
    {{}, "Length", given, {}, "Length"},
};

// No row has a name, unlike in the tables for X and Y, so the word "Height" from settings ends the
// name for every item, even where the label reads "Z Resolution".
constexpr Setting dimensionsZ[] = {
    {{RvoCommand_CylinderManual, RvoCommand_CylinderNominal, RvoCommand_CylinderCircumscribed,
     RvoCommand_CylinderInscribed}, "Height", given},
    {{wholeSurfaces}, "Z Resolution", given},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Plane, RvoItemType_Cylinder, RvoItemType_Cone,
     RvoItemType_Pyramid}, "%s Height", given},
    {{}, "Height", given},
};

// A row with a unit of its own overrides the caller's: the unit passed to
// RvoElemDefine_SetDeviation counts for the closing row alone.
constexpr Setting deviations[] = {
    {{regions}, "%s Weight Ratio", 0},
    {{RvoCommand_RegionSegmented}, "TBD", 1},
    {{}, "Deviation", given},
};

// ---- position

constexpr std::initializer_list<CodeRange> offsetCommands = {RvoCommand_SurfaceTransform,
    RvoCommand_MeshProjection, RvoCommand_ImportTransform, RvoCommand_AlignWide, RvoCommand_MergeWide,
    RvoCommand_MeshStitching, sidePyramidAligns, assemblyAligns, axesAligns, RvoCommand_CylinderUnwrap,
    range(RvoCommand_RigidAlign, RvoCommand_FreeFormAssembly), fiveAxesAligns, RvoCommand_GluePath,
    RvoCommand_ProfilesToCloud, range(RvoCommand_PyramidGridAlign, RvoCommand_PolygonProjection)};
// Shared by the three position tables so that X, Y and Z of one item change from "Origin" to
// "Center" together.
constexpr std::initializer_list<CodeRange> centreCommands = {RvoCommand_SphereManual,
    RvoCommand_CylinderManual, RvoCommand_CylinderNominal, RvoCommand_CylinderCircumscribed,
    RvoCommand_CylinderInscribed};

// The rows change the label but not the name, which ends in "CenterX" even when the label reads "X
// Offset". For gears the three coordinates aren't a point: X and Z hold the radial offsets of top
// and bottom, and Y a centre.
constexpr Setting positionsX[] = {
    {offsetCommands, "X Offset", given},
    {{gears}, "Radial Offset (Top)", given},
    {centreCommands, "Center X", given},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Sampling Area Center X", given},
    {{}, "Origin X", given},
};

// The sampling area of the roughness commands has a centre in X and Y. They have no such row in
// positionsZ, where they aren't named.
constexpr Setting positionsY[] = {
    {offsetCommands, "Y Offset", given},
    {{gears}, "Center Y", given},
    {centreCommands, "Center Y", given},
    {{RvoCommand_ContourRoughness, RvoCommand_PlaneRoughness}, "Sampling Area Center Y", given},
    {{}, "Origin Y", given},
};

// RvoCommand_MeshSimulator has a row of its own for Z and none in the tables for X and Y.
constexpr Setting positionsZ[] = {
    {offsetCommands, "Z Offset", given},
    {{RvoCommand_MeshSimulator}, "Z Offset", given},
    {{gears}, "Radial Offset (Bottom)", given},
    {centreCommands, "Center Z", given},
    {{}, "Origin Z", given},
};

// ---- direction. Commands without a row go by the mode of the item's coordinate.

constexpr std::initializer_list<CodeRange> tiltCommands = {regions, RvoCommand_AlignWide,
    RvoCommand_MergeWide, RvoCommand_MeshStitching, sidePyramidAligns, assemblyAligns, axesAligns,
    RvoCommand_CylinderUnwrap, RvoCommand_MeshSimulator, RvoCommand_MeshVolume,
    range(RvoCommand_RigidAlign, RvoCommand_FreeFormAssembly), fiveAxesAligns, RvoCommand_GluePath,
    RvoCommand_ProfilesToCloud, range(RvoCommand_PyramidGridAlign, RvoCommand_PolygonProjection)};
// Differs from tiltCommands on purpose of the third angle: regions and RvoCommand_MeshVolume
// aren't named, and the last range ends at RvoCommand_MeshFromMaps. A command that is in
// tiltCommands alone has fixed labels for two angles and takes the third from its coordinate mode.
constexpr std::initializer_list<CodeRange> rotationCommands = {RvoCommand_AlignWide, RvoCommand_MergeWide,
    RvoCommand_MeshStitching, sidePyramidAligns, assemblyAligns, axesAligns, RvoCommand_CylinderUnwrap,
    RvoCommand_MeshSimulator, range(RvoCommand_RigidAlign, RvoCommand_FreeFormAssembly), fiveAxesAligns,
    RvoCommand_GluePath, RvoCommand_ProfilesToCloud,
    range(RvoCommand_PyramidGridAlign, RvoCommand_MeshFromMaps)};

// There is no closing row for other commands here or in the next two tables. One would give every
// command a label, and showLabelled would then no longer reach the mode tables.
constexpr Setting anglesA[] = {
    {{RvoCommand_RegionSegmented}, "Circular Amplitude", given},
    {{RvoCommand_SurfaceTransform, RvoCommand_MeshProjection, RvoCommand_ImportTransform}, "X Angle", given},
    {tiltCommands, "Tilt Angle", given},
};
// For RvoCommand_RegionSegmented the first two angle slots hold an amplitude and a gradient. It
// has no row in anglesC, and both values still take the unit that the caller passes for an angle.
constexpr Setting anglesB[] = {
    {{RvoCommand_RegionSegmented}, "Radial Gradient", given},
    {{RvoCommand_SurfaceTransform, RvoCommand_MeshProjection, RvoCommand_ImportTransform}, "Y Angle", given},
    {tiltCommands, "Direction Angle", given},
};
// Gears are named in this table alone, so their start angle has a fixed label while the other two
// angles aren't listed for them.
constexpr Setting anglesC[] = {
    {{RvoCommand_SurfaceTransform, RvoCommand_MeshProjection, RvoCommand_ImportTransform}, "Z Angle", given},
    {{gears}, "Start Angle", given},
    {rotationCommands, "Rotation Angle", given},
};

// Codes are an RvoCoordinateMode.
constexpr Setting modesA[] = {
    {{0, 9, 10}, "Tilt Angle", given},
    {{1, 5, 8}, "Pitch", given},
    {{}, "X Angle", given},
};
// The three mode tables must list the same codes, or one item would mix two ways of describing a
// direction. Mode 5 gives "Pitch", "Roll" and "Yaw", mode 9 gives tilt, direction and rotation,
// and a mode that isn't listed, such as 2, gives the X, Y and Z angles.
constexpr Setting modesB[] = {
    {{0, 9, 10}, "Direction Angle", given},
    {{1, 5, 8}, "Roll", given},
    {{}, "Y Angle", given},
};
constexpr Setting modesC[] = {
    {{0, 9, 10}, "Rotation Angle", given},
    {{1, 5, 8}, "Yaw", given},
    {{}, "Z Angle", given},
};

// ---- reference and nominal values

constexpr Setting referencesX[] = {{{}, "Ref Center X", given}};
// One row for all commands looks needless, but showItemSetting skips label, value and unit
// altogether when a setting has no labels.
constexpr Setting referencesY[] = {{{}, "Ref Center Y", given}};
constexpr Setting referencesZ[] = {{{}, "Ref Center Z", given}};
constexpr Setting referencesA[] = {{{}, "Ref Angle A", given}};
constexpr Setting referencesB[] = {{{}, "Ref Angle B", given}};
constexpr Setting referencesC[] = {{{}, "Ref Angle C", given}};
constexpr Setting referenceWidths[] = {{{}, "Ref Width", given}};
constexpr Setting referenceLengths[] = {{{}, "Ref Length", given}};
// Plane lines use this slot for the gap on the long side. The gap on the short side is in
// startAngles, so the two differ in how they get their unit: here from the caller, there from the
// job's units array.
constexpr Setting referenceHeights[] = {
    {{planeLines}, "Long Side Gap Width", given},
    {{}, "Ref Height", given},
};
constexpr Setting referenceDeviations[] = {
    {{planeLines}, "Glass Thick", given},
    {{}, "Ref Deviation", given},
};

// For these commands the nominal coordinates are positions of machine axes. The list serves the
// tables for Y, Z and the three angles, which keeps the six labels of one item consistent.
constexpr std::initializer_list<CodeRange> axisCommands = {sensorProfiles, wholeSurfaces,
    RvoCommand_SystemSensorPose};
// Needs no list of commands, since X has the axis label for all of them.
constexpr Setting nominalsX[] = {{{}, "X Axis Position", given}};
constexpr Setting nominalsY[] = {
    {axisCommands, "Y Axis Position", given},
    {{RvoCommand_SingleView}, "Y Axis Position", given},
    {{}, "Nominal Center Y", given},
};
// RvoCommand_SingleView has rows for Y and Z but none in the angle tables, where it isn't part of
// the list by name, so it stays out of axisCommands itself.
constexpr Setting nominalsZ[] = {
    {axisCommands, "Z Axis Position", given},
    {{RvoCommand_SingleView}, "Z Axis Position", given},
    {{}, "Nominal Center Z", given},
};
constexpr Setting nominalsA[] = {
    {axisCommands, "RX Axis Position", given},
    {{}, "Nominal Angle A", given},
};
constexpr Setting nominalsB[] = {
    {axisCommands, "RY Axis Position", given},
    {{}, "Nominal Angle B", given},
};
constexpr Setting nominalsC[] = {
    {axisCommands, "RZ Axis Position", given},
    {{}, "Nominal Angle C", given},
};
// Plane lines use the three nominal sizes for the linear lengths of the short and long side and
// for the sampling interval of the gaps.
constexpr Setting nominalWidths[] = {
    {{planeLines}, "Short Side Linear Length", given},
    {{}, "Nominal Width", given},
};
// For gears the label is the same as in dimensionsY. The names tell the two settings apart: one
// ends in "diameter", this one in "NominalDimY".
constexpr Setting nominalLengths[] = {
    {{planeLines}, "Long Side Linear Length", given},
    {{gears}, "Diameter (Bottom)", given},
    {{}, "Nominal Length", given},
};
constexpr Setting nominalHeights[] = {
    {{planeLines}, "Gaps Sampling Intervals", given},
    {{}, "Nominal Height", given},
};
// Cylinder unwrapping keeps its outlier share here, because its low threshold already holds the
// minimum defect width. The percent unit overrides the one the caller passes.
constexpr Setting verifyIndicators[] = {
    {{RvoCommand_CylinderUnwrap}, "Outlier Elimination", percent},
    {{}, "Verify Indicator", given},
};
// clang-format on

// Several balls or cylinders that were found together have a radius each.
zResult numberRadius(RvoElemDefine* definition, RvoElementItem* item) {
    // Called as the last step of the low threshold, when the table's label is already in place. It
    // changes the label and leaves name, value and unit alone.
    const RvoElementItemParams& settings = item->block;
    const bool hasRadius = ballSearches.has(settings.Command) || cylinderSearches.has(settings.Command);
    // A single find, or another command, keeps the label from lowThresholds, and that counts as
    // success.
    if (settings.SiblingCount <= 1 || !hasRadius) return 1;
    zText64& label = definition->block.Label;
    // The index counts from 0 and the label from 1, so the first of three siblings reads "Nominal
    // Radius 1" and the last "Nominal Radius 3".
    return zStrPrintf(label, sizeof label, "Nominal Radius %d", settings.SiblingIndex + 1);
}

// Without a unit slot, showItemSetting insists on a units array. The six settings of this kind are
// the six that IN_UNITS builds, and a new one has to be built that way too.
constexpr SettingKind number = {RvoDefineType_Float};
// Naming a slot lifts the demand for a units array. The rows of these settings mostly say given,
// so the unit comes from the caller's single argument.
constexpr SettingKind ofLength = {RvoDefineType_Float, RvoUnitSlot_Length};
constexpr SettingKind ofAngle = {RvoDefineType_Float, RvoUnitSlot_Angle};

// The angles are filed under editSlotCoordinateA, B and C, but the POSE builders look for
// editSlotCoordinateX + 3, + 4 and + 5, so these slots must stay consecutive. The nullptr in those
// three rows fills the place of the last step, which puts the mode table in the field after it.
// Dimensions X and Y have no word because their rows bring names.
constexpr ItemSetting settings[] = {
    {editSlotStartAngle, number, "StartAngle", startAngles, BOTH(StartAngle)},
    {editSlotAngleMin, number, "MinAngle", minAngles, BOTH(AngleMin)},
    {editSlotAngleMax, number, "MaxAngle", maxAngles, BOTH(AngleMax)},
    {editSlotLowThreshold, number, "LowThreshold", lowThresholds, BOTH(LowThreshold), numberRadius},
    {editSlotHighThreshold, number, "HighThreshold", highThresholds, BOTH(HighThreshold)},
    {editSlotFilterWidth, number, "FilterWidth", filterWidths, BOTH(FilterWidth)},
    {editSlotDimensionX, ofLength, nullptr, dimensionsX, BOTH(DimensionX)},
    {editSlotDimensionX + 1, ofLength, nullptr, dimensionsY, BOTH(DimensionY)},
    {editSlotDimensionX + 2, ofLength, "Height", dimensionsZ, BOTH(DimensionZ)},
    {editSlotCoordinateX, ofLength, "CenterX", positionsX, BOTH(CoordinateX)},
    {editSlotCoordinateX + 1, ofLength, "CenterY", positionsY, BOTH(CoordinateY)},
    {editSlotCoordinateX + 2, ofLength, "CenterZ", positionsZ, BOTH(CoordinateZ)},
    {editSlotCoordinateA, ofAngle, "TiledAngle", anglesA, BOTH(CoordinateA), nullptr, modesA},
    {editSlotCoordinateB, ofAngle, "DirectionAngle", anglesB, BOTH(CoordinateB), nullptr, modesB},
    {editSlotCoordinateC, ofAngle, "RotationAngle", anglesC, BOTH(CoordinateC), nullptr, modesC},
    {editSlotDeviation, ofLength, "Deviation", deviations, BOTH(Deviation)},
    {editSlotReferenceDimX, ofLength, "RefDimX", referenceWidths, BOTH(ReferenceDimX)},
    {editSlotReferenceDimX + 1, ofLength, "RefDimY", referenceLengths, BOTH(ReferenceDimY)},
    {editSlotReferenceDimX + 2, ofLength, "RefDimZ", referenceHeights, BOTH(ReferenceDimZ)},
    {editSlotReferenceCoordX, ofLength, "RefCenterX", referencesX, BOTH(ReferenceCoordX)},
    {editSlotReferenceCoordX + 1, ofLength, "RefCenterY", referencesY, BOTH(ReferenceCoordY)},
    {editSlotReferenceCoordX + 2, ofLength, "RefCenterZ", referencesZ, BOTH(ReferenceCoordZ)},
    {editSlotReferenceCoordX + 3, ofAngle, "RefAngleA", referencesA, BOTH(ReferenceCoordA)},
    {editSlotReferenceCoordX + 4, ofAngle, "RefAngleB", referencesB, BOTH(ReferenceCoordB)},
    {editSlotReferenceCoordX + 5, ofAngle, "RefAngleC", referencesC, BOTH(ReferenceCoordC)},
    {editSlotRefDev, ofLength, "RefDev", referenceDeviations, BOTH(RefDev)},
    {editSlotNominalDimX, ofLength, "NominalDimX", nominalWidths, BOTH(NominalDimX)},
    {editSlotNominalDimX + 1, ofLength, "NominalDimY", nominalLengths, BOTH(NominalDimY)},
    {editSlotNominalDimX + 2, ofLength, "NominalDimZ", nominalHeights, BOTH(NominalDimZ)},
    {editSlotNominalCoordX, ofLength, "NominalCenterX", nominalsX, BOTH(NominalCoordX)},
    {editSlotNominalCoordX + 1, ofLength, "NominalCenterY", nominalsY, BOTH(NominalCoordY)},
    {editSlotNominalCoordX + 2, ofLength, "NominalCenterZ", nominalsZ, BOTH(NominalCoordZ)},
    {editSlotNominalCoordX + 3, ofAngle, "NominalAngleA", nominalsA, BOTH(NominalCoordA)},
    {editSlotNominalCoordX + 4, ofAngle, "NominalAngleB", nominalsB, BOTH(NominalCoordB)},
    {editSlotNominalCoordX + 5, ofAngle, "NominalAngleC", nominalsC, BOTH(NominalCoordC)},
    {editSlotVerifyIndicator, ofLength, "VerifyIndicator", verifyIndicators, BOTH(VerifyIndicator)},
};

}

// The array is private to this source, and this span is how findItemSetting gets at it. A
// constexpr object is local to its source unless it was declared extern before, so the header with
// the declaration has to be included above.
constexpr std::span<const ItemSetting> itemNumbers = settings;

// ---- extra values: slot 70 + n is the value n

z64f* extraValue(const RvoElemDefine& definition, const RvoElementItem& item) {
    // Showing and updating both go through this function, so they agree on which slots count as
    // extra values. It returns a pointer into the item's own data, through which the update
    // writes.
    const z32s command = item.block.Command;
    if (command != RvoCommand_VolumeBowl && command != RvoCommand_ContourBand) return nullptr;
    // Checked before the data is viewed as an array of points, since another type would be read
    // with the wrong layout.
    if (item.block.ExtraType != RvoItemDataType_zPoint64f) return nullptr;
    const auto values = itemsOf<zPoint64f>(item.ExtraParams.get());
    // The cast comes before the subtraction so that a slot below the extra ones gives a negative
    // index instead of wrapping round. Slot 72 gives 2, and slot 69 gives -1, which is refused
    // below.
    const z64s index = z64s(definition.block.Ident) - editSlotCount;
    // One value takes up a whole point, of which x alone is used. An index equal to the count is
    // already outside.
    return index >= 0 && index < values.count ? &values[index].x : nullptr;
}

zResult RvoElemDefine_SetExtraItemValue(RvoElemDefine* definition, RvoElementItem* item, const z32s* units) {
    CHECK(definition, item);
    if (!units) return zFailure_BadArgument;
    const z64f* value = extraValue(*definition, *item);
    // A slot that isn't an extra value is no error: the definition stays as it is and the caller
    // sees success.
    if (!value) return 1;
    const bool isVolume = item->block.Command == RvoCommand_VolumeBowl;
    // Can't be negative or too large here, as extraValue has already checked the same difference.
    const z32s index = definition->block.Ident - editSlotCount;
    RvoElemDefineParams& block = definition->block;
    // Name and label count from 0, unlike the radius numbers. Slot 73 gives "Additional3" and
    // "Sliced Volume 3" for a bowl, and "Cos3" and "Cos 3" for a contour band.
    TRY(zStrPrintf(block.Name, sizeof block.Name, "%s%d", isVolume ? "Additional" : "Cos", index));
    TRY(zStrPrintf(block.Label, sizeof block.Label, "%s %d", isVolume ? "Sliced Volume" : "Cos", index));
    // A volume is shown in the job's unit, while a cosine has none.
    setNumber(*definition, *value, isVolume ? units[RvoUnitSlot_Volume] : none);
    return 1;
}

// The way back from RvoElemDefine_SetExtraItemValue. It converts from the unit stored in the
// definition, so that unit must still be the one in which FloatValue is expressed.
zResult RvoElemDefine_UpdateExtraItemValue(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition, item);
    const RvoElemDefineParams& block = definition->block;
    if (z64f* value = extraValue(*definition, *item))
        *value = RvoGeomCommon_FeatureUnitBackConversion(block.FloatValue, z32u(block.Unit));
    // Also reached when the slot holds no extra value, in which case the item is unchanged.
    return 1;
}
