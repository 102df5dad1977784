// Settings of the calibration bodies, and of the stage with the axes X1, X2 and Y. Each body has a key.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

namespace {

constexpr z32s pyramidCount = 26;

// Each body lists some of these settings. A host may ask for any of them with any key.
constexpr z32s bodies[] = {RvoSettingGroup_ConvexCone};
constexpr z32s plates[] = {RvoSettingGroup_SidePyramid, RvoSettingGroup_InclinedPyramid};
constexpr SettingGroup bodyGroup(z32s key) { return {key, {}, "CalibrationBodyConfig", true, bodies}; }
constexpr SettingGroup plateGroup(z32s key) { return {key, {}, "PyramidConfig", true, plates}; }

constexpr SettingGroup wedgeGroup = {RvoSettingGroup_WedgePyramid, {}, "PyramidConfig", true};
constexpr SettingGroup cuboidGroup = {RvoSettingGroup_CuboidGauge, {}, "CalibrationBodyConfig", true};
constexpr SettingGroup stageGroup = {RvoSettingGroup_Stage, {}, "AXES_X1X2YConfig"};

// Plates whose switch is a "Calibration Target" in their own group.
constexpr Setting plateSwitches[] = {{{RvoSettingGroup_PyramidGrid}, "Configure Pyramid Array Plate"},
                                     {{RvoSettingGroup_WedgePyramid}, "Configure Wedge Pyramid Plate"}};

}

// ---- simple bodies

zResult RvoElemDefine_SetCalibBodyConfigBool(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                             z32s visible) {
    TRY(showSwitch(definition, bodyGroup(key), ident, value, visible));
    return ident == 0 ? setTexts(*definition, nullptr, settingFor(plateSwitches, key).label) : 1;
}

// These have an offset although their value is the count itself.
zResult RvoElemDefine_SetCalibBodyConfigInt(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                            z32s visible) {
    TRY(showChoice(definition, bodyGroup(key), ident, value, visible));
    definition->block.OptionOffset = 4;
    return 1;
}

zResult RvoElemDefine_SetCalibBodyConfigFloat(RvoElemDefine* definition, z64f value, z32s key, z32s ident,
                                              z32s unit, z32s visible) {
    TRY(showConverted(definition, bodyGroup(key), ident, value, unit, visible));
    if (ident != pyramidCount) return 1;
    TRY(setTexts(*definition, nullptr, findSetting(RvoSettingGroup_PyramidAroundCylinder, ident)->label));
    return setChoice(*definition, roundInt32(value));
}

// ---- plates

zResult RvoElemDefine_SetPyramidConfigBool(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                           z32s visible) {
    return showSwitch(definition, plateGroup(key), ident, value, visible);
}

zResult RvoElemDefine_SetPyramidConfigInt(RvoElemDefine* definition, z32s value, z32s key, z32s ident,
                                          z32s visible) {
    return showChoice(definition, plateGroup(key), ident, value, visible);
}

zResult RvoElemDefine_SetPyramidConfigFloat(RvoElemDefine* definition, z64f value, z32s key, z32s ident,
                                            z32s unit, z32s visible) {
    return showConverted(definition, plateGroup(key), ident, value, unit, visible);
}

zResult RvoElemDefine_SetWedgePyramidConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                                z32s visible) {
    return showSwitch(definition, wedgeGroup, ident, value, visible);
}

zResult RvoElemDefine_SetWedgePyramidConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                                 z32s visible) {
    return showConverted(definition, wedgeGroup, ident, value, unit, visible);
}

zResult RvoElemDefine_SetCuboidGaugeConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                               z32s visible) {
    return showSwitch(definition, cuboidGroup, ident, value, visible);
}

zResult RvoElemDefine_SetCuboidGaugeConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                                z32s visible) {
    return showConverted(definition, cuboidGroup, ident, value, unit, visible);
}

// ---- stage

zResult RvoElemDefine_SetAxesX1X2YConfigBool(RvoElemDefine* definition, z32s value, z32s ident,
                                             z32s visible) {
    return showSwitch(definition, stageGroup, ident, value, visible);
}

zResult RvoElemDefine_SetAxesX1X2YConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                              z32s visible) {
    return showConverted(definition, stageGroup, ident, value, unit, visible);
}
