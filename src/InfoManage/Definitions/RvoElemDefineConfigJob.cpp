// Settings of the whole job, its input features, and the lists of options that the host shows outside a job.
#include "InfoManage/Definitions/RvoElemDefineTables.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <algorithm>

namespace {

enum StandingOptions : z32u {
    standingUnits = 5,
    standingBodies = 11,
    standingModels = 13,
    standingCount = 19
};

constexpr z32s mostThreads = 32;
constexpr z32s mostCommonExports = 19; // up to here it is a count of options, behind a command

// clang-format off
constexpr Setting meshProjectionSwitches[] = {{{RvoJobSetting_SurfaceOutputCorr}, "Back Surface"}, {{RvoJobSetting_SurfaceOutputTrans}, "Front Surface"}};

// Those that no job has in its list.
constexpr Setting choices[] = {
    {{RvoJobSetting_ExportBitmap}, "Export Bitmap", none,
     {{"Not used", "Surface Variation", "Template Surface", "Measured Surface"}}},
    {{RvoJobSetting_InternalInput}, "Internal Input"},
};

// By the command of the job.
constexpr Setting exports[] = {
    {{range(-0x7FFFFFFF, mostCommonExports)}, "Export Surface"},
    {{RvoCommand_SurfaceRoughness, RvoCommand_WireRoughness}, "Management Settings", none,
     {{{"Not Used", 0}, {"Export Parameters", 10}, {"Delete Export File", 11}}}},
    {{RvoCommand_ProfileRoughness}, "Management Settings", none, {{{"Not Used", 0}}}},
    {{RvoCommand_AssemblyAlign, RvoCommand_AssemblyAlignExternal, RvoCommand_AssemblyTransform,
      RvoCommand_PlaneLineTransform, RvoCommand_PlaneLineTransformMulti},
     "Export Surface", none, {{{"Not Used", 0}, {"Input to pcfs", 1}}}},
    {{RvoCommand_ImportTransform}, "Export Surface", none,
     {{{"Not Used", 0}, {"Input to omc", 2}, {"Input to pcfs", 17}, {"Input to hmfs", 16},
       {"Input to arrayed Surface", 18}}}},
};

// Codes are an RvoCalibrationBodyType.
constexpr SettingOptions bodies = {
    {{"Square Bar", 1}, {"Cylinder", 2}, {"Sphere", 3}, {"Cone", 4}, {"Pyramid", 5}, {"Ball Bar", 6},
     {"Six sided Pyramid", 7}, {"Pyramid around Cylinder", 8}, {"Convex Cone Body", 9},
     {"Concave Cone Body", 10}, {"Double Pyramid", 11}, {"Wedge Pyramid", 12}, {"Grid Pyramid", 13},
     {"Checkerboard", 14}, {"Roughness Standard", 15}, {"Grid Ball", 16}, {"Sphere Array Plate", 17},
     {"Inclined Side Pyramid", 18}, {"Polygon Bar + Ball", 20}, {"Square Bar + Balls", 21},
     {"Folding Checkerboard", 22}}};

struct FeatureKind {
    const char* word;
    z32s type;
};
constexpr FeatureKind featureKinds[] = {{"Point", 513}, {"Line", 514}, {"Circle", 515}, {"Plane", 516}};

// The first five are the units of each RvoUnitSlot from the lengths on.
constexpr Setting standingOptions[] = {
    {{5}, "Source Type", none,
     {{"No Input Data", "Range Data", "Uniformly-Spaced Profile", "Profile Point Cloud",
       "Uniformly-Spaced Heightmap", "Surface point cloud", "Unmerged Point Cloud", "Video Data"}},
     "SourceType"},
    {{6}, "Source Mode", none,
     {{"Top", "Bottom", "Top left", "Top right", "Top and bottom", "Left and right"}}, "SourceMode"},
    {{7}, "Orientation", none, orientations, "PerformOrientation"},
    {{8}, "Resolution Mode", none, resolutionModes, "BaseScalingMode"},
    {{9}, "FeatureData", none, {{"Point", "Line", "Circle", "Plane"}}, "FeatureData"},
    {{10}, "Surface Output Mode", none,
     {{"Processed Height Map", "Difference Height Map", "Geometric Height Map", "Transformed Height Map",
       "Processed Point Cloud", "Transformed Point Cloud", "Mask Image"}}, "SurfaceOutputMode"},
    {{standingBodies}, "Alignment Target", none, {{"Not Used"}}, "CalibrationBody"},
    {{12}, "Optimize Network", none, networkOptimizations, "OptimizeNetwork"},
    {{standingModels}, "Sensor Type", none, {}, "SensorType"},
    {{14}, "Tramsform Mode", none, transformModes, "TramsformMode"},
    {{15}, "Tramsform Mode", none, streamSources, "TramsformMode"},
    {{16}, "Source Surface Type", none, surfaceSources, "SourceSurfaceType"},
    {{17}, "Debug Mode", none, surfaceExports, "DebugMode"},
    {{18}, "Language Mode", none,
     {{"English", "German", "French", "Italian", "Spanish", "Portuguese", "Russian", "Chinese(Simplified)",
       "Chinese(traditional)", "Japanese", "Korean"}}, "Language"},
};
// clang-format on

constexpr const char* jobWord = "GlobalConfig";

zResult addExports(RvoElemDefine& definition, z32s commandOrCount) {
    const Setting& row = settingFor(exports, commandOrCount);
    TRY(setTexts(definition, nullptr, row.label));
    TRY(startCodes(definition));
    if (commandOrCount > mostCommonExports) return addOptions(definition, row.options);
    for (z32s code = 0; code < std::min(commandOrCount, z32s(surfaceExports.list.size())); ++code)
        TRY(addOption(definition, surfaceExports.list.begin()[code].label, code));
    return 1;
}

// The numbers from the offset to `last`.
zResult addCounts(RvoElemDefine& definition, const SettingOptions& options, z32s last) {
    const z32s count = std::min(last, 0xFFFF) + 1 - options.offset;
    return RvoElemDefine_AddCountOptions(&definition, options.word, count, 0);
}

// The position of a model is its code.
zResult addAllModels(RvoElemDefine& definition) {
    const z32s last = RvoGeomCommon_SensorMode(1);
    for (z32s code = 0; code <= last; ++code) TRY(addSensorModel(definition, RvoGeomCommon_SensorType(code)));
    return 1;
}

zResult addAllBodies(RvoElemDefine& definition) {
    for (const SettingOption& body : bodies.list)
        if (body.code != RvoCalibrationBodyType_CubeSpheres) TRY(addOption(definition, body.label));
    return 1;
}

}

