// Settings of the sensors, the motion axes, the frames and the cameras. There are several of each: the ident
// is 100 times the index of the sensor, axis, frame or camera, plus the number of the setting.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "Platform/Class.h"
#include "Utilities/RvoSensorModel.h"

#include <algorithm>

namespace {

// Settings whose options are made for the job.
enum SensorChoice : z32s {
    shownSensor = 1,
    shownAxis = 30,
    shownFrame = 40,
    streamOffset = 58,
    sensorModel = 62,
    sensorAxis = 68
};
enum CameraChoice : z32s { shownCamera = 0, calibratedCamera = 3 };

// clang-format off

// ---- of each sensor

constexpr Setting sensorNumbers[] = {
    {{2}, "X Offset"}, {{3}, "Y Offset"}, {{61}, "Z Offset"},
    {{5}, "Origin X"}, {{6}, "Origin Y"}, {{7}, "Origin Z"},
    {{8}, "Rotation X"}, {{9}, "Rotation Y"}, {{10}, "Rotation Z"},
    {{12}, "Rigid Origin X"}, {{13}, "Rigid Origin Y"}, {{14}, "Rigid Origin Z"},
    {{15}, "Rigid Rotation X"}, {{16}, "Rigid Rotation Y"}, {{17}, "Rigid Rotation Z"},
    {{19}, "Pose Origin X"}, {{20}, "Pose Origin Y"}, {{21}, "Pose Origin Z"},
    {{22}, "Pose Tilt Angle"}, {{23}, "Pose Direction Angle"}, {{24}, "Pose Rotation Angle"},
    {{25}, "X Field of View"}, {{26}, "X Start"},
    {{27}, "Y Field of View"}, {{28}, "Y Start"},
    {{69}, "Start Value"}, {{70}, "End Value"}, {{71}, "Step Width"}, // of its own axis
};

constexpr Setting sensorSwitches[] = {
    {{38}, "Y Axis Correction"},
    {{47}, "Stitch at Scanning"},
    {{53}, "Y Reversed"},
    {{54}, "Load Alignment File"},
    {{55}, "Save Alignment File"},
    {{59}, "X Reversed"},
    {{60}, "Z Reversed"},
};

// ---- of each axis. The word of the axis comes first: "Rx Start Value".

constexpr Setting axisNumbers[] = {
    {{32}, "Start Value"}, {{33}, "End Value"}, {{34}, "Zero Position"},
    {{36}, "Tilt Angle"}, {{37}, "Direction Angle"},
    {{65}, "Location X"}, {{66}, "Location Y"}, {{67}, "Location Z"},
    {{64}, "Scaling"},
};
constexpr Setting axisMoves[] = {{{35}, "Step Width"}, {{63}, "Position"}}; // with "RX" and "RY"
constexpr const char* axisWords[] = {"X", "Y", "Z", "R", "Rx", "Ry", "X1", "X2", "YY", "SY", "Robot"};
constexpr const char* moveWords[] = {"X", "Y", "Z", "R", "RX", "RY", "X1", "X2", "YY", "SY", "Robot"};

constexpr Setting axisSwitches[] = {{{31}, "Axis Used"}};
constexpr Setting axesWithoutWord[] = {{{9}, "Sensor Axis"}, {{10}, "Robot Used"}};

// ---- of all together

constexpr Setting systemNumbers[] = {
    {{42}, "Output Image Size X"}, {{43}, "Output Image Size Y"},
    {{44}, "Output Pixel Pitch X"}, {{45}, "Output Pixel Pitch Y"}, {{46}, "Output resolution"},
    {{51}, "Tolerance"},
    {{73}, "Coefficient[0]"}, {{74}, "Coefficient[1]"}, {{75}, "Coefficient[2]"}, {{76}, "Coefficient[3]"},
    {{77}, "Coefficient[4]"},
};

constexpr Setting sensorChoices[] = {
    {{0}, "Arrangement", none,
     {{"Top View  (1)", "Oblique View  (2)", "Top Bottom    (2)", "Triangle View (3)", "Ring 120 Deg (3)",
       "Square View  (4)", "Ring 90 Deg  (4)", "Pyramid View (4)", "Ring 60 Deg  (6)", "Cube Corner   (8)",
       "Multiple Scan (1)", "Multiple Sensors (?)"}}},
    {{shownSensor}, "Sensor Parameters", none, {{}, -1}},
    {{29}, "Camera ID"},
    {{shownAxis}, "Axis Parameters", none, {{{"Axis Selection", -1}}}},
    {{39}, "Axis Order"},
    {{shownFrame}, "Frame Parameters", none, {{}, -1}},
    {{41}, "Total Line Count"},
    {{48}, "Scanning Mode", none, scanDirections},
    {{49}, "Output Mode", none, {{"BCD File", "STL File"}}},
    {{50}, "Merge Mode", none, {{"Mean Contour", "Maximum Contour", "Minimum Contour", "Re-Matching"}}},
    {{52}, "Optimize Network", none, networkOptimizations},
    {{56}, "Tramsform Mode", none, transformModes},
    {{57}, "Source Stream Type", none, streamSources},
    {{streamOffset}, "Source Stream Offset"},
    {{sensorModel}, "Sensor Model", none, {{{"Not Used", 0}}}},
    {{sensorAxis}, "Sensor Axis", none, {{{"Not Used", 0}}}},
    {{72}, "Axis Linearity", none, {{{"Not Used", 0}, {"Z Correction", 4}}}},
};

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

constexpr Setting frameNumbers[] = {
    {{0}, "Local X"}, {{1}, "Local Y"}, {{2}, "Local Z"},
    {{3}, "Local A"}, {{4}, "Local B"}, {{5}, "Local C"},
    {{6}, "X Offset"}, {{7}, "Y Offset"}, {{8}, "Z Offset"},
    {{9}, "X Angle"}, {{10}, "Y Angle"}, {{11}, "Z Angle"},
    {{49}, "Axis X Start"}, {{50}, "Axis X End"},
    {{51}, "Axis Y Start"}, {{52}, "Axis Y End"},
    {{53}, "Axis Z Start"}, {{54}, "Axis Z End"},
    {{55}, "Axis R Start"}, {{56}, "Axis R End"},
    {{57}, "Axis Rx Start"}, {{58}, "Axis Rx End"},
    {{59}, "Axis Ry Start"}, {{60}, "Axis Ry End"},
    {{61}, "Axis X1 Start"}, {{62}, "Axis X1 End"},
    {{63}, "Axis X2 Start"}, {{64}, "Axis X2 End"},
    {{65}, "Axis YY Start"}, {{66}, "Axis YY End"},
};
constexpr Setting frameSwitches[] = {{{14}, "Invert Y Direction"}};
constexpr Setting frameChoices[] = {
    {{12}, "Profile Offset"},
    {{13}, "Profile Count"},
    {{15}, "Scan Mode", none,
     {{"Linear Y Axis", "Linear Interpolation", "Circle Interpolation", "Curve Interpolation"}}},
    {{67}, "Sensor Group (in Bit)"},
};
// One for each of 16 sensors, numbered by the setting.
constexpr z32s firstOfSensors = 16;
constexpr Setting frameSensorChoices[] = {
    {{range(16, 31)}, "Point Offset of Sensor"},
    {{range(32, 47)}, "Point Count of Sensor"},
};

// ---- of each camera

constexpr Setting cameraNumbers[] = {
    {{7}, "X Resolution"}, {{8}, "Y Resolution"},
    {{9}, "Camera Constant"}, {{10}, "Focal Length"},
    {{14}, "Origin X"}, {{15}, "Origin Y"}, {{16}, "Origin Z"},
    {{17}, "Rotation X"}, {{18}, "Rotation Y"}, {{19}, "Rotation Z"},
    {{20}, "Rigid Origin X"}, {{21}, "Rigid Origin Y"}, {{22}, "Rigid Origin Z"},
    {{23}, "Rigid Rotation X"}, {{24}, "Rigid Rotation Y"}, {{25}, "Rigid Rotation Z"},
    {{26}, "Pose Origin X"}, {{27}, "Pose Origin Y"}, {{28}, "Pose Origin Z"},
    {{29}, "Pose Tilt Angle"}, {{30}, "Pose Direction Angle"}, {{31}, "Pose Rotation Angle"},
    {{32}, "Distortion Xo"}, {{33}, "Distortion Yo"},
    {{34}, "Distortion A1"}, {{35}, "Distortion A2"}, {{36}, "Distortion A3"},
    {{37}, "Distortion B1"}, {{38}, "Distortion B2"},
    {{39}, "Distortion C1"}, {{40}, "Distortion C2"},
};
constexpr Setting cameraSwitches[] = {{{11}, "X Reversed"}, {{12}, "Y Reversed"}, {{13}, "Z Reversed"}};
constexpr Setting cameraChoices[] = {
    {{shownCamera}, "Camera Parameters", none, {{}, -1}},
    {{1}, "Camera Model", none, {{{"Customized", 0}}}},
    {{calibratedCamera}, "Camera ID", none, {{"Selection"}, -1}},
    {{5}, "X Pixel Count"},
    {{6}, "Y Pixel Count"},
};
// clang-format on

constexpr SettingGroup sensorGroup(std::span<const Setting> settings) {
    return {-6, settings, "SensorConfig"};
}
constexpr SettingGroup frameGroup(std::span<const Setting> settings) {
    return {-14, settings, "SensorFrameConfig"};
}
constexpr SettingGroup cameraGroup(std::span<const Setting> settings) {
    return {-34, settings, "CameraConfig"};
}

SettingIdent identOf(z32s index, z32s setting) { return {z64s(index) * 100 + setting, setting}; }

zResult numberLabel(RvoElemDefine& definition, const char* label, z32s number) {
    zText64& text = definition.block.Label;
    return zStrPrintf(text, sizeof text, "%s %d", label, number);
}

// Settings of the table are numbered when there are several of each.
zResult labelEach(RvoElemDefine& definition, std::span<const Setting> settings, z32s setting, z32s index,
                  z32s count) {
    const char* label = settingFor(settings, setting).label;
    if (!label) return 1;
    return count > 1 ? numberLabel(definition, label, index + 1) : RvoElemDefine_SetLabel(&definition, label);
}

zResult labelAxis(RvoElemDefine& definition, std::span<const Setting> settings, z32s setting, z32s axis,
                  std::span<const char* const> words) {
    const char* label = settingFor(settings, setting).label;
    if (!label) return 1;
    if (axis < 0 || axis >= z32s(words.size())) return RvoElemDefine_SetLabel(&definition, label);
    zText64& text = definition.block.Label;
    return zStrPrintf(text, sizeof text, "%s %s", words[size_t(axis)], label);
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
    TRY(showConverted(definition, sensorGroup(systemNumbers), identOf(index, setting), value, unit, visible));
    TRY(labelEach(*definition, sensorNumbers, setting, index, count));
    TRY(labelAxis(*definition, axisNumbers, setting, index, axisWords));
    return labelAxis(*definition, axisMoves, setting, index, moveWords);
}

zResult RvoElemDefine_SetSensorConfigBool(RvoElemDefine* definition, z32s value, z32s index, z32s count,
                                          z32s setting, z32s visible) {
    TRY(showSwitch(definition, sensorGroup(axisSwitches), identOf(index, setting), value, visible));
    TRY(labelEach(*definition, sensorSwitches, setting, index, count));
    if (!settingFor(axisSwitches, setting).label) return 1;
    const char* label = settingFor(axesWithoutWord, index).label;
    return label ? RvoElemDefine_SetLabel(definition, label)
                 : labelAxis(*definition, axisSwitches, setting, index, axisWords);
}

zResult RvoElemDefine_SetSensorConfigInt(RvoElemDefine* definition, z32s value, z32s index, z32s count,
                                         z32s setting, z32s visible) {
    TRY(showChoice(definition, sensorGroup(sensorChoices), identOf(index, setting), value, visible));
    switch (setting) {
    case shownSensor:
        return addShownOptions(*definition, "Sensor", count);
    case shownAxis:
        return addOffered(*definition, axes, count, 0);
    case shownFrame:
        return RvoElemDefine_AddSelectionOptions(definition, "Frame", count);
    case streamOffset:
        return RvoElemDefine_AddNumberOptions(definition, count);
    case sensorModel:
        return addModels(*definition, count);
    case sensorAxis:
        TRY(labelEach(*definition, sensorChoices, setting, index, count));
        return addSensorAxes(*definition, count);
    default:
        return 1;
    }
}

// ---- frames

zResult RvoElemDefine_SetSensorFrameConfigFloat(RvoElemDefine* definition, z64f value, z32s frame, z32s count,
                                                z32s setting, z32s unit, z32s visible) {
    TRY(showConverted(definition, frameGroup({}), identOf(frame, setting), value, unit, visible));
    return labelEach(*definition, frameNumbers, setting, frame, count);
}

zResult RvoElemDefine_SetSensorFrameConfigBool(RvoElemDefine* definition, z32s value, z32s frame, z32s count,
                                               z32s setting, z32s visible) {
    TRY(showSwitch(definition, frameGroup({}), identOf(frame, setting), value, visible));
    return labelEach(*definition, frameSwitches, setting, frame, count);
}

zResult RvoElemDefine_SetSensorFrameConfigInt(RvoElemDefine* definition, z32s value, z32s frame, z32s count,
                                              z32s setting, z32s visible) {
    TRY(showChoice(definition, frameGroup(frameChoices), identOf(frame, setting), value, visible));
    if (const char* label = settingFor(frameSensorChoices, setting).label)
        return numberLabel(*definition, label, (setting - firstOfSensors) % 16 + 1);
    return labelEach(*definition, frameChoices, setting, frame, count);
}

// ---- cameras

zResult RvoElemDefine_SetCameraConfigString(RvoElemDefine* definition, const char* text, z32s camera,
                                            z32s setting, z32s visible) {
    return showText(definition, cameraGroup({}), identOf(camera, setting), text, visible);
}

zResult RvoElemDefine_SetCameraConfigBool(RvoElemDefine* definition, z32s value, z32s camera, z32s count,
                                          z32s setting, z32s visible) {
    TRY(showSwitch(definition, cameraGroup({}), identOf(camera, setting), value, visible));
    return labelEach(*definition, cameraSwitches, setting, camera, count);
}

zResult RvoElemDefine_SetCameraConfigInt(RvoElemDefine* definition, z32s value, z32s camera, z32s count,
                                         z32s setting, z32s visible) {
    TRY(showChoice(definition, cameraGroup(cameraChoices), identOf(camera, setting), value, visible));
    if (setting == shownCamera) return addShownOptions(*definition, "Camera", count);
    if (setting == calibratedCamera) definition->block.IntValue = value; // -1 for none, not its position
    return 1;
}

// The resolutions come in millimetres and are shown in micrometres.
zResult RvoElemDefine_SetCameraConfigFloat(RvoElemDefine* definition, z64f value, z32s camera, z32s count,
                                           z32s setting, z32s unit, z32s visible) {
    TRY(showConverted(definition, cameraGroup({}), identOf(camera, setting), value, unit, visible));
    if (setting == 7 || setting == 8) setNumber(*definition, value, micrometres);
    return labelEach(*definition, cameraNumbers, setting, camera, count);
}
