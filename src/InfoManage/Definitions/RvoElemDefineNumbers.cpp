// Settings of items that are numbers with a unit. What they mean depends on the item's command or type.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Utilities/RvoGeomUnits.h"

#include <algorithm>

namespace {

// Units that the job gives for its RvoUnitSlots.
constexpr z32s jobUnits = 1000;
enum JobUnit : z32s {
    dimensionless = jobUnits + RvoUnitSlot_None,
    length = jobUnits + RvoUnitSlot_Length,
    area = jobUnits + RvoUnitSlot_Area,
    angle = jobUnits + RvoUnitSlot_Angle
};
z32s unitOf(z32s unit, const z32s* units) { return unit >= jobUnits ? units[unit - jobUnits] : unit; }

// clang-format off
constexpr Setting startAngles[] = {
    {{range(4502, 4505), range(4507, 4510), 8513, 8514}, "Plane Tolerance", length},
    {{4519}, "Offset", length},
    {{5002, 5003, 8518, 8519}, "Minimum Coverage Rate", percent},
    {{7048}, "Minimum Defect Height", length},
    {{7063, 7064}, "Short Side Gap Width", length},
    {{7072, 7073}, "Start Offset", length},
    {{7096}, "Lateral Resolution", length},
    {{}, "Start Angle", angle},
};

constexpr Setting maxAngles[] = {
    {{501, 502, 503}, "Step", length},
    {{3508, 3509, 3510}, "Maximum Wavelength", length},
    {{3513, 4521}, "Cut-Off (Nesting Index)", micrometres},
    {{4500, range(4502, 4505), 4507, 8514}, "Maximum Height", length},
    {{4508, 4509, 4510, 4519}, "Tilt Angle", angle},
    {{7048}, "Nominal Radius", length},
    {{7063, 7064}, "Support Plane Depth", length},
    {{7069, 7070, 7071}, "Z Max:", length},
    {{7072, 7073}, "Averaging Width", length},
    {{8538}, "Nominal Sq", micrometres},
    {{8540}, "Nominal Rq", micrometres},
    {{}, "Max Angle", angle},
};

constexpr Setting minAngles[] = {
    {{501, 502, 503}, "Step", angle},
    {{3508, 3509, 3510}, "Minimum Wavelength", length},
    {{3513, 4521}, "S-Filter Cut-Off", micrometres},
    {{4500, range(4502, 4505), 8514}, nullptr}, // isn't used
    {{4507}, "%s Width", length},
    {{4508, 4509, 4510, 4519}, "Direction Angle", angle},
    {{6509}, "Tilt Angle", angle},
    {{7048}, "Reference Height", length},
    {{7063, 7064}, "Top Plane Width", length},
    {{7069, 7070, 7071}, "Z Min:", length},
    {{7072, 7073}, "Increment", length},
    {{8538}, "Nominal Sa", micrometres},
    {{8540}, "Nominal Ra", micrometres},
    {{}, "Min Angle", angle},
};

constexpr Setting filterWidths[] = {
    {{501, 502, 503}, "Radius", length},
    {{1014, 1015}, "%s Radius", length},
    {{2004, 2005, 2006}, "Nominal Radius", length},
    {{3504}, "Search Width   ", length},
    {{3508, 3509, 3510}, "Band Width", length},
    {{3513, 4521}, "Threshold (ISO = 0.2)"},
    {{4500, range(4502, 4505), 4507, 4509, 4510, 7005, 7007, 7047, 8514}, "Minimum Area", area},
    {{4508, 4519, 7026, 7027, 7030, 7031, 7034, 7035, 7068}, "Offset", length},
    {{7037, 7081, 8530}, "Contour Smooth", length},
    {{7048, 7073}, "Angle Resolution", degrees},
    {{7063, 7064}, "Cutoff Depth", length},
    {{7069, 7070, 7071}, "Effective Depth", length},
    {{8538, 8540}, "Scaling"},
    {{}, "Filter Width", length},
};

constexpr Setting lowThresholds[] = {
    {{501, 502, 503}, "Step X", length},
    {{2004, 2006}, "Tolerance", length},
    {{3508, 3509, 3510}, "Band Height", length},
    {{3513, 4521}, "Low Threshold", percent},
    {{4500, range(4502, 4505), range(4507, 4510)}, "%s Outlier Elimination", percent},
    {{5002, 5003, 5502, 5503, 5504}, "Nominal Radius", length},
    {{6503}, "Offset", length},
    {{6506, 6507, 6509}, "Move Step", length},
    {{7004}, "Correction Gain"},
    {{7006, 7007, 7047}, "Nominal Distance", length},
    {{7020}, "Lower Threshold", length},
    {{7022, 7052, 7104, 7105, 7106}, "Maximum Mesh Tilt", angle},
    {{7036, 9002}, "Negative area", percent},
    {{7037, 8530}, "Offset Height", length},
    {{7041, 7042, 7043, 7049}, "Exclude Features", percent},
    {{7048}, "Minimum Defect Width", length},
    {{7054}, "Start Position", length},
    {{7063, 7064}, "Curved Surface Width", length},
    {{7069, 7070}, "Rod Height", length},
    {{7073}, "Origin offset", length},
    {{7076}, "Score Threshold", dimensionless},
    {{7078}, "Contrast Min (0 - 1)", dimensionless},
    {{7503}, "Angle Tol", degrees},
    {{8518, 8519, 8521, 8522}, "Nominal Radius", length},
    {{8538}, "Sa Background", micrometres},
    {{8540}, "Ra Background", micrometres},
    {{9532}, "Initial Angle", degrees},
    {{}, "Outlier Elimination", percent},
};

constexpr Setting highThresholds[] = {
    {{501, 502, 503}, "Step Y", length},
    {{3513, 4521}, "High Threshold", percent},
    {{4500, range(4502, 4505), 4508, 4509, 4510, 8514}, "Minimum Height", length},
    {{5002, 5003, 8518, 8519}, "Nominal Radius 2", length},
    {{7006, 7007, 7022, 7047, 7048, 7052, 7069, 7070, 7071, 7104, 7105, 7106}, "Distance Tolerance", length},
    {{7020}, "Upper Threshold", length},
    {{7036, 9002}, "Positive area", percent},
    {{7037, 8530}, "Minimum Area Size", area},
    {{7054}, "End Position", length},
    {{7063, 7064}, "Smooth Width", length},
    {{8538}, "Sq Background", micrometres},
    {{8540}, "Rq Background", micrometres},
    {{}, "High Threshold", length},
};

// ---- size. Codes are types, and commands where these differ from their type.

constexpr Setting dimensionsX[] = {
    {{4521}, "Margin X", given, {}, "Width"},
    {{5501, 5507, 5508, 5509}, "Diameter", given, {}, "diameter"},
    {{7525, 7526}, "X Resolution", given, {}, "Width"},
    {{8543, 8544}, "Diameter (Top)", given, {}, "diameter2"},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Rectangle, RvoItemType_Plane}, "%s Width", given, {},
     "Width"},
    {{RvoItemType_Circle, RvoItemType_StickMarker}, "%s Radius", given, {}, "Radius"},
    {{RvoItemType_Ellipse, RvoItemType_Cone}, "%s Max Radius", given, {}, "RadiusMax"},
    {{RvoItemType_Sphere, RvoItemType_Cylinder}, "%s Diameter", given, {}, "diameter"},
    {{RvoItemType_Pyramid}, "%s Bottom Width", given, {}, "BottomWidth"},
    {{}, "Width", given, {}, "Width"},
};

