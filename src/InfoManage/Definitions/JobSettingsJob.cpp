// The settings of the job as a whole: units, filters of the input, processing, outputs, files, the robot, the
// simulator, and the polynomials against distortion.
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Definitions/JobSettingTables.h"
#include "InputManage/RVOElementIO.h"
#include "Platform/Class.h"
#include "Utilities/RvoPolynomial.h"

namespace {

constexpr z32s jobKey = -8;

zResult showJobSetting(const NewDefinition& made) {
    const z32s mode = RvoGlobalParams_ProfileRecordingMode(made.place.params);
    switch (made.type) {
    case RvoDefineType_Bool:
        return RvoElemDefine_SetGlobalConfigBool(made.definition, made.value, made.number, made.visible,
                                                 mode);
    case RvoDefineType_Int:
        return RvoElemDefine_SetGlobalConfigInt(made.definition, made.value, made.count, made.number,
                                                made.visible);
    case RvoDefineType_Text:
        return RvoElemDefine_SetGlobalConfigString(made.definition, made.value, made.number, made.visible,
                                                   mode);
    default:
        return RvoElemDefine_SetGlobalConfigFloat(made.definition, made.converted, made.number, made.unit,
                                                  made.visible);
    }
}

// A switch that is off in every new list, whatever the job holds.
zResult showOff(const NewDefinition& made) {
    NewDefinition off = made;
    off.value = 0;
    return showJobSetting(off);
}

// The other definitions hold values in the old unit.
zResult setUnit(RvoGlobalParams* params, z32s slot, z32s unit) {
    const z32s old = RvoGlobalParams_UnitMode(params, slot);
    TRY(RvoGlobalParams_SetUnitMode(params, slot, unit, RvoGlobalParams_UnitModeEditable(params, slot)));
    return RvoGlobalParams_UnitMode(params, slot) == old ? 1
                                                         : RvoGlobalParams_SetDefineChangeStatus(params, 1);
}

// From 2 on, the job is recording.
zResult setRecording(RvoGlobalParams* params, z32s on) {
    const z32s state = RvoGlobalParams_ProfileRecordingState(params);
    if (on ? state >= 2 : state <= 1) return 1;
    return RvoGlobalParams_SetProfileRecordingState(params, on ? 2 : 1);
}

// What the host manages while it records: the command decides which operations there are.
z32s exportOptions(RvoGlobalParams* params) {
    constexpr z32s common = 19;
    const z32s mode = RvoGlobalParams_ProfileRecordingMode(params);
    for (const z32s own : {RvoCommand_SurfaceRoughness, RvoCommand_WireRoughness, RvoCommand_ProfileRoughness,
                           RvoCommand_PlaneLineTransform, RvoCommand_AssemblyTransform,
                           RvoCommand_AssemblyAlign, RvoCommand_ImportTransform, RvoCommand_FreeFormAlign,
                           RvoCommand_FreeFormAlignExternal, RvoCommand_FreeFormAssembly})
        if (mode == own) return mode;
    return common;
}

z32s isMeshOutputOffered(RvoGlobalParams* params) {
    return RvoGlobalParams_InputElementSurfaceDataEditable(params) &&
           RvoGlobalParams_InputElementSurfaceData(params) &&
           RvoGlobalParams_OutputElementSurfaceData(params) && RvoGlobalParams_CloneGenerticEditable(params);
}

// Scans along a line go from a start to an end, those along a circle around a centre too.
constexpr z32s line = 1, circle = 2, curve = 3;
z32s robotScans(RvoGlobalParams* params, z32s mode) { return RvoGlobalParams_RobotScanMode(params) == mode; }

// ---- units and filters

#define UNIT(slot)                                                                                           \
    {                                                                                                        \
        slot, choice, READ(RvoGlobalParams_UnitMode(at.params, slot)),                                       \
            WRITE(setUnit(at.params, slot, value)), ASK(RvoGlobalParams_UnitModeEditable(at.params, slot))   \
    }
constexpr JobSetting units[] = {UNIT(1), UNIT(2), UNIT(3), UNIT(4), UNIT(5)};

zResult showUnit(const NewDefinition& made) {
    return RvoElemDefine_SetEditUnit(made.definition, made.number, made.value);
}

// Some setters have shorter names than the getters.
#define FILTER(Getter, Setter)                                                                               \
    READ(RvoGlobalParams_##Getter(at.params)), WRITE(RvoGlobalParams_Set##Setter(at.params, value))
// clang-format off
constexpr JobSetting filters[] = {
    {0, toggle, FILTER(SmoothingUsed, SmoothUsed), IF(SmoothingEditable), ALWAYS, {}, SHOW(FilteringUseSmmoth)},
    {1, choice, FILTER(SmoothingWidth, SmoothWidth), IF(SmoothingEditable), IF(SmoothingUsed), {},
     SHOW_IF_VISIBLE(FilteringSmmothWindow)},
    {3, toggle, FILTER(GapsFillingUsed, GapsFillUsed), IF(GapsFillingEditable), ALWAYS, {},
     SHOW(FilteringFillGaps)},
    {4, choice, FILTER(GapsFillingWidth, GapsFillWidth), IF(GapsFillingEditable), IF(GapsFillingUsed), {},
     SHOW_IF_VISIBLE(FilteringGapsWindow)},
    {5, toggle, FILTER(OutlierEliminatingUsed, OutlierEliminateUsed), IF(OutlierEliminatingEditable), ALWAYS, {},
     SHOW(FilteringUseOutlier)},
    {6, choice, FILTER(OutlierEliminatingWidth, OutlierEliminateWidth), IF(OutlierEliminatingEditable),
     IF(OutlierEliminatingUsed), {}, SHOW_IF_VISIBLE(FilteringOutlierWindow)},
    {7, length, VALUE(OutlierTolerance), IF(OutlierEliminatingEditable), IF(OutlierEliminatingUsed), {},
     SHOW(FilteringOutlierAmplitude, made.unit, made.visible)},
};

// ---- processing

constexpr JobSetting processing[] = {
    {7,  toggle, EDIT(StartProcessing, StartProcessingEditable)},
    {96, toggle, EDIT(FrameResetUsed, FrameResetEditable)},
    {22, toggle, READ(RvoGlobalParams_ProfileRecordingState(at.params) > 1), WRITE(setRecording(at.params, value)),
     IF(ProfileRecordingState), {}, {}, showOff},
};

// ---- the job

constexpr JobSetting ownMesh[] = {
    {43, toggle, READ(RvoGlobalParams_CloneGenerticEnabled(at.params)),
     WRITE(RvoGlobalParams_SetCloneGenerticEnabled(at.params, value, RvoGlobalParams_CloneGenerticEditable(at.params))),
     ASK(isMeshOutputOffered(at.params))},
};

constexpr JobSetting job[] = {
    {38, choice, EDIT(CmmCoordinate, CmmCoordinateEditable)},
    {93, choice, EDIT(WorkingMode, WorkingModeEditable)},
    {95, toggle, EDIT(RotationCenterUsed, RotationCenterEditable)},
    {4,  choice, VALUE(SensorCount), IF(SensorCountEditable), ALWAYS, IF(SensorMaxCount)},
    {94, choice, VALUE(SensorTopCount), IF(SensorCountEditable), ASK(RvoGlobalParams_SensorLayout(at.params) >= 2),
     IF(SensorMaxCount)},
    {106, choice, VALUE(CameraCount), IF(CameraCountEditable), ALWAYS, IF(CameraMaxCount)},
    {5,  choice, READ(RvoGlobalParams_FrameCount(at.params)),
     WRITE(RvoGlobalParams_SetFrameCount(at.params, value, RvoGlobalParams_FrameMaxCount(at.params),
                                         RvoGlobalParams_FrameCountEditable(at.params))),
     IF(FrameCountEditable), ALWAYS, IF(FrameMaxCount)},
    {40, choice, READ(RvoGlobalParams_LiveFrameCount(at.params)),
     WRITE(RvoGlobalParams_SetLiveFrameCount(at.params, value, RvoGlobalParams_LiveFrameMaxCount(at.params),
                                             RvoGlobalParams_LiveFrameEditable(at.params))),
     IF(LiveFrameEditable)},
    {41, choice, EDIT(LiveFrameTimeOut, LiveFrameTimeOutEditable)},
    {6,  choice, READ(RvoGlobalParams_ActiveSensor(at.params)),
     WRITE(RvoGlobalParams_SetActiveSensor(at.params, value, RvoGlobalParams_ActiveSensorEditable(at.params))),
     ASK(RvoGlobalParams_ActiveSensorEditable(at.params) && RvoGlobalParams_SensorMaxCount(at.params) >= 2), ALWAYS,
     ASK(RvoGlobalParams_SensorMaxCount(at.params) - 1)},
    {16, toggle, EDIT(IntensityEnabled, IntensityEditable)},
    {8,  choice, EDIT(RotationMode, RotationModeEditable)},
    {9,  choice, EDIT(ResampleMode, ResampleModeEditable), ALWAYS, IF(WorkingScaleEditable)},
    {64, length, READ(RvoGlobalParams_WorkingScale(at.params).x), WRITE(RvoGlobalParams_SetWorkingScaleX(at.params, value)),
     IF(WorkingScaleEditable)},
    {65, length, READ(RvoGlobalParams_WorkingScale(at.params).y), WRITE(RvoGlobalParams_SetWorkingScaleY(at.params, value)),
     IF(WorkingScaleEditable)},
    {97, choice, VALUE(OverlapMode), IF(OverlapEditable), NEVER},
    {98, length, VALUE(OverlapLength), IF(OverlapEditable), NEVER},
    {99, length, VALUE(OutputWidth), IF(OutputWidthEditable), NEVER},
    {100, length, VALUE(OutputLength), IF(OutputLengthEditable), NEVER},
    {101, milliseconds, VALUE(ResetTimeLimit), IF(ResetTimeLimitEditable), NEVER},
    {102, length, VALUE(MinimumHeight), IF(MinimumHeightEditable), NEVER},
    {104, length, VALUE(Margin), IF(MarginEditable), NEVER},
    {103, length, VALUE(MaximumLength), IF(MaximumLengthEditable), NEVER},
    {10, number, EDIT(WorkingResampleRate, WorkingResampleRateEditable)},
    {11, number, EDIT(OutputResampleRate, OutputResampleRateEditable)},
    {17, choice, EDIT(MatchingOption, MatchingOptionEditable)},
    {18, choice, EDIT(TemplateId, TemplateIdEditable)},
    {19, choice, READ(RvoGlobalParams_StoreConfigFile(at.params)), WRITE(RvoElement_UpdateCalibrationFiles(at.element, value)),
     IF(StoreConfigFileEditable)},
    {63, text,   VALUE(CalibCoreName), IF(StoreConfigFileEditable), IF(StoreConfigFile)},
    {42, choice, READ(RvoGlobalParams_StoreBcdTemplate(at.params)),
     WRITE(RvoElement_CheckSaveDeleteTemplateFile(at.element, value)), IF(StoreBcdTemplateEditable)},
    {60, text,   VALUE(BcdTemplateStoreCoreName), IF(StoreBcdTemplateEditable), IF(StoreBcdTemplate)},
    {20, toggle, EDIT(UseSimulator, UseSimulatorEditable)},
    {37, toggle, EDIT(InvertY, InvertYEditable)},
    {14, choice, EDIT(UseDebugMode, UseDebugModeEditable), ALWAYS, ASK(exportOptions(at.params))},
    {13, choice, EDIT(JobQueueCount, JobQueueCountEditable)},
    {15, choice, EDIT(IntensityOutputMode, IntensityOutputModeEditable)},
    {31, toggle, VALUE(StoreBcdFile), IF(StoreBcdFileEditable)},
    {61, text,   VALUE(BcdCoreFileName), IF(StoreBcdFileEditable), IF(StoreBcdFile)},
    {32, toggle, VALUE(UseBcdViewerEnabled), IF(UseBcdViewerEditable), IF(BcdViewerExists)},
    {33, length, EDIT(StickMarkerRadius, StickMarkerRadiusEditable)},
    {34, length, EDIT(StickMarkerThick, StickMarkerThickEditable)},
    {36, choice, READ(at.element->StressTestCount), WRITE_FIELD(at.element->StressTestCount), IF(StressTestEditable)},
    {35, toggle, READ(at.element->StartStressTest), WRITE_FIELD(at.element->StartStressTest), IF(StressTestEditable)},
    {44, choice, EDIT(OutputTransMode, OutputTransModeEditable)},
    {45, choice, EDIT(InputTransMode, InputTransModeEditable)},
    {46, toggle, VALUE(DynamicMeasureUsed), IF(DynamicMeasureEditable), {}, {}, showOff},
    {47, choice, VALUE(DynamicMeasureStart), IF(DynamicMeasureEditable), IF(DynamicMeasureUsed)},
    {48, choice, VALUE(DynamicMeasureEnd), IF(DynamicMeasureEditable), IF(DynamicMeasureUsed)},
    {49, choice, VALUE(DynamicSurfaceCount), IF(DynamicSurfaceEditable)},
    {50, choice, VALUE(DynamicFeatureCount), IF(DynamicFeatureEditable)},
    {51, toggle, VALUE(SurfaceOutputCorrUsed), IF(SurfaceOutputCorrEditable)},
    {52, toggle, VALUE(SurfaceOutputDiffUsed), IF(SurfaceOutputDiffEditable)},
    {53, toggle, VALUE(SurfaceOutputFuncUsed), IF(SurfaceOutputFuncEditable)},
    {54, toggle, VALUE(SurfaceOutputMaskUsed), IF(SurfaceOutputMaskEditable)},
    {55, toggle, VALUE(PointCloudOutputUsed), IF(PointCloudOutputEditable)},
    {56, toggle, VALUE(MeshOutputUsed), IF(MeshOutputEditable)},
    {57, toggle, VALUE(GenericOutputUsed), IF(GenericOutputEditable)},
    {58, toggle, VALUE(SurfaceOutputTransUsed), IF(SurfaceOutputTransEditable)},
    {59, toggle, VALUE(TemplateOutputUsed), IF(TemplateOutputEditable)},
    {68, choice, EDIT(RobotScanMode, RobotScanModeEditable)},
    {67, text,   VALUE(LiveFrameInputName), IF(RobotLiveFrameInputUsed),
     ASK(robotScans(at.params, 0) || robotScans(at.params, curve))},
};

// ---- the robot's frames

#define FRAME_PART(Frame, Part)                                                                              \
    READ(RvoGlobalParams_Robot##Frame##Coordinate(at.params).Part),                                          \
        WRITE(RvoGlobalParams_SetRobot##Frame##Coordinate##Part(at.params, value)), {},                      \
        IF(EditRobot##Frame##Coord)
#define ROBOT_FRAME(first, Frame, isUsed)                                                                    \
    {first, toggle, VALUE(EditRobot##Frame##Coord), {}, isUsed},                                             \
    {first + 1, length, FRAME_PART(Frame, X)}, {first + 2, length, FRAME_PART(Frame, Y)},                    \
    {first + 3, length, FRAME_PART(Frame, Z)}, {first + 4, angle, FRAME_PART(Frame, A)},                     \
    {first + 5, angle, FRAME_PART(Frame, B)}, {first + 6, angle, FRAME_PART(Frame, C)},                      \
    {first + 7, choice, FRAME_PART(Frame, Mode)}
constexpr JobSetting robot[] = {
    ROBOT_FRAME(69, Start, ASK(robotScans(at.params, line) || robotScans(at.params, circle))),
    ROBOT_FRAME(77, Center, ASK(robotScans(at.params, circle))),
    ROBOT_FRAME(85, End, ASK(robotScans(at.params, line) || robotScans(at.params, circle))),
};

// ---- those that stand elsewhere in the list, or nowhere

constexpr JobSetting body[] = {
    {21, choice, READ(RvoGlobalParams_CalibrationBodyType(at.params)),
     WRITE(RvoGlobalParams_SetCalibrationBodyType(at.params, value, RvoGlobalParams_CalibrationBodyTypeEditable(at.params))),
     ASK(RvoGlobalParams_CalibrationBodyTypeEditable(at.params) >= 1), ALWAYS, IF(CalibrationBodyTypeEditable)},
};
constexpr JobSetting usedTemplate[] = {
    {62, text, READ(RvoGlobalParams_BcdTemplateCoreName(at.params)),
     WRITE(RvoGlobalParams_SetBcdTemplateCoreName(at.params, value, 1)), IF(UseTemplateFileName), NEVER},
};
constexpr JobSetting outputFile[] = {
    {105, text, VALUE(OutputFileDataName), IF(ExportFramesModeEditable), NEVER},
};
constexpr JobSetting view[] = {
    {24, length, VALUE(DisplayCoordX)}, {25, length, VALUE(DisplayCoordY)}, {26, length, VALUE(DisplayCoordZ)},
    {27, angle, VALUE(DisplayCoordA)}, {28, angle, VALUE(DisplayCoordB)}, {29, angle, VALUE(DisplayCoordC)},
    {30, number, VALUE(DisplayZoom)},
    {66, length, READ(RvoGlobalParams_WorkingScale(at.params).z), WRITE(RvoGlobalParams_SetWorkingScaleZ(at.params, value))},
};

// ---- simulator

#define BODY_POSE(Part)                                                                                      \
    READ(RvoGlobalParams_BodyCoordinate(at.params).Part),                                                    \
        WRITE(RvoGlobalParams_SetBodyCoordinate##Part(at.params, value)), IF(BodyCoordinateEditable)
#define AS {}, {}
constexpr JobSetting simulator[] = {
    {21, toggle, VALUE(DisplaySimulatorParams), {}, AS, SHOW_IF_VISIBLE(DisplySimulatorParams)},
    {10, length, BODY_POSE(X), AS, SHOW_IN_UNIT(SimulationCoordinateX)},
    {11, length, BODY_POSE(Y), AS, SHOW_IN_UNIT(SimulationCoordinateY)},
    {12, length, BODY_POSE(Z), AS, SHOW_IN_UNIT(SimulationCoordinateZ)},
    {13, angle,  BODY_POSE(A), AS, SHOW_IN_UNIT(SimulationCoordinateA)},
    {14, angle,  BODY_POSE(B), AS, SHOW_IN_UNIT(SimulationCoordinateB)},
    {15, angle,  BODY_POSE(C), AS, SHOW_IN_UNIT(SimulationCoordinateC)},
    {20, toggle, EDIT(ResetCalibration, ResetCalibrationEditable),
     ASK(RvoGlobalParams_UseSimulator(at.params) && RvoGlobalParams_DisplaySimulatorParams(at.params)), {},
     SHOW_IF_VISIBLE(ResetCalibration)},
    {0,  length, EDIT(InputPixelPitch, InputPixelPitchEditable), AS, SHOW_IN_UNIT(SimulatorInputPixelPitch)},
    {1,  length, EDIT(InputStepY, InputStepYEditable), AS, SHOW_IN_UNIT(SimulatorInputStepY)},
    {2,  choice, EDIT(InputSizeX, InputSizeXEditable), AS, SHOW(InputSizeX)},
    {3,  choice, EDIT(InputSizeY, InputSizeYEditable), AS, SHOW(InputSizeY)},
    {4,  choice, EDIT(InputSourceType, InputSourceTypeEditable), AS, SHOW(InputSourceType)},
    {6,  unitless, EDIT(BodyScale, BodyScaleEditable), AS, SHOW(SimulationBodyScaling)},
    {16, angle,  EDIT(Misalignment, MisalignmentEditable), AS, SHOW(SensorMisalignment, made.unit, 1)},
    {17, length, EDIT(DisplacementError, DisplacementErrorEditable), AS, SHOW(SensorDisplacementError, made.unit, 1)},
    {5,  length, EDIT(NoiseLevel, NoiseLevelEditable), AS, SHOW_IN_UNIT(SimulationNoiseLevel)},
    {9,  choice, EDIT(SettingOption, SettingOptionEditable), AS, SHOW(SimulationSettingOption)},
    {18, angle,  EDIT(AxisErrorA, AxisErrorAEditable), AS, SHOW_IN_UNIT(SimulationAxisErrorA)},
    {19, angle,  EDIT(AxisErrorB, AxisErrorBEditable), AS, SHOW_IN_UNIT(SimulationAxisErrorB)},
    {7,  toggle, EDIT(InputSensorView, InputSensorViewEditable), AS, SHOW(SimulationInputSensorView)},
    {8,  toggle, EDIT(OutputZdatFile, OutputZdatFileEditable), AS, SHOW(SimulationOutputZdatFile)},
    {23, toggle, VALUE(SimulatorCheckBoardUsed), IF(CheckerBoardSpacingEditable), AS, SHOW(SimulationCheckerBoardUsed)},
    {22, length, EDIT(CheckerBoardSpacing, CheckerBoardSpacingEditable), AS, SHOW_IN_UNIT(SimulationCheckerBoardSpacing)},
    {24, toggle, EDIT(UseBottomPlane, UseBottomPlaneEditable), AS, SHOW(SimulationBottomPlaneUsed)},
    {25, length, VALUE(BottomPlaneWidth), IF(UseBottomPlaneEditable), AS, SHOW_IN_UNIT(SimulationBottomPlaneWidth)},
    {26, length, VALUE(BottomPlaneLength), IF(UseBottomPlaneEditable), AS, SHOW_IN_UNIT(SimulationBottomPlaneLength)},
    {27, choice, EDIT(ExportFramesMode, ExportFramesModeEditable), AS, SHOW(SimulationExportFramesMode)},
};

// ---- polynomials

constexpr JobSetting polynomial[] = {
    {0, toggle, VALUE(CalibrationPerformed), {}, NEVER},
    {1, length, VALUE(PolynRangeX)},
    {2, length, VALUE(PolynRangeY)},
    {3, choice, VALUE(PolynOrder)},
    {4, length, VALUE(PolynRadius), {}, NEVER},
    {5, length, VALUE(BoardWidth)},
    {6, length, VALUE(CalibDeviation)},
};

// Not in the list.
#define COEFFICIENT(number, Polynomial)                                                                      \
    {number, unitless, READ(RvoPolynomial_Coefficients(RvoGlobalParams_##Polynomial(at.params))[at.index]),  \
     WRITE_FIELD(RvoPolynomial_Coefficients(RvoGlobalParams_##Polynomial(at.params))[at.index])}
constexpr JobSetting coefficients[] = {COEFFICIENT(7, PolynCMX), COEFFICIENT(8, PolynCMY), COEFFICIENT(9, PolynCMZ)};
// clang-format on

zResult showPolynomial(const NewDefinition& made) {
    switch (made.type) {
    case RvoDefineType_Bool:
        return RvoElemDefine_SetPolynomialParamsBool(made.definition, made.value, made.number, made.visible);
    case RvoDefineType_Int:
        return RvoElemDefine_SetPolynomialParamsInt(made.definition, made.value, made.number, 0,
                                                    made.visible);
    default:
        return RvoElemDefine_SetPolynomialParamsFloat(made.definition, made.converted, made.number, made.unit,
                                                      0, made.visible);
    }
}

}

constinit const SettingTable unitSettings = {-1, units, showUnit};
constinit const SettingTable filterSettings = {-2, filters, nullptr};
constinit const SettingTable simulatorSettings = {-5, simulator, nullptr};
constinit const SettingTable polynomialSettings = {-24, polynomial, showPolynomial};
constinit const SettingTable coefficientSettings = {-24, coefficients, nullptr};
constinit const SettingTable processingSettings = {jobKey, processing, showJobSetting};
constinit const SettingTable ownMeshSetting = {jobKey, ownMesh, showJobSetting};
constinit const SettingTable jobSettings = {jobKey, job, showJobSetting};
constinit const SettingTable robotSettings = {jobKey, robot, showJobSetting};
constinit const SettingTable bodyChoice = {jobKey, body, showJobSetting};
constinit const SettingTable templateName = {jobKey, usedTemplate, showJobSetting};
constinit const SettingTable outputFileName = {jobKey, outputFile, showJobSetting};
constinit const SettingTable viewSettings = {jobKey, view, showJobSetting};
