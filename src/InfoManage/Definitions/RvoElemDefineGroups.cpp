// Settings of the job as a whole: units, filters of the input, input files, recording, the simulator, and the
// polynomials against distortion.
#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"

namespace {

// clang-format off
// The units of lengths, angles and so on stand with the job's settings.
constexpr Setting plainUnits = {
    {}, "Demensionless Units", none, {{"Unknow", "To be Defined", "Constant", "%", "pts"}}, "DemensionlessUnits"};

constexpr Setting inputFiles[] = {
    {{0}, "External Files", none, {{}, -1}, "InputFileNameList"},
    {{2}, "Frame Number", none, {}, "FrameNumber"},
    {{3}, "Unit Scaling Factor", given, {}, "ReferenceDistance"},
    {{4}, "Invers Heightmap", none, {}, "InversHeightMap"},
    {{5}, "Template File", none, {{}, -1}, "TemplateFileNameList"},
    {{6}, "Initialization File", none, {{}, -1}, "CalibrationFileNameList"},
    {{10}, "Group Name", none, {{}, -1}, "InputDirNameList"},
    {{11}, "File Number", none, {}, "FileNumber"},
};
constexpr z32s inputFileName = 1;
constexpr Setting inputTexts[] = {
    {{inputFileName}, "Input FileName", none, {}, "InputFileName"},
    {{9}, "Alignment Status", none, {}, "CalibDateTime"},
};

constexpr Setting recordings[] = {
    {{1}, "X Movement", given, {}, "ProfileXDistance"},
    {{8}, "Scanning Mode", none, scanDirections, "ProfileScanningMode"},
    {{13}, "Save Surface to Disk", none, {}, "ProfileSaveToDisk"},
};

// In front of the ident of a coefficient.
constexpr Setting coefficientWords[] = {
    {{7}, "PolynomialCmX"}, {{8}, "PolynomialCmY"}, {{9}, "PolynomialCmZ"},
    {{10}, "PolynomialMcX"}, {{11}, "PolynomialMcY"}, {{12}, "PolynomialMcZ"},
    {{}, "PolynomialCoeff"},
};

// clang-format on

constexpr SettingGroup filter = {RvoSettingGroup_Filters}, input = {RvoSettingGroup_InputFiles, inputFiles},
                       recording = {RvoSettingGroup_Recording, recordings},
                       simulator = {RvoSettingGroup_Simulator};

// 21 times the setting, plus the number of the coefficient in its set.
SettingIdent polynomialIdent(z32s setting, z32s coefficient) {
    return {z64s(setting) * 21 + coefficient, setting};
}

}

// Builders of settings that are always shown, of those that may be hidden, and of numbers in a unit.
#define SHOW(Builder, show, group, ident)                                                                    \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, z32s value) {                              \
        return show(definition, group, ident, value);                                                        \
    }
#define SHOW_IF_VISIBLE(Builder, show, group, ident)                                                         \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, z32s value, z32s visible) {                \
        return show(definition, group, ident, value, visible);                                               \
    }
#define SHOW_IN_UNIT(Builder, group, ident, ...)                                                             \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, z64f value,                                \
                                       z32s unit __VA_OPT__(, ) __VA_ARGS__) {                               \
        return showNumber(definition, group, ident, value, unit);                                            \
    }

SHOW(FilteringUseSmmoth, showSwitch, filter, 0)
SHOW_IF_VISIBLE(FilteringSmmothWindow, showChoice, filter, 1)
SHOW(FilteringFillGaps, showSwitch, filter, 3)
SHOW_IF_VISIBLE(FilteringGapsWindow, showChoice, filter, 4)
SHOW(FilteringUseOutlier, showSwitch, filter, 5)
SHOW_IF_VISIBLE(FilteringOutlierWindow, showChoice, filter, 6)

SHOW_IN_UNIT(DistanceOffset, input, 3)
SHOW(InputFileUseInvers, showSwitch, input, 4)
SHOW_IF_VISIBLE(TemplateFileNameList, showChoice, input, 5)
SHOW_IF_VISIBLE(CalibrationFileNameList, showChoice, input, 6)
SHOW_IF_VISIBLE(DirFileCount, showChoice, input, 11)

SHOW_IF_VISIBLE(ProfileRecordingScanningMode, showChoice, recording, 8)
SHOW_IF_VISIBLE(ProfileRecordingStoreFile, showSwitch, recording, 13)

