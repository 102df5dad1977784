// Measures with a ready-made job, found by its label.
//
//   tasks                    lists the tasks
//   tasks sphere             shows the settings of the first task with that word, and measures a ball
//   tasks sphere FILE.omc    measures a height map from a file
#include "SxlLib.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <vector>

static void check(zResult status, const char* step, RvoElement* job = nullptr) {
    if (status == 1) return;
    std::fprintf(stderr, "%s failed (%d). %s\n", step, status,
                 job ? RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)) : "");
    std::exit(1);
}

static bool contains(const char* text, const char* word) {
    const auto same = [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); };
    return std::search(text, text + std::strlen(text), word, word + std::strlen(word), same) !=
           text + std::strlen(text);
}

// The first task whose label has the word; without a word all are listed.
static RvoElement* findTask(const char* word) {
    for (z32s command = RvoCommand_FeatureMatching; command <= RvoCommand_PolynomialFit; ++command) {
        RvoElement* job = nullptr;
        check(RvoElement_Construct(&job, nullptr), "Making a job");
        if (RvoElement_CreateBuildInTree(job, command)) {
            const char* label = RvoGlobalParams_AppLabel(RvoElement_GlobalParams(job));
            if (!word || contains(label, word)) std::printf("%d  %s\n", command, label);
            if (word && contains(label, word)) return job;
        }
        xzObject_DestroyImpl(job);
    }
    return nullptr;
}

// Some numbers stand for choices, which have labels.
static void printChoice(RvoElemDefine* setting) {
    const z32s value = RvoElemDefine_IntValue(setting);
    const zArrayList *labels = RvoElemDefine_OptionsInt(setting),
                     *numbers = RvoElemDefine_OptionsNumber(setting);
    for (int i = 0; i < zArrayList_Count(labels); ++i) {
        const void* number = zArrayList_Item(numbers, i);
        if (value != (number ? *static_cast<const z32s*>(number) : i)) continue;
        std::printf("%s\n", static_cast<const char*>(zArrayList_Item(labels, i)));
        return;
    }
    std::printf("%d\n", value + RvoElemDefine_OptionOffset(setting));
}

// The job shows what its user may want to change, and nothing else. GetElement_SetDefineFloat and its like
// change a setting by the name in the first column; then RvoElement_UpdateInputs takes the change over.
static void printSettings(RvoElement* job) {
    for (int i = 0; i < GetElement_DefineCount(job); ++i) {
        RvoElemDefine* setting = GetElement_DefineItem(job, i);
        if (!RvoElemDefine_Visible(setting)) continue;
        std::printf("  %-24s %-32s ", RvoElemDefine_Name(setting), RvoElemDefine_Label(setting));
        switch (RvoElemDefine_Type(setting)) {
        case RvoDefineType_Float:
            std::printf("%g %s\n", RvoElemDefine_FloatValue(setting),
                        RVOElemUtilities_FeatureUnitLabel(RvoElemDefine_Unit(setting)));
            break;
        case RvoDefineType_Bool:
            std::printf(RvoElemDefine_BoolValue(setting) ? "on\n" : "off\n");
            break;
        case RvoDefineType_Region:
            std::printf("a box\n");
            break;
        default:
            printChoice(setting);
        }
    }
}

// A ball of 16 mm on a table.
static std::vector<z16s> scanBall(int columns, int rows, zPoint3d64f scale) {
    std::vector<z16s> heights(columns * rows);
    for (int i = 0; i < columns * rows; ++i) {
        const double r =
            std::hypot((i % columns - columns / 2) * scale.x, (i / columns - rows / 2) * scale.y);
        heights[i] = r < 8 ? z16s(std::lround((8 + std::sqrt(64 - r * r)) / scale.z)) : 0;
    }
    return heights;
}

int main(int count, char** arguments) {
    zAssembly* library = nullptr;
    check(SxlLib_Construct(&library), "Bringing the library up");
    RvoElement* job = findTask(count > 1 ? arguments[1] : nullptr);
    if (!job) {
        if (count > 1) std::printf("No task has \"%s\" in its label.\n", arguments[1]);
        xzObject_DestroyImpl(library);
        return count > 1;
    }

    RvoGlobalParams_SetStartProcessing(RvoElement_GlobalParams(job), 1, 1); // presses start
    check(RvoElement_CreatDescribeMap(job), "Listing the settings", job);
    check(RvoElement_UpdateInputs(job), "Hiding those that don't matter now", job);
    printSettings(job);

    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    const zPoint3d64f scale = {0.1, 0.1, 0.001};
    const int columns = 400, rows = 300;
    const std::vector<z16s> heights = scanBall(columns, rows, scale);
    if (count > 2) {
        RvoSurfaceOmc* map = nullptr;
        check(RvoSurfaceOmc_Load(&map, arguments[2]), "Reading the height map");
        check(RVOElementSurfaceData_CopyOmc(surface, map), "Taking the height map", job);
        xzObject_DestroyImpl(map);
    } else {
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, {0, 0, 0}, columns, rows, 0);
        check(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), "Taking the scan", job);
    }
    check(RvoElement_Apply(job), "Measuring", job);

    for (int i = 0; i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        if (!RvoElemFeature_IsUsed(feature)) continue;
        const char* name = RvoElemFeature_Name(feature);
        const double value = GetElement_FeatureValue(job, name);
        if (value == std::numeric_limits<double>::lowest())
            std::printf("%-34s not measured\n", RvoElemFeature_Label(feature));
        else
            std::printf("%-34s %.4f %s\n", RvoElemFeature_Label(feature), value,
                        GetElement_FeatureUnit(job, name));
    }
    std::printf("%s\n", RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)));
    xzObject_DestroyImpl(job);
    xzObject_DestroyImpl(library);
    return 0;
}
