// The settings of the job as a whole: units, filters of the input, processing, outputs, files, the robot, the
// simulator, and the polynomials against distortion.
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Definitions/JobSettingTables.h"
#include "Platform/Class.h"
#include "Utilities/RvoPolynomial.h"

namespace {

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
    return RvoGlobalParams_SetProfileRecordingState(params, on ? RvoRecordingState_Recording
                                                               : RvoRecordingState_Ready);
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
    {RvoJobSetting_StartProcessing, toggle, EDIT(StartProcessing, StartProcessingEditable)},
    {RvoJobSetting_FrameReset, toggle, EDIT(FrameResetUsed, FrameResetEditable)},
    {RvoJobSetting_Recording, toggle, READ(RvoGlobalParams_ProfileRecordingState(at.params) > RvoRecordingState_Ready), WRITE(setRecording(at.params, value)),
     IF(ProfileRecordingState), {}, {}, showOff},
};

// ---- the job

constexpr JobSetting ownMesh[] = {
    {RvoJobSetting_CloneGeneric, toggle, READ(RvoGlobalParams_CloneGenerticEnabled(at.params)),
     WRITE(RvoGlobalParams_SetCloneGenerticEnabled(at.params, value, RvoGlobalParams_CloneGenerticEditable(at.params))),
     ASK(isMeshOutputOffered(at.params))},
};