SHOW_IN_UNIT(SimulatorInputPixelPitch, simulator, 0)
SHOW_IN_UNIT(SimulatorInputStepY, simulator, 1)
SHOW(InputSizeX, showChoice, simulator, 2)
SHOW(InputSizeY, showChoice, simulator, 3)
SHOW(InputSourceType, showChoice, simulator, 4)
SHOW_IN_UNIT(SimulationNoiseLevel, simulator, 5)
SHOW(SimulationInputSensorView, showSwitch, simulator, 7)
SHOW(SimulationOutputZdatFile, showSwitch, simulator, 8)
SHOW(SimulationSettingOption, showChoice, simulator, 9)
SHOW_IN_UNIT(SimulationCoordinateX, simulator, 10)
SHOW_IN_UNIT(SimulationCoordinateY, simulator, 11)
SHOW_IN_UNIT(SimulationCoordinateZ, simulator, 12)
SHOW_IN_UNIT(SimulationCoordinateA, simulator, 13)
SHOW_IN_UNIT(SimulationCoordinateB, simulator, 14)
SHOW_IN_UNIT(SimulationCoordinateC, simulator, 15)
SHOW_IN_UNIT(SensorMisalignment, simulator, 16, z32s)
SHOW_IN_UNIT(SensorDisplacementError, simulator, 17, z32s)
SHOW_IN_UNIT(SimulationAxisErrorA, simulator, 18)
SHOW_IN_UNIT(SimulationAxisErrorB, simulator, 19)
SHOW_IF_VISIBLE(ResetCalibration, showSwitch, simulator, 20)
SHOW_IF_VISIBLE(DisplySimulatorParams, showSwitch, simulator, 21)
SHOW_IN_UNIT(SimulationCheckerBoardSpacing, simulator, 22)
SHOW(SimulationCheckerBoardUsed, showSwitch, simulator, 23)
SHOW(SimulationBottomPlaneUsed, showSwitch, simulator, 24)
SHOW_IN_UNIT(SimulationBottomPlaneWidth, simulator, 25)
SHOW_IN_UNIT(SimulationBottomPlaneLength, simulator, 26)
SHOW(SimulationExportFramesMode, showChoice, simulator, 27)

zResult RvoElemDefine_SetSimulationBodyScaling(RvoElemDefine* definition, z64f value) {
    return showNumber(definition, simulator, 6, value, none);
}

zResult RvoElemDefine_SetFilteringOutlierAmplitude(RvoElemDefine* definition, z64f value, z32s unit,
                                                   z32s visible) {
    return showNumber(definition, filter, 7, value, unit, visible);
}

zResult RvoElemDefine_SetInputFileNameList(RvoElemDefine* definition, z32s index, z32s fileMode,
                                           z32s visible) {
    TRY(showChoice(definition, input, 0, index, visible));
    constexpr z32s corrections = 2;
    return fileMode == corrections ? RvoElemDefine_SetLabel(definition, "CMM Correction File") : 1;
}

zResult RvoElemDefine_SetInputFileFrameIndex(RvoElemDefine* definition, z32s index) {
    return showChoice(definition, input, 2, index, 0);
}

zResult RvoElemDefine_SetInputDirNameList(RvoElemDefine* definition, z32s index, z32s, z32s visible) {
    return showChoice(definition, input, 10, index, visible);
}

// The name of the input file is never shown.
zResult RvoElemDefine_SetInputFileParamsString(RvoElemDefine* definition, const char* text, z32s ident,
                                               z32s visible) {
    TRY(showText(definition, {input.key, inputTexts}, ident, text, visible));
    RvoElemDefineParams& block = definition->block;
    block.Unit = none;
    if (ident != inputFileName) return 1;
    block.Visible = 0;
    block.Mode = RvoEditSlot_Offered;
    return 1;
}

zResult RvoElemDefine_SetAxisStep(RvoElemDefine* definition, z64f value, z32s unit, z32s visible) {
    return showNumber(definition, recording, 1, value, unit, visible);
}

zResult RvoElemDefine_SetPolynomialParamsBool(RvoElemDefine* definition, z32s value, z32s setting,
                                              z32s visible) {
    return showSwitch(definition, {RvoSettingGroup_Polynomials}, polynomialIdent(setting, 0), value, visible);
}

zResult RvoElemDefine_SetPolynomialParamsInt(RvoElemDefine* definition, z32s value, z32s setting, z32s index,
                                             z32s visible) {
    return showChoice(definition, {RvoSettingGroup_Polynomials}, polynomialIdent(setting, index), value,
                      visible);
}

zResult RvoElemDefine_SetPolynomialParamsFloat(RvoElemDefine* definition, z64f value, z32s setting, z32s unit,
                                               z32s index, z32s visible) {
    const char* word = settingFor(coefficientWords, setting).label;
    return showConverted(definition, {RvoSettingGroup_Polynomials, {}, word}, polynomialIdent(setting, index),
                         value, unit, visible);
}

// Leaves it to the caller whether the host sees it.
zResult RvoElemDefine_SetEditUnit(RvoElemDefine* definition, z32s slot, z32s code) {
    CHECK(definition);
    RvoElemDefineParams& block = definition->block;
    block.Key = RvoSettingGroup_Units;
    block.Ident = slot;
    block.Optional = 1;
    const JobSetting* row = findSetting(RvoSettingGroup_Units, slot);
    if (!row && slot != 0) return setChoice(*definition, code);
    TRY(setTexts(*definition, row ? row->kind.name : plainUnits.name, row ? row->label : plainUnits.label));
    return setChoice(*definition, code, none, row ? row->kind.options : plainUnits.options);
}
