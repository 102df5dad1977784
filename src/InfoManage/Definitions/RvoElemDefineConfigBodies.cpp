// Settings of the calibration bodies, and of the stage with the axes X1, X2 and Y. Each body has a key.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

namespace {

// clang-format off

// ---- simple bodies

// Those that open the settings of a body, by its key.
constexpr Setting bodies[] = {
    {{RvoSettingGroup_PyramidGrid}, "Configure Pyramid Array Plate"},
    {{RvoSettingGroup_CuboidGauge}, "Configure Double-Sided Pyramid"},
    {{RvoSettingGroup_WedgePyramid}, "Configure Wedge Pyramid Plate"},
    {{RvoSettingGroup_SquareBar}, "Configure Square Bar"},
    {{RvoSettingGroup_Cylinder}, "Configure Cylinder"},
    {{RvoSettingGroup_Sphere}, "Configure Sphere"},
    {{RvoSettingGroup_BallBar}, "Configure Ball Bar"},
    {{RvoSettingGroup_Cone}, "Configure Cone"},
    {{RvoSettingGroup_Pyramid}, "Configure Pyramid"},
    {{RvoSettingGroup_Checkerboard}, "Configure Checkerboard"},
    {{RvoSettingGroup_SixSidedPyramid}, "Configure Six Sided Pyramid"},
    {{RvoSettingGroup_PyramidAroundCylinder}, "Configure Pyramid Around Cylinder"},
    {{RvoSettingGroup_RoughnessStandard}, "Configure Roughness Standard"},
    {{RvoSettingGroup_BallGrid}, "Configure Ball Grid Plate"},
    {{RvoSettingGroup_FoldingCheckerboard}, "Configure Folding Checkerboard"},
    {{RvoSettingGroup_SquareBarBalls}, "Configure Square Bar + Balls"},
    {{}, "Calibration Target"},
};
constexpr Setting bodySwitches[] = {{{10}, "Use Plane"}};

constexpr z32s pyramidCount = 26;
constexpr Setting bodyNumbers[] = {
    // square bar
    {{1}, "Width"}, {{2}, "Length"}, {{3}, "Height"},
    // cylinder, sphere
    {{4}, "Radius"}, {{5}, "Height"},
    {{6}, "Radius"},
    // ball bar
    {{7}, "Ball Radius"}, {{8}, "Bar Radius"}, {{9}, "Balls Distance"},
    {{11}, "Plane Distance"}, {{12}, "Plane Thick"},
    // cone
    {{13}, "Bottom Radius"}, {{14}, "Top Radius"}, {{15}, "Height"},
    // pyramid, six-sided pyramid, pyramid around a cylinder
    {{16}, "Bottom Width"}, {{17}, "Top Width"}, {{18}, "Height"},
    {{19}, "Bottom Width"}, {{20}, "Top Width"}, {{21}, "Height"},
    {{22}, "Bottom Width"}, {{23}, "Top Width"}, {{24}, "Height"},
    {{25}, "Cylinder Radius"}, {{pyramidCount}, "Pyramid Count"}, {{27}, "Cylinder Height"},
    // checkerboard, folding checkerboard
    {{28}, "Width"}, {{29}, "Length"}, {{30}, "Spacing"},
    {{31}, "Width"}, {{32}, "Length"}, {{33}, "Spacing"},
    {{34}, "Maximum Opening Angle"}, {{35}, "Thick"}, {{37}, "Ball Radius"},
    // convex and concave cone body
    {{38}, "Cone Radius 1"}, {{39}, "Cone Radius 2"}, {{40}, "Body Radius"},
    {{41}, "Cone Height"}, {{42}, "Body Height"},
    // roughness standard
    {{43}, "Width"}, {{44}, "Length"}, {{45}, "Height"},
    {{46}, "Lateral Radius"}, {{47}, "XZ Radius"}, {{48}, "YZ Radius"},
    {{49}, "Wavelength"}, {{50}, "Direction"}, {{51}, "Amplitude"},
    // ball grid plate
    {{52}, "Width"}, {{53}, "Length"}, {{54}, "Height"}, {{55}, "Radius"},
    // polygon bar with a ball
    {{57}, "Ball Radius"}, {{58}, "Circumcircle Radius"}, {{59}, "Polygon Height"},
    {{60}, "Ball Center X"}, {{61}, "Ball Center Y"}, {{62}, "Ball Center Z"},
    // square bar with balls
    {{63}, "Width"}, {{64}, "Balls Distance"}, {{65}, "Ball Radius"},
};

constexpr Setting bodyChoices[] = {
    {{36}, "Plane Count", none, {{{"1", 1}, {"2", 2}, {"3", 3}, {"4", 4}, {"5", 5}, {"6", 6}}}},
    {{56}, "Polygon Side Count", none, {{{"4", 4}, {"5", 5}, {"6", 6}}}},
};

// ---- plates with pyramids or spheres

constexpr Setting plateSwitches[] = {
    {{0}, "Calibration Target"},
    {{19}, "Load Configuration File"},
    {{20}, "Store Configuration File"},
};

constexpr SettingOptions layouts = {{"Not Used", "Grid", "Rectangle", "Ellipse"}};
constexpr Setting plateChoices[] = {
    {{1}, "X Count"}, {{2}, "Y Count"}, {{3}, "Z Count"},
    {{21}, "Positive X Direction", none, layouts}, {{22}, "Negative X Direction", none, layouts},
    {{23}, "Positive Y Direction", none, layouts}, {{24}, "Negative Y Direction", none, layouts},
    {{25}, "Positive Z Direction", none, layouts}, {{26}, "Negative Z Direction", none, layouts},
};

constexpr Setting plateNumbers[] = {
    {{4}, "Plate Width "}, {{5}, "Plate Length "}, {{6}, "Plate Height "},
    {{7}, "Top Width "}, {{8}, "Bottom Width "}, {{9}, "Pyramid Height "},
    {{10}, "X Distance"}, {{11}, "Y Distance"}, {{12}, "Z Distance"},
    {{13}, "CMM Coordinate X"}, {{14}, "CMM Coordinate Y"}, {{15}, "CMM Coordinate Z"},
    {{16}, "CMM Coordinate A"}, {{17}, "CMM Coordinate B"}, {{18}, "CMM Coordinate C"},
    {{33}, "Base Pyramid Width "}, {{34}, "Base Pyramid Length "}, {{35}, "Base Pyramid Height "},
};
constexpr Setting sphereNumbers[] = {{{7}, "Sphere Radius "}, {{9}, "Sphere Center Height"}};

constexpr Setting wedgeNumbers[] = {
    {{4}, "Plate Width "}, {{5}, "Plate Length "}, {{6}, "Plate Height "},
    {{7}, "Top Width "}, {{8}, "Bottom Width "}, {{9}, "Pyramid Height "},
    {{27}, "Wedge Angle "},
    {{28}, "Pyramid Center X "}, {{29}, "Pyramid Center Y "},
    {{30}, "Sphere Center X "}, {{31}, "Sphere Center Y "}, {{32}, "Sphere Radius "},
};

constexpr Setting gaugeSwitches[] = {
    {{0}, "Configure Double-Sided Pyramid"},
    {{15}, "Load Configuration File"},
    {{16}, "Store Configuration File"},
};
constexpr Setting gaugeNumbers[] = {
    {{1}, "Plate Width "}, {{2}, "Plate Length "}, {{3}, "Plate Height "},
    {{4}, "Top Width "}, {{5}, "Bottom Width "}, {{6}, "Top Length "}, {{7}, "Bottom Length "},
    {{8}, "Height "},
    {{9}, "CMM Coordinate X"}, {{10}, "CMM Coordinate Y"}, {{11}, "CMM Coordinate Z"},
    {{12}, "CMM Coordinate A"}, {{13}, "CMM Coordinate B"}, {{14}, "CMM Coordinate C"},
};

// ---- stage

constexpr Setting stageSwitches[] = {{{0}, "Configure X1X2Y Axes"}};
constexpr Setting stageNumbers[] = {
    {{1}, "Virtual Radius"}, {{2}, "X1 Angle"}, {{3}, "X2 Angle"}, {{4}, "Y Angle"}, {{5}, "Offset Z"},
};
// clang-format on

constexpr SettingGroup bodyGroup(z32s key, std::span<const Setting> settings) {
    return {key, settings, "CalibrationBodyConfig", true};
}
constexpr SettingGroup plateGroup(z32s key, std::span<const Setting> settings) {
    return {key, settings, "PyramidConfig", true};
}
constexpr SettingGroup stageGroup(std::span<const Setting> settings) {
    return {RvoSettingGroup_Stage, settings, "AXES_X1X2YConfig"};
}

}

