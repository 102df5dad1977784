// The settings of the measuring system: its sensors, motion axes, frames and cameras, and the stage with the
// axes X1, X2 and Y.
#include "InfoManage/Definitions/JobSettingTables.h"

#include "Platform/Class.h"

namespace {

// ---- which ones the host sees

z32s isSensorShown(const SettingPlace& at) {
    return RvoSensorConfig_DisplaySensorIndexEditable(at.config) &&
           RvoSensorConfig_DisplaySensorIndex(at.config) == at.index;
}
z32s isOwnAxisShown(const SettingPlace& at) {
    return isSensorShown(at) && RvoSensorConfig_SensorAxisUsedEditable(at.config) &&
           RvoSensorConfig_SensorAxisUsed(at.config, at.index) == at.index + 1;
}
z32s isAxisShown(const SettingPlace& at) {
    return RvoSensorConfig_DisplayAxisIndexEditable(at.config) &&
           RvoSensorConfig_DisplayAxisIndex(at.config) == at.index;
}
z32s isFrameShown(const SettingPlace& at) { return RvoSensorConfig_DisplayFrameIndex(at.config) == at.index; }
z32s isCameraShown(const SettingPlace& at) {
    return RvoSensorConfig_DisplayCameraIndexEditable(at.config) &&
           RvoSensorConfig_DisplayCameraIndex(at.config) == at.index;
}

constexpr z32s axisCount = 11, correctionZ = 4;

z32s isAllowed(RvoSensorConfig* config, z32s axis) {
    return (RvoSensorConfig_AllowedAxes(config) >> axis) & 1;
}
// The first setting of an axis is its switch. Without it, an axis that isn't used has no settings.
z32s hasSettings(const SettingPlace& at) {
    return RvoSensorConfig_AxisUsed(at.config, at.index) || RvoSensorConfig_AxisUsedEditable(at.config);
}
z32s hasFramePositions(RvoSensorConfig* config, z32s axis) {
    return RvoSensorConfig_AxisUsed(config, axis) ||
           (RvoSensorConfig_AxisUsedEditable(config) && isAllowed(config, axis));
}

// clang-format off

// ---- sensors

#define POSE_OF(first, Name, Edit)                                                                           \
    {first, length, OF(Name##X), CONFIG_IF(Edit##X)}, {first + 1, length, OF(Name##Y), CONFIG_IF(Edit##Y)},  \
    {first + 2, length, OF(Name##Z), CONFIG_IF(Edit##Z)}, {first + 3, angle, OF(Name##A), CONFIG_IF(Edit##A)},\
    {first + 4, angle, OF(Name##B), CONFIG_IF(Edit##B)}, {first + 5, angle, OF(Name##C), CONFIG_IF(Edit##C)}

constexpr JobSetting shownSensor[] = {{1, choice, CONFIG_EDIT(DisplaySensorIndex, DisplaySensorIndexEditable)}};
constexpr JobSetting sensors[] = {
    {62, choice, AT(SensorMode), CONFIG_IF(EditSensorType), {}, IF(SupportedSensorType)},
    {29, choice, OF(SensorSeriesNumber), CONFIG_IF(SensorSeriesNumberEditable)},
    // of all sensors together
    {0,  choice, READ(RvoSensorConfig_SensorArrangement(at.config)),
     WRITE(RvoSensorConfig_SetSensorArrangement(at.config, value, RvoSensorConfig_SensorArrangementEditable(at.config))),
     ASK(at.index == 0 && RvoSensorConfig_SensorArrangementEditable(at.config)), ALWAYS},
    {59, toggle, OF(SensorXReversed), CONFIG_IF(EditXReversed)},
    {53, toggle, OF(SensorYReversed), CONFIG_IF(EditYReversed)},
    {60, toggle, OF(SensorZReversed), CONFIG_IF(EditZReversed)},
    POSE_OF(19, SensorPoseCoord, EditPoseCoord),
    POSE_OF(12, SensorRigidCoord, EditRigidCoord),
    POSE_OF(5, SensorCoord, EditCoord),
    {56, choice, OF(SensorTransMode), CONFIG_IF(EditTransformMode)},
    {2,  length, OF(SensorOffsetX), CONFIG_IF(EditOffsetX)},
    {25, length, OF(SensorXRange), CONFIG_IF(EditXRange)},
    {26, length, OF(SensorStartX), CONFIG_IF(EditXRange)},
    {3,  length, OF(SensorOffsetY), CONFIG_IF(EditOffsetY)},
    {27, length, OF(SensorYRange), CONFIG_IF(SensorYRangeEditable)},
    {28, length, OF(SensorStartY), CONFIG_IF(SensorYRangeEditable)},
    {61, length, OF(SensorOffsetZ), CONFIG_IF(EditOffsetZ)},
    {68, storedPlain, AT(SensorAxisUsed), CONFIG_IF(SensorAxisUsedEditable)},
    {69, length, AT(SensorAxisStartPosition), CONFIG_IF(SensorAxisStartEditable), isOwnAxisShown},
    {70, length, AT(SensorAxisEndPosition), CONFIG_IF(SensorAxisEndEditable), isOwnAxisShown},
    {71, length, AT(SensorAxisStep), CONFIG_IF(SensorAxisStepEditable), isOwnAxisShown},
    {57, choice, AT(SensorStreamIndex), CONFIG_IF(SourceStreamEditable)},
    {58, choice, AT(SensorStreamOffset), CONFIG_IF(SourceStreamEditable)},
};

// ---- axes. The positions of the rotary ones are angles.

#define AXIS_IF(Flag) ASK(hasSettings(at) && RvoSensorConfig_##Flag(at.config))
#define AXIS_PART(Part)                                                                                      \
    READ(RvoSensorConfig_AxisCoordinate(at.config, at.index).Part),                                          \
        WRITE(RvoSensorConfig_SetAxisCoordinate##Part(at.config, at.index, value))

// There are none for an axis that doesn't exist.
z64f correction(const SettingPlace& at, z32s power) {
    const z64f* coefficients = RvoSensorConfig_AxisCorrectionCoeffsZ(at.config, at.index);
    return coefficients ? coefficients[power] : 0;
}
zResult setCorrection(const SettingPlace& at, z32s power, z64f value) {
    if (z64f* coefficients = RvoSensorConfig_AxisCorrectionCoeffsZ(at.config, at.index))
        coefficients[power] = value;
    return 1;
}
#define CORRECTION(power)                                                                                    \
    {73 + power, unitless, READ(correction(at, power)), WRITE(setCorrection(at, power, value)),              \
     AXIS_IF(AxisCorrectionEditable),                                                                        \
     ASK(isAxisShown(at) && RvoSensorConfig_AxisCorrectionMode(at.config, at.index) == correctionZ)}

constexpr JobSetting shownAxis[] = {
    {30, choice, CONFIG_EDIT(DisplayAxisIndex, DisplayAxisIndexEditable), ALWAYS, CONFIG_IF(AllowedAxes)},
};
constexpr JobSetting axes[] = {
    {31, toggle, AT(AxisUsed), CONFIG_IF(AxisUsedEditable)},
    {32, position, AT(AxisStartPosition), AXIS_IF(AxisStartPositionEditable)},
    {33, position, AT(AxisEndPosition), AXIS_IF(AxisEndPositionEditable)},
    {34, position, AT(AxisZeroPosition), AXIS_IF(AxisZeroPositionEditable)},
    {63, position, AT(AxisCurrentPosition), AXIS_IF(AxisCurrentPositionEditable)},
    {35, position, AT(AxisStep), AXIS_IF(AxisStepEditable)},
    {36, angle,  AXIS_PART(A), AXIS_IF(AxisDirectionEditable)},
    {37, angle,  AXIS_PART(B), AXIS_IF(AxisDirectionEditable)},
    {65, length, AXIS_PART(X), AXIS_IF(AxisLocationXEditable)},
    {66, length, AXIS_PART(Y), AXIS_IF(AxisLocationYEditable)},
    {67, length, AXIS_PART(Z), AXIS_IF(AxisLocationZEditable)},
    {38, toggle, AT(FitAxisPosition), AXIS_IF(FitAxisPositionEditable), {}, ASK(1)},
    {72, storedPlain, AT(AxisCorrectionMode), AXIS_IF(AxisCorrectionEditable)},
    CORRECTION(0), CORRECTION(1), CORRECTION(2), CORRECTION(3), CORRECTION(4),
    {39, choice, AT(AxisOrderIndex), AXIS_IF(AxisOrderEditable)},
    {64, unitless, AT(AxisScaling),
     ASK(hasSettings(at) && (RvoSensorConfig_AxisScalingEditable(at.config) ||
                             RvoSensorConfig_FitAxisPosition(at.config, at.index)))},
};

// ---- the system

#define SIZE_PART(Name, Part, part)                                                                          \
    READ(RvoSensorConfig_##Name(at.config).part), WRITE(RvoSensorConfig_Set##Name##Part(at.config, value))

constexpr JobSetting wholeSystem[] = {
    {42, length, SIZE_PART(OutputRange, X, x), CONFIG_IF(OutputSizeEditable)},
    {43, length, SIZE_PART(OutputRange, Y, y), CONFIG_IF(OutputSizeEditable)},
    {44, length, SIZE_PART(OutputScale, X, x), CONFIG_IF(OutputScaleEditable)},
    {45, length, SIZE_PART(OutputScale, Y, y), CONFIG_IF(OutputScaleEditable)},
    {47, toggle, CONFIG_EDIT(StitchAtScanning, StitchAtScanningEditable)},
    {48, choice, CONFIG_EDIT(ScanMode, ScanModeEditable)},
    {49, choice, CONFIG_EDIT(OutputMode, OutputModeEditable)},
    {50, choice, CONFIG_EDIT(MergeMode, MergeModeEditable)},
    {51, length, CONFIG_EDIT(MergeTolerance, MergeToleranceEditable)},
    {52, choice, CONFIG_EDIT(MeshRepairMode, MeshRepairModeEditable)},
    {54, toggle, CONFIG_EDIT(LoadSensorCalibFile, LoadFromFileEditable)},
    {55, toggle, CONFIG_EDIT(StoreSensorCalibFile, StoreSensorCalibFileEditable)},
};

// ---- frames

#define FRAME_PART(Name, Part, Flag)                                                                         \
    READ(RvoSensorConfig_##Name(at.config, at.index)->Part),                                                 \
        WRITE_FIELD(RvoSensorConfig_##Name(at.config, at.index)->Part), CONFIG_IF(Flag)
#define FRAME_POSE(first, Name, Flag)                                                                        \
    {first + 3, angle, FRAME_PART(Name, A, Flag)}, {first + 4, angle, FRAME_PART(Name, B, Flag)},            \
    {first + 5, angle, FRAME_PART(Name, C, Flag)}, {first, length, FRAME_PART(Name, X, Flag)},               \
    {first + 1, length, FRAME_PART(Name, Y, Flag)}, {first + 2, length, FRAME_PART(Name, Z, Flag)}
#define FRAME_POSITION(setting, kind, axis, End)                                                             \
    {setting, kind, READ(RvoSensorConfig_FrameProfile##End##Position(at.config, at.index, axis)),            \
     WRITE(RvoSensorConfig_SetFrameProfile##End##Position(at.config, at.index, axis, value)),                \
     ASK(hasFramePositions(at.config, axis) && RvoSensorConfig_FrameAxis##End##PositionEditable(at.config))}
#define FRAME_AXIS(axis, kind)                                                                               \
    FRAME_POSITION(49 + 2 * axis, kind, axis, Start), FRAME_POSITION(50 + 2 * axis, kind, axis, End)

constexpr JobSetting shownFrame[] = {
    {40, choice, CONFIG_EDIT(DisplayFrameIndex, DisplayFrameIndexEditable), ALWAYS, IF(FrameMaxCount)},
};
constexpr JobSetting frames[] = {
    {67, choice, AT(FrameSensorGroup), CONFIG_IF(FrameSensorGroupEditable)},
    {12, choice, AT(FrameProfileOffset), CONFIG_IF(ProfileOffsetEditable)},
    {13, choice, AT(FrameProfileCount), CONFIG_IF(ProfileCountEditable)},
    FRAME_POSE(0, FrameSensorCoordinate, FrameSensorCoordEditable),
    {14, toggle, OF(FrameInvers), CONFIG_IF(FrameInversEditable)},
    {15, storedPlain, OF(FrameScanMode), CONFIG_IF(EditFrameScanMode)},
    FRAME_POSE(6, FramePoseCoordinate, FramePoseCoordEditable),
    FRAME_AXIS(0, length), FRAME_AXIS(1, length), FRAME_AXIS(2, length), FRAME_AXIS(3, angle), FRAME_AXIS(4, angle),
    FRAME_AXIS(5, angle), FRAME_AXIS(6, length), FRAME_AXIS(7, length), FRAME_AXIS(8, length),
};
constexpr JobSetting lines[] = {{41, choice, CONFIG_EDIT(TotalLineCount, TotalLineCountEditable)}};

// ---- cameras. What the host may edit of them stands in bits.

#define EDIT_BIT(Bits, bit) ASK(RvoSensorConfig_##Bits(at.config) & bit)
#define CAMERA_PART(Name, Part)                                                                              \
    READ(RvoSensorConfig_##Name(at.config, at.index).Part),                                                  \
        [](const SettingPlace& at, SettingValue value) -> zResult {                                          \
            auto record = RvoSensorConfig_##Name(at.config, at.index);                                       \
            record.Part = value;                                                                             \
            return RvoSensorConfig_Set##Name(at.config, at.index, record);                                   \
        }
#define CAMERA_POSE(first, Name, Bits)                                                                       \
    {first, length, CAMERA_PART(Name, X), EDIT_BIT(Bits, 1)},                                                \
    {first + 1, length, CAMERA_PART(Name, Y), EDIT_BIT(Bits, 2)},                                            \
    {first + 2, length, CAMERA_PART(Name, Z), EDIT_BIT(Bits, 4)},                                            \
    {first + 3, angle, CAMERA_PART(Name, A), EDIT_BIT(Bits, 8)},                                             \
    {first + 4, angle, CAMERA_PART(Name, B), EDIT_BIT(Bits, 16)},                                            \
    {first + 5, angle, CAMERA_PART(Name, C), EDIT_BIT(Bits, 32)}

zResult showCamera(const NewDefinition& made) {
    if (made.type == RvoDefineType_Text)
        return RvoElemDefine_SetCameraConfigString(made.definition, made.value, made.place.index, made.number,
                                                   made.visible);
    return showOfEach<RvoElemDefine_SetCameraConfigBool, RvoElemDefine_SetCameraConfigInt,
                      RvoElemDefine_SetCameraConfigFloat>(made);
}
// The builder shows resolutions in micrometres, whatever the job's unit.
zResult showResolution(const NewDefinition& made) {
    NewDefinition inMillimetres = made;
    inMillimetres.converted = made.value;
    return showCamera(inMillimetres);
}
zResult showCalibratedCameras(const NewDefinition& made) {
    TRY(showCamera(made));
    return RvoElemDefine_UpdateCameraSerieNoList(made.definition, made.place.config);
}
// The host can't have these shown by itself.
template <const char* const& label> zResult showCameraText(const NewDefinition& made) {
    TRY(showCamera(made));
    TRY(RvoElemDefine_SetMode(made.definition, 0));
    return RvoElemDefine_SetLabel(made.definition, label);
}
constexpr const char* identifier = "Camera ID";
constexpr const char* status = "Status";

constexpr JobSetting shownCamera[] = {
    {0, choice, CONFIG_EDIT(DisplayCameraIndex, DisplayCameraIndexEditable)},
};
constexpr JobSetting cameras[] = {
    {1, choice, AT(CameraMode), EDIT_BIT(EditCameraType, 1)},
    {2, text, AT(CameraID), EDIT_BIT(EditCameraType, 2), NEVER, {}, showCameraText<identifier>},
    // a choice is taken over once; then none is chosen again
    {3, choice, READ(-1), WRITE(RvoSensorConfig_SetCameraIDNumber(at.config, at.index, value)),
     EDIT_BIT(EditCameraType, 4), {}, {}, showCalibratedCameras},
    {4, text, READ(RvoSensorConfig_CameraDateTime(at.config, at.index)), nullptr, EDIT_BIT(EditCameraType, 8), NEVER, {},
     showCameraText<status>},
    {5, choice, AT(CameraSizeX), EDIT_BIT(EditCameraSize, 1)},
    {6, choice, AT(CameraSizeY), EDIT_BIT(EditCameraSize, 2)},
    {7, length, CAMERA_PART(CameraScale, x), EDIT_BIT(EditCameraScale, 1), {}, {}, showResolution},
    {8, length, CAMERA_PART(CameraScale, y), EDIT_BIT(EditCameraScale, 2), {}, {}, showResolution},
    {9, length, CAMERA_PART(CameraScale, z), EDIT_BIT(EditCameraScale, 4)},
    {10, length, AT(CameraFocus), EDIT_BIT(EditCameraScale, 8)},
    {11, toggle, AT(CameraReversedX), EDIT_BIT(EditCameraReverse, 1)},
    {12, toggle, AT(CameraReversedY), EDIT_BIT(EditCameraReverse, 2)},
    {13, toggle, AT(CameraReversedZ), EDIT_BIT(EditCameraReverse, 4)},
    CAMERA_POSE(14, CameraCoord, EditCameraCoord),
    CAMERA_POSE(20, CameraRigidCoord, EditCameraRigid),
    CAMERA_POSE(26, CameraPoseCoord, EditCameraPose),
    {32, length, CAMERA_PART(CameraDistortion, Xo), EDIT_BIT(EditDistortion, 1)},
    {33, length, CAMERA_PART(CameraDistortion, Yo), EDIT_BIT(EditDistortion, 2)},
    {34, number, CAMERA_PART(CameraDistortion, A1), EDIT_BIT(EditDistortion, 4)},
    {35, number, CAMERA_PART(CameraDistortion, A2), EDIT_BIT(EditDistortion, 8)},
    {36, number, CAMERA_PART(CameraDistortion, A3), EDIT_BIT(EditDistortion, 16)},
    {37, number, CAMERA_PART(CameraDistortion, B1), EDIT_BIT(EditDistortion, 32)},
    {38, number, CAMERA_PART(CameraDistortion, B2), EDIT_BIT(EditDistortion, 64)},
    {39, number, CAMERA_PART(CameraDistortion, C1), EDIT_BIT(EditDistortion, 128)},
    {40, number, CAMERA_PART(CameraDistortion, C2), EDIT_BIT(EditDistortion, 256)},
    {41, text, AT(CameraDistorPolynString), EDIT_BIT(EditDistortion, 512), NEVER},
    {42, text, AT(CameraCenterPolynString), EDIT_BIT(EditDistortion, 512), NEVER},
};

// ---- stage. The host sees and sets the nominal values.

#define NOMINAL(Name)                                                                                        \
    READ(RvoSensorConfig_X1X2Y_AxseTarget##Name(at.config, 1)),                                              \
        WRITE(RvoSensorConfig_SetX1X2Y_AxseTarget##Name(at.config, value)), {}, CONFIG_IF(DisplayAxseX1X2YParams)
constexpr JobSetting stage[] = {
    {0, toggle, CONFIG(DisplayAxseX1X2YParams)},
    {1, length, NOMINAL(R)},
    {2, angle,  NOMINAL(ThetaX1)},
    {3, angle,  NOMINAL(ThetaX2)},
    {4, angle,  NOMINAL(ThetaY)},
    {5, length, CONFIG(X1X2Y_AxseOffsetZ), {}, CONFIG_IF(DisplayAxseX1X2YParams)},
};
// clang-format on

constexpr JobSetting::Show showSensor =
    showOfEach<RvoElemDefine_SetSensorConfigBool, RvoElemDefine_SetSensorConfigInt,
               RvoElemDefine_SetSensorConfigFloat>;
constexpr JobSetting::Show showFrame =
    showOfEach<RvoElemDefine_SetSensorFrameConfigBool, RvoElemDefine_SetSensorFrameConfigInt,
               RvoElemDefine_SetSensorFrameConfigFloat>;

}

constinit const SettingTable sensorChoice = {RvoSettingGroup_Sensors, shownSensor, showSensor, nullptr,
                                             IF(SensorMaxCount)};
constinit const SettingTable sensorSettings = {RvoSettingGroup_Sensors, sensors, showSensor, isSensorShown,
                                               IF(SensorMaxCount)};
constinit const SettingTable axisChoice = {RvoSettingGroup_Sensors, shownAxis, showSensor};
constinit const SettingTable axisSettings = {RvoSettingGroup_Sensors, axes, showSensor, isAxisShown,
                                             ASK(axisCount)};
constinit const SettingTable systemSettings = {RvoSettingGroup_Sensors, wholeSystem, showSensor};
constinit const SettingTable frameChoice = {RvoSettingGroup_Sensors, shownFrame, showSensor};
constinit const SettingTable lineCount = {RvoSettingGroup_Sensors, lines, showSensor};
constinit const SettingTable frameSettings = {RvoSettingGroup_Frames, frames, showFrame, isFrameShown,
                                              IF(FrameMaxCount)};
constinit const SettingTable cameraChoice = {RvoSettingGroup_Cameras, shownCamera, showCamera, nullptr,
                                             IF(CameraMaxCount)};
constinit const SettingTable cameraSettings = {RvoSettingGroup_Cameras, cameras, showCamera, isCameraShown,
                                               IF(CameraMaxCount)};
constinit const SettingTable stageSettings = {
    RvoSettingGroup_Stage, stage,
    showPlain<RvoElemDefine_SetAxesX1X2YConfigBool, RvoElemDefine_SetAxesX1X2YConfigFloat>};
