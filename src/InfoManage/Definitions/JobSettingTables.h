// What the tables of settings are written with.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Definitions/JobSettings.h"
#include "InfoManage/Job/RvoGlobalParams.h"

// Settings that stand together in the host's list.
struct SettingTable {
    z32s key;
    std::span<const JobSetting> rows;
    JobSetting::Show show;
    JobSetting::Ask shown = nullptr; // null: always
    JobSetting::Ask count = nullptr; // null: 0
    JobSetting::See seen = nullptr;  // the rows have a say only where this is `shown`, or null
};

extern const SettingTable unitSettings, filterSettings, simulatorSettings;
extern const SettingTable polynomialSettings, coefficientSettings;
extern const SettingTable processingSettings, ownMeshSetting, jobSettings, robotSettings;
extern const SettingTable bodyChoice, templateName, outputFileName, viewSettings;
extern const SettingTable sensorChoice, sensorSettings, axisChoice, axisSettings, frameChoice, systemSettings;
extern const SettingTable frameSettings, lineCount, cameraChoice, cameraSettings, stageSettings;

// The settings of each calibration body, by its RvoCalibrationBodyType; the pyramid grid, which has none, is
// 0.
std::span<const SettingTable> bodySettings();

// ---- kinds

inline constexpr SettingKind toggle = {RvoDefineType_Bool};
inline constexpr SettingKind choice = {RvoDefineType_Int}; // also plain whole numbers
inline constexpr SettingKind storedPlain = {RvoDefineType_Int, -1, 2, true};
inline constexpr SettingKind text = {RvoDefineType_Text};
inline constexpr SettingKind number = {RvoDefineType_Float, RvoUnitSlot_None};
inline constexpr SettingKind length = {RvoDefineType_Float, RvoUnitSlot_Length};
inline constexpr SettingKind angle = {RvoDefineType_Float, RvoUnitSlot_Angle};
inline constexpr z32s slotOfAxis = -2; // an angle for the rotary axes, else a length
inline constexpr SettingKind position = {RvoDefineType_Float, slotOfAxis};
inline constexpr SettingKind milliseconds = {RvoDefineType_Float, -1, 50};
inline constexpr SettingKind unitless = {RvoDefineType_Float};

constexpr SettingKind named(SettingKind kind, const char* name) {
    kind.name = name;
    return kind;
}
// A choice with its options. These must stand here or in a constant, never in a function's argument.
#define OFFERS(...)                                                                                          \
    { .type = RvoDefineType_Int, .options = __VA_ARGS__ }
#define OFFERS_PLAIN(...)                                                                                    \
    { .type = RvoDefineType_Int, .isStoredPlain = true, .options = __VA_ARGS__ }

// ---- columns

#define READ(...) [](const SettingPlace& at) -> SettingValue { return (void)at, __VA_ARGS__; }
#define WRITE(...) [](const SettingPlace& at, SettingValue value) -> zResult { return __VA_ARGS__; }
#define WRITE_FIELD(field) WRITE(field = value, 1)
#define ASK(...) [](const SettingPlace& at) -> z32s { return (void)at, __VA_ARGS__; }
#define ALWAYS ASK(1)
#define NEVER ASK(0)
#define SEEN(...) [](const SettingPlace& at) -> Sight { return (void)at, sight(__VA_ARGS__); }
#define AS_BUILT SEEN(Sight::asBuilt)
#define PARAM(Name) RvoGlobalParams_##Name(at.params)
#define CONFIG_VALUE(Name) RvoSensorConfig_##Name(at.config)

// A getter and a setter of the job's settings; with a flag, the setter takes it too, and it offers the
// setting.
#define VALUE(Name)                                                                                          \
    READ(RvoGlobalParams_##Name(at.params)), WRITE(RvoGlobalParams_Set##Name(at.params, value))
#define IF(Flag) ASK(RvoGlobalParams_##Flag(at.params))
#define EDIT(Name, Flag)                                                                                     \
    READ(RvoGlobalParams_##Name(at.params)),                                                                 \
        WRITE(RvoGlobalParams_Set##Name(at.params, value, RvoGlobalParams_##Flag(at.params))), IF(Flag)

// The same for the measuring system, and for its sensors, axes, frames or cameras: AT has the index in front
// of the value, OF behind it.
#define CONFIG(Name)                                                                                         \
    READ(RvoSensorConfig_##Name(at.config)), WRITE(RvoSensorConfig_Set##Name(at.config, value))
#define CONFIG_IF(Flag) ASK(RvoSensorConfig_##Flag(at.config))
#define CONFIG_EDIT(Name, Flag)                                                                              \
    READ(RvoSensorConfig_##Name(at.config)),                                                                 \
        WRITE(RvoSensorConfig_Set##Name(at.config, value, RvoSensorConfig_##Flag(at.config))),               \
        CONFIG_IF(Flag)
#define AT(Name)                                                                                             \
    READ(RvoSensorConfig_##Name(at.config, at.index)),                                                       \
        WRITE(RvoSensorConfig_Set##Name(at.config, at.index, value))
#define OF(Name)                                                                                             \
    READ(RvoSensorConfig_##Name(at.config, at.index)),                                                       \
        WRITE(RvoSensorConfig_Set##Name(at.config, value, at.index))

// ---- builders: those of a group for switches, whole numbers and numbers in a unit

template <auto showSwitch, auto showWhole, auto showNumber> zResult showOfEach(const NewDefinition& made) {
    const z32s index = made.place.index, setting = made.number;
    switch (made.type) {
    case RvoDefineType_Bool:
        return showSwitch(made.definition, made.value, index, made.count, setting, made.visible);
    case RvoDefineType_Int:
        return showWhole(made.definition, made.value, index, made.count, setting, made.visible);
    default:
        return showNumber(made.definition, made.converted, index, made.count, setting, made.unit,
                          made.visible);
    }
}

template <auto showSwitch, auto showWhole, auto showNumber> zResult showOfKey(const NewDefinition& made) {
    const z32s key = made.place.key, setting = made.number;
    switch (made.type) {
    case RvoDefineType_Bool:
        return showSwitch(made.definition, made.value, key, setting, made.visible);
    case RvoDefineType_Int:
        return showWhole(made.definition, made.value, key, setting, made.visible);
    default:
        return showNumber(made.definition, made.converted, key, setting, made.unit, made.visible);
    }
}

template <auto showSwitch, auto showNumber> zResult showPlain(const NewDefinition& made) {
    if (made.type == RvoDefineType_Bool)
        return showSwitch(made.definition, made.value, made.number, made.visible);
    return showNumber(made.definition, made.converted, made.number, made.unit, made.visible);
}