constexpr JobSetting job[] = {
    {RvoJobSetting_CmmCoordinate, choice, EDIT(CmmCoordinate, CmmCoordinateEditable)},
    {RvoJobSetting_WorkingMode, choice, EDIT(WorkingMode, WorkingModeEditable)},
    {RvoJobSetting_RotationCenter, toggle, EDIT(RotationCenterUsed, RotationCenterEditable)},
    {RvoJobSetting_SensorCount, choice, VALUE(SensorCount), IF(SensorCountEditable), ALWAYS, IF(SensorMaxCount)},
    {RvoJobSetting_SensorTopCount, choice, VALUE(SensorTopCount), IF(SensorCountEditable), ASK(RvoGlobalParams_SensorLayout(at.params) >= 2),
     IF(SensorMaxCount)},
    {RvoJobSetting_CameraCount, choice, VALUE(CameraCount), IF(CameraCountEditable), ALWAYS, IF(CameraMaxCount)},
    {RvoJobSetting_FrameCount, choice, READ(RvoGlobalParams_FrameCount(at.params)),
     WRITE(RvoGlobalParams_SetFrameCount(at.params, value, RvoGlobalParams_FrameMaxCount(at.params),
                                         RvoGlobalParams_FrameCountEditable(at.params))),
     IF(FrameCountEditable), ALWAYS, IF(FrameMaxCount)},
    {RvoJobSetting_LiveFrameCount, choice, READ(RvoGlobalParams_LiveFrameCount(at.params)),
     WRITE(RvoGlobalParams_SetLiveFrameCount(at.params, value, RvoGlobalParams_LiveFrameMaxCount(at.params),
                                             RvoGlobalParams_LiveFrameEditable(at.params))),
     IF(LiveFrameEditable)},
    {RvoJobSetting_LiveFrameTimeOut, choice, EDIT(LiveFrameTimeOut, LiveFrameTimeOutEditable)},
    {RvoJobSetting_ActiveSensor, choice, READ(RvoGlobalParams_ActiveSensor(at.params)),
     WRITE(RvoGlobalParams_SetActiveSensor(at.params, value, RvoGlobalParams_ActiveSensorEditable(at.params))),
     ASK(RvoGlobalParams_ActiveSensorEditable(at.params) && RvoGlobalParams_SensorMaxCount(at.params) >= 2), ALWAYS,
     ASK(RvoGlobalParams_SensorMaxCount(at.params) - 1)},
    {RvoJobSetting_IntensityEnabled, toggle, EDIT(IntensityEnabled, IntensityEditable)},
    {RvoJobSetting_RotationMode, choice, EDIT(RotationMode, RotationModeEditable)},
    {RvoJobSetting_ResampleMode, choice, EDIT(ResampleMode, ResampleModeEditable), ALWAYS, IF(WorkingScaleEditable)},
    {RvoJobSetting_WorkingScaleX, length, READ(RvoGlobalParams_WorkingScale(at.params).x), WRITE(RvoGlobalParams_SetWorkingScaleX(at.params, value)),
     IF(WorkingScaleEditable)},
    {RvoJobSetting_WorkingScaleY, length, READ(RvoGlobalParams_WorkingScale(at.params).y), WRITE(RvoGlobalParams_SetWorkingScaleY(at.params, value)),
     IF(WorkingScaleEditable)},
    {RvoJobSetting_OverlapMode, choice, VALUE(OverlapMode), IF(OverlapEditable), NEVER},
    {RvoJobSetting_OverlapLength, length, VALUE(OverlapLength), IF(OverlapEditable), NEVER},
    {RvoJobSetting_OutputWidth, length, VALUE(OutputWidth), IF(OutputWidthEditable), NEVER},
    {RvoJobSetting_OutputLength, length, VALUE(OutputLength), IF(OutputLengthEditable), NEVER},
    {RvoJobSetting_ResetTimeLimit, milliseconds, VALUE(ResetTimeLimit), IF(ResetTimeLimitEditable), NEVER},
    {RvoJobSetting_MinimumHeight, length, VALUE(MinimumHeight), IF(MinimumHeightEditable), NEVER},
    {RvoJobSetting_Margin, length, VALUE(Margin), IF(MarginEditable), NEVER},
    {RvoJobSetting_MaximumLength, length, VALUE(MaximumLength), IF(MaximumLengthEditable), NEVER},
    {RvoJobSetting_WorkingResampleRate, number, EDIT(WorkingResampleRate, WorkingResampleRateEditable)},
    {RvoJobSetting_OutputResampleRate, number, EDIT(OutputResampleRate, OutputResampleRateEditable)},
    {RvoJobSetting_MatchingOption, choice, EDIT(MatchingOption, MatchingOptionEditable)},
    {RvoJobSetting_TemplateId, choice, EDIT(TemplateId, TemplateIdEditable)},
    {RvoJobSetting_StoreConfigFile, choice, READ(RvoGlobalParams_StoreConfigFile(at.params)), WRITE(RvoElement_UpdateCalibrationFiles(at.element, value)),
     IF(StoreConfigFileEditable)},
    {RvoJobSetting_CalibCoreName, text,   VALUE(CalibCoreName), IF(StoreConfigFileEditable), IF(StoreConfigFile)},
    {RvoJobSetting_StoreBcdTemplate, choice, READ(RvoGlobalParams_StoreBcdTemplate(at.params)),
     WRITE(RvoElement_CheckSaveDeleteTemplateFile(at.element, value)), IF(StoreBcdTemplateEditable)},
    {RvoJobSetting_BcdTemplateStoreCoreName, text,   VALUE(BcdTemplateStoreCoreName), IF(StoreBcdTemplateEditable), IF(StoreBcdTemplate)},
    {RvoJobSetting_UseSimulator, toggle, EDIT(UseSimulator, UseSimulatorEditable)},
    {RvoJobSetting_InvertY, toggle, EDIT(InvertY, InvertYEditable)},
    {RvoJobSetting_DebugMode, choice, EDIT(UseDebugMode, UseDebugModeEditable), ALWAYS, ASK(exportOptions(at.params))},
    {RvoJobSetting_JobQueueCount, choice, EDIT(JobQueueCount, JobQueueCountEditable)},
    {RvoJobSetting_IntensityOutputMode, choice, EDIT(IntensityOutputMode, IntensityOutputModeEditable)},
    {RvoJobSetting_StoreBcdFile, toggle, VALUE(StoreBcdFile), IF(StoreBcdFileEditable)},
    {RvoJobSetting_BcdCoreFileName, text,   VALUE(BcdCoreFileName), IF(StoreBcdFileEditable), IF(StoreBcdFile)},
    {RvoJobSetting_UseBcdViewer, toggle, VALUE(UseBcdViewerEnabled), IF(UseBcdViewerEditable), IF(BcdViewerExists)},
    {RvoJobSetting_StickMarkerRadius, length, EDIT(StickMarkerRadius, StickMarkerRadiusEditable)},
    {RvoJobSetting_StickMarkerThick, length, EDIT(StickMarkerThick, StickMarkerThickEditable)},
    {RvoJobSetting_StressTestCount, choice, READ(at.element->StressTestCount), WRITE_FIELD(at.element->StressTestCount), IF(StressTestEditable)},
    {RvoJobSetting_StartStressTest, toggle, READ(at.element->StartStressTest), WRITE_FIELD(at.element->StartStressTest), IF(StressTestEditable)},
    {RvoJobSetting_OutputTransMode, choice, EDIT(OutputTransMode, OutputTransModeEditable)},
    {RvoJobSetting_InputTransMode, choice, EDIT(InputTransMode, InputTransModeEditable)},
    {RvoJobSetting_DynamicMeasureUsed, toggle, VALUE(DynamicMeasureUsed), IF(DynamicMeasureEditable), {}, {}, showOff},
    {RvoJobSetting_DynamicMeasureStart, choice, VALUE(DynamicMeasureStart), IF(DynamicMeasureEditable), IF(DynamicMeasureUsed)},
    {RvoJobSetting_DynamicMeasureEnd, choice, VALUE(DynamicMeasureEnd), IF(DynamicMeasureEditable), IF(DynamicMeasureUsed)},
    {RvoJobSetting_DynamicSurfaceCount, choice, VALUE(DynamicSurfaceCount), IF(DynamicSurfaceEditable)},
    {RvoJobSetting_DynamicFeatureCount, choice, VALUE(DynamicFeatureCount), IF(DynamicFeatureEditable)},
    {RvoJobSetting_SurfaceOutputCorr, toggle, VALUE(SurfaceOutputCorrUsed), IF(SurfaceOutputCorrEditable)},
    {RvoJobSetting_SurfaceOutputDiff, toggle, VALUE(SurfaceOutputDiffUsed), IF(SurfaceOutputDiffEditable)},
    {RvoJobSetting_SurfaceOutputFunc, toggle, VALUE(SurfaceOutputFuncUsed), IF(SurfaceOutputFuncEditable)},
    {RvoJobSetting_SurfaceOutputMask, toggle, VALUE(SurfaceOutputMaskUsed), IF(SurfaceOutputMaskEditable)},
    {RvoJobSetting_PointCloudOutput, toggle, VALUE(PointCloudOutputUsed), IF(PointCloudOutputEditable)},
    {RvoJobSetting_MeshOutput, toggle, VALUE(MeshOutputUsed), IF(MeshOutputEditable)},
    {RvoJobSetting_GenericOutput, toggle, VALUE(GenericOutputUsed), IF(GenericOutputEditable)},
    {RvoJobSetting_SurfaceOutputTrans, toggle, VALUE(SurfaceOutputTransUsed), IF(SurfaceOutputTransEditable)},
    {RvoJobSetting_TemplateOutput, toggle, VALUE(TemplateOutputUsed), IF(TemplateOutputEditable)},
    {RvoJobSetting_RobotScanMode, choice, EDIT(RobotScanMode, RobotScanModeEditable)},
    {RvoJobSetting_LiveFrameInputName, text,   VALUE(LiveFrameInputName), IF(RobotLiveFrameInputUsed),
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
    ROBOT_FRAME(RvoJobSetting_RobotStart, Start, ASK(robotScans(at.params, line) || robotScans(at.params, circle))),
    ROBOT_FRAME(RvoJobSetting_RobotCenter, Center, ASK(robotScans(at.params, circle))),
    ROBOT_FRAME(RvoJobSetting_RobotEnd, End, ASK(robotScans(at.params, line) || robotScans(at.params, circle))),
};

// ---- those that stand elsewhere in the list, or nowhere

constexpr JobSetting body[] = {
    {RvoJobSetting_CalibrationBodyType, choice, READ(RvoGlobalParams_CalibrationBodyType(at.params)),
     WRITE(RvoGlobalParams_SetCalibrationBodyType(at.params, value, RvoGlobalParams_CalibrationBodyTypeEditable(at.params))),
     ASK(RvoGlobalParams_CalibrationBodyTypeEditable(at.params) >= 1), ALWAYS, IF(CalibrationBodyTypeEditable)},
};
constexpr JobSetting usedTemplate[] = {
    {RvoJobSetting_BcdTemplateCoreName, text, READ(RvoGlobalParams_BcdTemplateCoreName(at.params)),
     WRITE(RvoGlobalParams_SetBcdTemplateCoreName(at.params, value, 1)), IF(UseTemplateFileName), NEVER},
};
constexpr JobSetting outputFile[] = {
    {RvoJobSetting_OutputFileDataName, text, VALUE(OutputFileDataName), IF(ExportFramesModeEditable), NEVER},
};
constexpr JobSetting view[] = {
    {RvoJobSetting_DisplayCoordX, length, VALUE(DisplayCoordX)}, {25, length, VALUE(DisplayCoordY)}, {26, length, VALUE(DisplayCoordZ)},
    {RvoJobSetting_DisplayCoordA, angle, VALUE(DisplayCoordA)}, {28, angle, VALUE(DisplayCoordB)}, {29, angle, VALUE(DisplayCoordC)},
    {RvoJobSetting_DisplayZoom, number, VALUE(DisplayZoom)},
    {RvoJobSetting_WorkingScaleZ, length, READ(RvoGlobalParams_WorkingScale(at.params).z), WRITE(RvoGlobalParams_SetWorkingScaleZ(at.params, value))},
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

constinit const SettingTable unitSettings = {RvoSettingGroup_Units, units, showUnit};
constinit const SettingTable filterSettings = {RvoSettingGroup_Filters, filters, nullptr};
constinit const SettingTable simulatorSettings = {RvoSettingGroup_Simulator, simulator, nullptr};
constinit const SettingTable polynomialSettings = {RvoSettingGroup_Polynomials, polynomial, showPolynomial};
constinit const SettingTable coefficientSettings = {RvoSettingGroup_Polynomials, coefficients, nullptr};
constinit const SettingTable processingSettings = {RvoSettingGroup_Job, processing, showJobSetting};
constinit const SettingTable ownMeshSetting = {RvoSettingGroup_Job, ownMesh, showJobSetting};
constinit const SettingTable jobSettings = {RvoSettingGroup_Job, job, showJobSetting};
constinit const SettingTable robotSettings = {RvoSettingGroup_Job, robot, showJobSetting};
constinit const SettingTable bodyChoice = {RvoSettingGroup_Job, body, showJobSetting};
constinit const SettingTable templateName = {RvoSettingGroup_Job, usedTemplate, showJobSetting};
constinit const SettingTable outputFileName = {RvoSettingGroup_Job, outputFile, showJobSetting};
constinit const SettingTable viewSettings = {RvoSettingGroup_Job, view, showJobSetting};
