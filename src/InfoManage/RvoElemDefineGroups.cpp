// Settings of the job as a whole: units, filters of the input, input files, recording, and the simulator.
#include "InfoManage/RvoElemDefineTables.h"

namespace {

// clang-format off
// The options of each RvoUnitSlot begin with the first of its unit codes.
constexpr Setting units[] = {
    {{0}, "Demensionless Units", none, {{"Unknow", "To be Defined", "Constant", "%", "pts"}},
     "DemensionlessUnits"},
    {{1}, "Length Units", none, {{"mm", "cm", "dm", "m", "um"}, 10}, "LengthUnits"},
    {{2}, "Area Units", none, {{"mm2", "cm2", "dm2", "m2", "um2"}, 20}, "AreaUnits"},
    {{3}, "Volume Units", none, {{"mm3", "cm3", "dm3", "m3", "um3"}, 30}, "VolumeUnits"},
    {{4}, "Angle Units", none, {{"deg", "rad"}, 40}, "AngleUnits"},
    {{5}, "Time Units", none, {{"ms", "us", "sec", "min", "h", "day"}, 50}, "TimeUnits"},
};

constexpr Setting filters[] = {
    {{0}, "Smoothing", none, {}, "PerformSmoothing"},
    {{1}, "Smooth Window", points, numbers(1, 10), "SmoothWindow"},
    {{3}, "Fill Gaps", none, {}, "FillGaps"},
    {{4}, "Gaps Width", points, numbers(1, 10), "GapWindow"},
    {{5}, "Outlier Removal", none, {}, "EliminateOutlier"},
    {{6}, "Outlier Width", points, numbers(1, 10), "OutlierWindow"},
    {{7}, "Outlier Amplitude", given, {}, "OutlierAmplutude"},
};

constexpr Setting inputFiles[] = {
    {{0}, "External Files", none, {{}, -1}, "InputFileNameList"},
    {{2}, "Frame Number", none, {}, "FrameNumber"},
    {{3}, "Unit Scaling Factor", given, {}, "ReferenceDistance"},
    {{4}, "Invers Heightmap", none, {}, "InversHeightMap"},
    {{10}, "Group Name", none, {{}, -1}, "InputDirNameList"},
};

constexpr Setting recordings[] = {
    {{13}, "Save Surface to Disk", none, {}, "ProfileSaveToDisk"},
};

constexpr Setting simulations[] = {
    {{0}, "Profile Resolution", given, {}, "ProfileResolution"},
    {{1}, "Motion Step", given, {}, "MotionStep"},
    {{2}, "Image Width", points, {}, "ImageWidth"},
    {{3}, "Image Length", points, {}, "ImageLength"},
    {{4}, "Source Surface Type", none, surfaceSources, "SourceSurfaceType"},
    {{5}, "Simulator Noise", given, {}, "SimulatorNoise"},
    {{6}, "Scale up/down", none, {}, "BodyScaling"},
    {{7}, "Export Sensor View", none, {}, "ExportSensorView"},
    {{8}, "Save zDat file to disk", none, {}, "SavezDatFileToDisk"},
    {{9}, "Option", none, {{"Use Current Settings", "Load From an XML File", "Store To an XML File"}},
     "SettingOption"},
    {{10}, "Center X", given, {}, "simulatorCenterX"},
    {{11}, "Center Y", given, {}, "simulatorCenterY"},
    {{12}, "Center Z", given, {}, "simulatorCenterZ"},
    {{13}, "Tilt Angle", given, {}, "simulatorTiledAngle"},
    {{14}, "Direction Angle", given, {}, "simulatorDirectionAngle"},
    {{15}, "Rotation Angle", given, {}, "simulatorRotationAngle"},
    {{16}, "Sensor Misalignment", given, {}, "SensorMisalignment"},
    {{17}, "Displacement Error", given, {}, "SensorDisplacementError"},
    {{20}, "Reset Alignment", none, {}, "ResetCalibration"},
    {{21}, "Simulator Parameters", none, {}, "SimulatorParameters"},
    {{22}, "Checkerboard Spacing", given, {}, "CheckerboardSpacing"},
};

// clang-format on

constexpr SettingGroup filter = {-2, filters}, input = {-3, inputFiles}, recording = {-4, recordings},
                       simulator = {-5, simulations};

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
SHOW_IF_VISIBLE(ResetCalibration, showSwitch, simulator, 20)
SHOW_IF_VISIBLE(DisplySimulatorParams, showSwitch, simulator, 21)
SHOW_IN_UNIT(SimulationCheckerBoardSpacing, simulator, 22)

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

// Leaves it to the caller whether the host sees it.
zResult RvoElemDefine_SetEditUnit(RvoElemDefine* definition, z32s slot, z32s code) {
    CHECK(definition);
    RvoElemDefineParams& block = definition->block;
    block.Key = -1;
    block.Ident = slot;
    block.Optional = 1;
    const Setting& setting = settingFor(units, slot);
    TRY(setTexts(*definition, setting.name, setting.label));
    return setChoice(*definition, code, none, setting.options);
}
