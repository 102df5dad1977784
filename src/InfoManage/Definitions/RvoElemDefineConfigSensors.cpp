// Settings of the sensors, the motion axes, the frames and the cameras. There are several of each: the ident
// is 100 times the index of the sensor, axis, frame or camera, plus the number of the setting.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "Platform/Class.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <algorithm>

namespace {

// clang-format off

// Axes whose switch is named otherwise.
constexpr Setting axesWithoutWord[] = {{{9}, "Sensor Axis"}, {{10}, "Robot Used"}};
constexpr Setting systemNumbers[] = {{{46}, "Output resolution"}}; // not in the list

constexpr SettingOptions axes = {
    {{"Axis X", 0}, {"Axis Y", 1}, {"Axis Z", 2}, {"Axis R", 3}, {"Axis Rx", 4}, {"Axis Ry", 5},
     {"Axis X1", 6}, {"Axis X2", 7}, {"Axis YY", 8}, {"Sensor Y Axis", 9}, {"Robot", 10}}};

// Models by number, which isn't the order of their codes.
constexpr struct { z32s bit, first, last; } modelSeries[] = {
    {1, 2701, 2736},
    {2, 3701, 3704},
    {4, 5701, 5703},
    {8, 1, 1}, // external
};

// ---- of each frame

// One for each of 16 sensors, numbered by the setting.
constexpr z32s firstOfSensors = 16;
constexpr Setting frameSensorChoices[] = {
    {{range(16, 31)}, "Point Offset of Sensor"},
    {{range(32, 47)}, "Point Count of Sensor"},
};

// clang-format on

constexpr SettingGroup sensorGroup = {RvoSettingGroup_Sensors, systemNumbers, "SensorConfig"};
constexpr SettingGroup frameGroup = {RvoSettingGroup_Frames, {}, "SensorFrameConfig"};
constexpr SettingGroup cameraGroup = {RvoSettingGroup_Cameras, {}, "CameraConfig"};

SettingIdent identOf(z32s index, z32s setting, z32s count) {
    return {z64s(index) * 100 + setting, setting, index, count};
}

// "Sensor Selection", "Main", "Buddy 0", "Buddy 1", "Show All Sensors"
zResult addShownOptions(RvoElemDefine& definition, const char* word, z32s count) {
    TRY(addFormatted(definition, "%s Selection", word));
    TRY(addOption(definition, "Main"));
    if (count < 2) return 1;
    TRY(addNumbered(definition, "Buddy", 0, count - 1));
    return addFormatted(definition, "Show All %ss", word);
}

zResult addModels(RvoElemDefine& definition, z32s seriesBits) {
    for (const auto& series : modelSeries) {
        if (!(seriesBits & series.bit)) continue;
        for (z32s number = series.first; number <= series.last; ++number) {
            const z32s code = RvoGeomCommon_SensorMode(number);
            TRY(addSensorModel(definition, number));
            TRY(zArrayList_Add(definition.OptionsNumber, &code));
        }
    }
    return 1;
}

zResult addSensorAxes(RvoElemDefine& definition, z32s count) {
    constexpr z32s mostSensors = 16;
    for (z32s code = 1; code <= std::min(count, mostSensors); ++code) {
        TRY(addFormatted(definition, "Sensor Axis %d", code));
        TRY(zArrayList_Add(definition.OptionsNumber, &code));
    }
    return 1;
}

}

// ---- sensors and axes

zResult RvoElemDefine_SetSensorConfigFloat(RvoElemDefine* definition, z64f value, z32s index, z32s count,
                                           z32s setting, z32s unit, z32s visible) {
    return showConverted(definition, sensorGroup, identOf(index, setting, count), value, unit, visible);
}

zResult RvoElemDefine_SetSensorConfigBool(RvoElemDefine* definition, z32s value, z32s index, z32s count,
                                          z32s setting, z32s visible) {
    TRY(showSwitch(definition, sensorGroup, identOf(index, setting, count), value, visible));
    return setting == SystemSetting_AxisUsed
               ? setTexts(*definition, nullptr, settingFor(axesWithoutWord, index).label)
               : 1;
}

zResult RvoElemDefine_SetSensorConfigInt(RvoElemDefine* definition, z32s value, z32s index, z32s count,
                                         z32s setting, z32s visible) {
    TRY(showChoice(definition, sensorGroup, identOf(index, setting, count), value, visible));
    switch (setting) {
    case SystemSetting_ShownSensor:
        return addShownOptions(*definition, "Sensor", count);
    case SystemSetting_ShownAxis:
        return addOffered(*definition, axes, count, 0);
    case SystemSetting_ShownFrame:
        return RvoElemDefine_AddSelectionOptions(definition, "Frame", count);
    case SystemSetting_StreamOffset:
        return RvoElemDefine_AddNumberOptions(definition, count);
    case SystemSetting_SensorModel:
        return addModels(*definition, count);
    case SystemSetting_SensorAxis:
        return addSensorAxes(*definition, count);
    default:
        return 1;
    }
}

// ---- frames

zResult RvoElemDefine_SetSensorFrameConfigFloat(RvoElemDefine* definition, z64f value, z32s frame, z32s count,
                                                z32s setting, z32s unit, z32s visible) {
    return showConverted(definition, frameGroup, identOf(frame, setting, count), value, unit, visible);
}

zResult RvoElemDefine_SetSensorFrameConfigBool(RvoElemDefine* definition, z32s value, z32s frame, z32s count,
                                               z32s setting, z32s visible) {
    return showSwitch(definition, frameGroup, identOf(frame, setting, count), value, visible);
}

zResult RvoElemDefine_SetSensorFrameConfigInt(RvoElemDefine* definition, z32s value, z32s frame, z32s count,
                                              z32s setting, z32s visible) {
    TRY(showChoice(definition, frameGroup, identOf(frame, setting, count), value, visible));
    const char* label = settingFor(frameSensorChoices, setting).label;
    if (!label) return 1;
    zText64& text = definition->block.Label;
    return zStrPrintf(text, sizeof text, "%s %d", label, (setting - firstOfSensors) % 16 + 1);
}

// ---- cameras

zResult RvoElemDefine_SetCameraConfigString(RvoElemDefine* definition, const char* text, z32s camera,
                                            z32s setting, z32s visible) {
    return showText(definition, cameraGroup, identOf(camera, setting, 0), text, visible);
}

zResult RvoElemDefine_SetCameraConfigBool(RvoElemDefine* definition, z32s value, z32s camera, z32s count,
                                          z32s setting, z32s visible) {
    return showSwitch(definition, cameraGroup, identOf(camera, setting, count), value, visible);
}

zResult RvoElemDefine_SetCameraConfigInt(RvoElemDefine* definition, z32s value, z32s camera, z32s count,
                                         z32s setting, z32s visible) {
    TRY(showChoice(definition, cameraGroup, identOf(camera, setting, count), value, visible));
    if (setting == CameraSetting_ShownCamera) return addShownOptions(*definition, "Camera", count);
    if (setting == CameraSetting_Calibrated)
        definition->block.IntValue = value; // -1 for none, not its position
    return 1;
}

// The resolutions come in millimetres and are shown in micrometres.
zResult RvoElemDefine_SetCameraConfigFloat(RvoElemDefine* definition, z64f value, z32s camera, z32s count,
                                           z32s setting, z32s unit, z32s visible) {
    TRY(showConverted(definition, cameraGroup, identOf(camera, setting, count), value, unit, visible));
    if (setting == 7 || setting == 8) setNumber(*definition, value, micrometres);
    return 1;
}