constexpr Setting dimensionsY[] = {
    {{4521}, "Margin Y", given, {}, "Length"},
    {{7525, 7526}, "Y Resolution", given, {}, "Length"},
    {{8543, 8544}, "Diameter (Bottom)", given, {}, "diameter"},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Rectangle, RvoItemType_Plane}, "%s Length", given, {},
     "Length"},
    {{RvoItemType_Circle, RvoItemType_Sphere, RvoItemType_Cylinder, RvoItemType_StickMarker}, "Coverage",
     percent, {}, "Coverage"},
    {{RvoItemType_Ellipse, RvoItemType_Cone}, "%s Min Radius", given, {}, "RadiusMin"},
    {{RvoItemType_Surface, RvoItemType_Group}, nullptr, given},
    {{RvoItemType_Pyramid}, "%s Top Width", given, {}, "TopWidth"},
    {{}, "Length", given, {}, "Length"},
};

constexpr Setting dimensionsZ[] = {
    {{5501, 5507, 5508, 5509}, "Height", given},
    {{7525, 7526}, "Z Resolution", given},
    {{RvoItemType_Region, RvoItemType_Line, RvoItemType_Plane, RvoItemType_Cylinder, RvoItemType_Cone,
     RvoItemType_Pyramid}, "%s Height", given},
    {{}, "Height", given},
};