zResult RvoElemDefine_SetGlobalConfigString(RvoElemDefine* definition, const char* text, z32s ident,
                                            z32s visible, z32s) {
    return showText(definition, {RvoSettingGroup_Job}, ident, text, visible);
}

zResult RvoElemDefine_SetGlobalConfigBool(RvoElemDefine* definition, z32s value, z32s ident, z32s visible,
                                          z32s mode) {
    TRY(showSwitch(definition, {RvoSettingGroup_Job, {}, jobWord}, ident, value, visible));
    if (mode != RvoCommand_MeshProjection) return 1;
    return setTexts(*definition, nullptr, settingFor(meshProjectionSwitches, ident).label);
}

zResult RvoElemDefine_SetGlobalConfigFloat(RvoElemDefine* definition, z64f value, z32s ident, z32s unit,
                                           z32s visible) {
    return showConverted(definition, {RvoSettingGroup_Job, {}, jobWord}, ident, value, unit, visible);
}

zResult RvoElemDefine_SetGlobalConfigInt(RvoElemDefine* definition, z32s value, z32s extra, z32s ident,
                                         z32s visible) {
    if (ident == RvoJobSetting_JobQueueCount) value = std::min(value, mostThreads);
    if (ident == RvoJobSetting_RotationMode && value == 8) value = 1;
    TRY(showChoice(definition, {RvoSettingGroup_Job, choices, jobWord}, ident, value, visible));
    switch (ident) {
    case RvoJobSetting_ActiveSensor:
        return RvoElemDefine_AddSelectionOptions(definition, "Sensor", extra);
    case RvoJobSetting_ResampleMode:
        return extra > 0 ? addOption(*definition, "Customized") : 1;
    case RvoJobSetting_DebugMode:
        return addExports(*definition, extra);
    case RvoJobSetting_CalibrationBodyType:
        return addOffered(*definition, bodies, extra, 1);
    }
    const JobSetting* row = findSetting(RvoSettingGroup_Job, ident);
    const SettingOptions options = row ? row->kind.options : SettingOptions();
    return options.word
               ? addCounts(*definition, options, ident == RvoJobSetting_JobQueueCount ? mostThreads : extra)
               : 1;
}

// The type of the entry says what the feature is.
zResult RvoElemDefine_SetGlobalInputFeature(RvoElemDefine* definition, z32s index, z32s count, z32s kind,
                                            z32s visible) {
    CHECK(definition);
    RvoElemDefineParams& block = definition->block;
    setPlace(*definition, RvoSettingGroup_Job, kind, visible);
    block.Unit = none;
    block.Type = RvoDefineType_Bool;
    zText32 number = "";
    if (count > 1) TRY(zStrPrintf(number, sizeof number, "%d", index + 1));
    TRY(zStrPrintf(block.Name, sizeof block.Name, "%s%d%s%s", jobWord, kind, count > 1 ? "_" : "", number));
    if (kind < 0 || kind >= z32s(std::size(featureKinds)))
        return RvoElemDefine_SetLabel(definition, block.Name);
    const FeatureKind& feature = featureKinds[kind];
    block.Type = feature.type;
    return zStrPrintf(block.Label, sizeof block.Label, "Input %s%s", feature.word, number);
}

// Leaves the mode as it is.
zResult RvoElemDefine_SetExternalOption(RvoElemDefine* definition, z32u ident) {
    CHECK(definition);
    if (ident < standingUnits) {
        const z32s slot = z32s(ident) + 1;
        TRY(RvoElemDefine_SetEditUnit(definition, slot, 10 * slot));
    } else if (ident < standingCount) {
        const Setting& setting = settingFor(standingOptions, z32s(ident));
        TRY(setTexts(*definition, setting.name, setting.label));
        TRY(addOptions(*definition, setting.options));
        if (ident == standingBodies) TRY(addAllBodies(*definition));
        if (ident == standingModels) TRY(addAllModels(*definition));
    }
    RvoElemDefineParams& block = definition->block;
    block.Key = RvoSettingGroup_External;
    block.Ident = z32s(ident);
    block.Optional = 1;
    block.Visible = 1;
    block.Type = RvoDefineType_Int;
    return 1;
}