// ---- simple bodies

zResult RvoElemDefine_SetCalibBodyConfigBool(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                             z32s visible) {
    TRY(showSwitch(definition, bodyGroup(key, bodySwitches), ident, value, visible));
    return ident == 0 ? RvoElemDefine_SetLabel(definition, settingFor(bodies, key).label) : 1;
}

// These have an offset although their value is the count itself.
zResult RvoElemDefine_SetCalibBodyConfigInt(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                            z32s visible) {
    TRY(showChoice(definition, bodyGroup(key, bodyChoices), ident, value, visible));
    definition->block.OptionOffset = 4;
    return 1;
}

zResult RvoElemDefine_SetCalibBodyConfigFloat(RvoElemDefine* definition, z64f value, z32s key, z32s ident,
                                              z32s unit, z32s visible) {
    TRY(showConverted(definition, bodyGroup(key, bodyNumbers), ident, value, unit, visible));
    return ident == pyramidCount ? setChoice(*definition, roundInt32(value)) : 1;
}

// ---- plates

zResult RvoElemDefine_SetPyramidConfigBool(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                           z32s visible) {
    return showSwitch(definition, plateGroup(key, plateSwitches), ident, value, visible);
}

zResult RvoElemDefine_SetPyramidConfigInt(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                          z32s visible) {
    return showChoice(definition, plateGroup(key, plateChoices), ident, value, visible);
}