constexpr Setting deviations[] = {
    {{501, 502, 503}, "%s Weight Ratio", 0},
    {{509}, "TBD", 1},
    {{}, "Deviation", given},
};

// ---- position

constexpr std::initializer_list<CodeRange> offsetCommands = {7013, 7014, 7015, 7019, 7020, 7022, 7024, 7025,
    7028, 7029, 7032, 7033, 7048, range(7068, 7071), 7079, 7080, 7081, 7098, range(7101, 7105)};
constexpr std::initializer_list<CodeRange> centreCommands = {5001, 5501, 5507, 5508, 5509};

constexpr Setting positionsX[] = {
    {offsetCommands, "X Offset", given},
    {{8543, 8544}, "Radial Offset (Top)", given},
    {centreCommands, "Center X", given},
    {{3513, 4521}, "Sampling Area Center X", given},
    {{}, "Origin X", given},
};

constexpr Setting positionsY[] = {
    {offsetCommands, "Y Offset", given},
    {{8543, 8544}, "Center Y", given},
    {centreCommands, "Center Y", given},
    {{3513, 4521}, "Sampling Area Center Y", given},
    {{}, "Origin Y", given},
};

constexpr Setting positionsZ[] = {
    {offsetCommands, "Z Offset", given},
    {{7052}, "Z Offset", given},
    {{8543, 8544}, "Radial Offset (Bottom)", given},
    {centreCommands, "Center Z", given},
    {{}, "Origin Z", given},
};

// ---- direction. Commands without a row go by the mode of the item's coordinate.

constexpr std::initializer_list<CodeRange> tiltCommands = {501, 502, 503, 7019, 7020, 7022, 7024, 7025, 7028,
    7029, 7032, 7033, 7048, 7052, 7054, range(7068, 7071), 7079, 7080, 7081, 7098, range(7101, 7105)};
constexpr std::initializer_list<CodeRange> rotationCommands = {7019, 7020, 7022, 7024, 7025, 7028, 7029, 7032,
    7033, 7048, 7052, range(7068, 7071), 7079, 7080, 7081, 7098, range(7101, 7106)};

constexpr Setting anglesA[] = {
    {{509}, "Circular Amplitude", given},
    {{7013, 7014, 7015}, "X Angle", given},
    {tiltCommands, "Tilt Angle", given},
};
constexpr Setting anglesB[] = {
    {{509}, "Radial Gradient", given},
    {{7013, 7014, 7015}, "Y Angle", given},
    {tiltCommands, "Direction Angle", given},
};
constexpr Setting anglesC[] = {
    {{7013, 7014, 7015}, "Z Angle", given},
    {{8543, 8544}, "Start Angle", given},
    {rotationCommands, "Rotation Angle", given},
};

// Codes are an RvoCoordinateMode.
constexpr Setting modesA[] = {
    {{0, 9, 10}, "Tilt Angle", given},
    {{1, 5, 8}, "Pitch", given},
    {{}, "X Angle", given},
};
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
constexpr Setting referencesY[] = {{{}, "Ref Center Y", given}};
constexpr Setting referencesZ[] = {{{}, "Ref Center Z", given}};
constexpr Setting referencesA[] = {{{}, "Ref Angle A", given}};
constexpr Setting referencesB[] = {{{}, "Ref Angle B", given}};
constexpr Setting referencesC[] = {{{}, "Ref Angle C", given}};
constexpr Setting referenceWidths[] = {{{}, "Ref Width", given}};
constexpr Setting referenceLengths[] = {{{}, "Ref Length", given}};
constexpr Setting referenceHeights[] = {
    {{7063, 7064}, "Long Side Gap Width", given},
    {{}, "Ref Height", given},
};
constexpr Setting referenceDeviations[] = {
    {{7063, 7064}, "Glass Thick", given},
    {{}, "Ref Deviation", given},
};

constexpr std::initializer_list<CodeRange> axisCommands = {3514, 3515, 3516, 7525, 7526, 9531};
constexpr Setting nominalsX[] = {{{}, "X Axis Position", given}};
constexpr Setting nominalsY[] = {
    {axisCommands, "Y Axis Position", given},
    {{7091}, "Y Axis Position", given},
    {{}, "Nominal Center Y", given},
};
constexpr Setting nominalsZ[] = {
    {axisCommands, "Z Axis Position", given},
    {{7091}, "Z Axis Position", given},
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
constexpr Setting nominalWidths[] = {
    {{7063, 7064}, "Short Side Linear Length", given},
    {{}, "Nominal Width", given},
};
constexpr Setting nominalLengths[] = {
    {{7063, 7064}, "Long Side Linear Length", given},
    {{8543, 8544}, "Diameter (Bottom)", given},
    {{}, "Nominal Length", given},
};
constexpr Setting nominalHeights[] = {
    {{7063, 7064}, "Gaps Sampling Intervals", given},
    {{}, "Nominal Height", given},
};
constexpr Setting verifyIndicators[] = {
    {{7048}, "Outlier Elimination", percent},
    {{}, "Verify Indicator", given},
};
// clang-format on

// These have a radius each when several were found together.
constexpr z32s radiusCommands[] = {5002, 5003, 5502, 5503, 5504};

zResult showInJobUnit(RvoElemDefine& definition, const RvoElementItem& item, const char* word, z64f value,
                      std::span<const Setting> table, const z32s* units) {
    if (!units) return zFailure_BadArgument;
    const Setting& row = settingFor(table, item);
    definition.block.Type = RvoDefineType_Float;
    TRY(setItemTexts(definition, item, word, row.label));
    if (row.label) setNumber(definition, value, unitOf(row.unit, units));
    return 1;
}

zResult showAngle(RvoElemDefine& definition, const RvoElementItem& item, const char* word, z64f value,
                  std::span<const Setting> table, std::span<const Setting> modes, z32s unit) {
    const Setting& row = settingFor(table, item);
    const Setting& shown = row.label ? row : settingFor(modes, item.block.Coordinate.Mode);
    return showItemNumber(definition, item, word, value, shown, unit);
}

}

z64f* extraValue(const RvoElemDefine& definition, const RvoElementItem& item) {
    const z32s command = item.block.Command;
    if (command != bowlVolume && command != positiveBand) return nullptr;
    if (item.block.ExtraType != RvoItemDataType_zPoint64f) return nullptr;
    const auto values = itemsOf<zPoint64f>(item.ExtraParams.get());
    const z64s index = z64s(definition.block.Ident) - editSlotCount;
    return index >= 0 && index < values.count ? &values[index].x : nullptr;
}

#define IN_JOB_UNIT(Builder, word, field, table)                                                             \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item, const z32s* units) { \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showInJobUnit(*definition, *item, word, item->block.field, table, units);                     \
    }
#define IN_UNIT(Builder, word, field, table)                                                                 \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item, z32s unit) {         \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showItemNumber(*definition, *item, word, item->block.field, settingFor(table, *item), unit);  \
    }
#define ANGLE_IN_UNIT(Builder, word, field, table, modes)                                                    \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item, z32s unit) {         \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showAngle(*definition, *item, word, item->block.field, table, modes, unit);                   \
    }

IN_JOB_UNIT(StartAngle, "StartAngle", StartAngle, startAngles)
IN_JOB_UNIT(AngleMax, "MaxAngle", AngleMax, maxAngles)
IN_JOB_UNIT(AngleMin, "MinAngle", AngleMin, minAngles)
IN_JOB_UNIT(FilterWidth, "FilterWidth", FilterWidth, filterWidths)
IN_JOB_UNIT(HighThreshold, "HighThreshold", HighThreshold, highThresholds)

IN_UNIT(DimensionX, nullptr, Dimension.x, dimensionsX)
IN_UNIT(DimensionY, nullptr, Dimension.y, dimensionsY)
IN_UNIT(DimensionZ, "Height", Dimension.z, dimensionsZ)
IN_UNIT(Deviation, "Deviation", Deviation, deviations)