zResult RvoElemDefine_SetPyramidConfigFloat(RvoElemDefine* definition, z64f value, z32s key, z32s ident,
                                            z32s unit, z32s visible) {
    TRY(showConverted(definition, plateGroup(key, plateNumbers), ident, value, unit, visible));
    return key == RvoSettingGroup_SphereArrayPlate
               ? setTexts(*definition, nullptr, settingFor(sphereNumbers, ident).label)
               : 1;
}

zResult RvoElemDefine_SetWedgePyramidConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                                z32s visible) {
    return showSwitch(definition, plateGroup(RvoSettingGroup_WedgePyramid, plateSwitches), ident, value,
                      visible);
}

zResult RvoElemDefine_SetWedgePyramidConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                                 z32s visible) {
    return showConverted(definition, plateGroup(RvoSettingGroup_WedgePyramid, wedgeNumbers), ident, value,
                         unit, visible);
}

zResult RvoElemDefine_SetCuboidGaugeConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                               z32s visible) {
    return showSwitch(definition, bodyGroup(RvoSettingGroup_CuboidGauge, gaugeSwitches), ident, value,
                      visible);
}

zResult RvoElemDefine_SetCuboidGaugeConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                                z32s visible) {
    return showConverted(definition, bodyGroup(RvoSettingGroup_CuboidGauge, gaugeNumbers), ident, value, unit,
                         visible);
}

// ---- stage

zResult RvoElemDefine_SetAxesX1X2YConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                             z32s visible) {
    return showSwitch(definition, stageGroup(stageSwitches), ident, value, visible);
}

zResult RvoElemDefine_SetAxesX1X2YConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                              z32s visible) {
    return showConverted(definition, stageGroup(stageNumbers), ident, value, unit, visible);
}