IN_UNIT(CoordinateX, "CenterX", Coordinate.X, positionsX)
IN_UNIT(CoordinateY, "CenterY", Coordinate.Y, positionsY)
IN_UNIT(CoordinateZ, "CenterZ", Coordinate.Z, positionsZ)
ANGLE_IN_UNIT(CoordinateA, "TiledAngle", Coordinate.A, anglesA, modesA)
ANGLE_IN_UNIT(CoordinateB, "DirectionAngle", Coordinate.B, anglesB, modesB)
ANGLE_IN_UNIT(CoordinateC, "RotationAngle", Coordinate.C, anglesC, modesC)

IN_UNIT(ReferenceCoordX, "RefCenterX", ReferenceCoord.X, referencesX)
IN_UNIT(ReferenceCoordY, "RefCenterY", ReferenceCoord.Y, referencesY)
IN_UNIT(ReferenceCoordZ, "RefCenterZ", ReferenceCoord.Z, referencesZ)
IN_UNIT(ReferenceCoordA, "RefAngleA", ReferenceCoord.A, referencesA)
IN_UNIT(ReferenceCoordB, "RefAngleB", ReferenceCoord.B, referencesB)
IN_UNIT(ReferenceCoordC, "RefAngleC", ReferenceCoord.C, referencesC)
IN_UNIT(ReferenceDimX, "RefDimX", ReferenceDim.x, referenceWidths)
IN_UNIT(ReferenceDimY, "RefDimY", ReferenceDim.y, referenceLengths)
IN_UNIT(ReferenceDimZ, "RefDimZ", ReferenceDim.z, referenceHeights)
IN_UNIT(ReferenceDev, "RefDev", RefDev, referenceDeviations)

IN_UNIT(NominalCoordX, "NominalCenterX", NominalCoord.X, nominalsX)
IN_UNIT(NominalCoordY, "NominalCenterY", NominalCoord.Y, nominalsY)
IN_UNIT(NominalCoordZ, "NominalCenterZ", NominalCoord.Z, nominalsZ)
IN_UNIT(NominalCoordA, "NominalAngleA", NominalCoord.A, nominalsA)
IN_UNIT(NominalCoordB, "NominalAngleB", NominalCoord.B, nominalsB)
IN_UNIT(NominalCoordC, "NominalAngleC", NominalCoord.C, nominalsC)
IN_UNIT(NominalDimX, "NominalDimX", NominalDim.x, nominalWidths)
IN_UNIT(NominalDimY, "NominalDimY", NominalDim.y, nominalLengths)
IN_UNIT(NominalDimZ, "NominalDimZ", NominalDim.z, nominalHeights)
IN_UNIT(VerifyIndicator, "VerifyIndicator", VerifyIndicator, verifyIndicators)

zResult RvoElemDefine_SetLowThreshold(RvoElemDefine* definition, RvoElementItem* item, const z32s* units) {
    CHECK(definition);
    CHECK(item);
    const RvoElementItemParams& settings = item->block;
    TRY(showInJobUnit(*definition, *item, "LowThreshold", settings.LowThreshold, lowThresholds, units));
    if (settings.SiblingCount <= 1 || !std::ranges::count(radiusCommands, settings.Command)) return 1;
    zText64& label = definition->block.Label;
    return zStrPrintf(label, sizeof label, "Nominal Radius %d", settings.SiblingIndex + 1);
}

// ---- extra values: slot 70 + n is the value n

zResult RvoElemDefine_SetExtraItemValue(RvoElemDefine* definition, RvoElementItem* item, const z32s* units) {
    CHECK(definition);
    CHECK(item);
    if (!units) return zFailure_BadArgument;
    const z64f* value = extraValue(*definition, *item);
    if (!value) return 1;
    const bool isVolume = item->block.Command == bowlVolume;
    const z32s index = definition->block.Ident - editSlotCount;
    RvoElemDefineParams& block = definition->block;
    TRY(zStrPrintf(block.Name, sizeof block.Name, "%s%d", isVolume ? "Additional" : "Cos", index));
    TRY(zStrPrintf(block.Label, sizeof block.Label, "%s %d", isVolume ? "Sliced Volume" : "Cos", index));
    setNumber(*definition, *value, isVolume ? units[RvoUnitSlot_Volume] : none);
    return 1;
}

zResult RvoElemDefine_UpdateExtraItemValue(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    const RvoElemDefineParams& block = definition->block;
    if (z64f* value = extraValue(*definition, *item))
        *value = RvoGeomCommon_FeatureUnitBackConversion(block.FloatValue, z32u(block.Unit));
    return 1;
}
