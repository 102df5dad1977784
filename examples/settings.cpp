// What a user interface does: offers the ready-made tasks, shows the settings of one and changes them,
// measures, stores the job and loads it again. A job of your own lists its settings after
// RvoElement_CreatDescribeMap and RvoElement_UpdateInputs, also once it was loaded.
//
//   settings                  the whole way, with the flatness of a face
//   settings WORD             shows the settings of the first task that has this word in its label
//   settings WORD FILE.omc    and what it measures on a height map
#include "Example.h"

#include <algorithm>
#include <cctype>
#include <string>

static bool contains(const std::string& text, const std::string& word) {
    const auto same = [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); };
    return std::search(text.begin(), text.end(), word.begin(), word.end(), same) != text.end();
}

// Lists the tasks, and gives the first one with that word.
static RvoCommand findTask(const std::string& word) {
    RvoCommand found = 0;
    for (RvoCommand command = RvoCommand_FeatureMatching; command <= RvoCommand_PolynomialFit; ++command) {
        const Object job(RvoElement_Construct);
        if (!RvoElement_CreateBuildInTree(job, command)) continue; // a number without a task
        const char* label = RvoGlobalParams_AppLabel(RvoElement_GlobalParams(job));
        std::printf("%d  %s\n", command, label);
        if (!found && contains(label, word)) found = command;
    }
    return found;
}

static std::string valueOf(RvoElemDefine* setting) {
    char text[80] = "a box";
    switch (RvoElemDefine_Type(setting)) {
    case RvoDefineType_Float:
        std::snprintf(text, sizeof text, "%g %s", RvoElemDefine_FloatValue(setting),
                      RVOElemUtilities_FeatureUnitLabel(RvoElemDefine_Unit(setting)));
        break;
    case RvoDefineType_Bool:
        return RvoElemDefine_BoolValue(setting) ? "on" : "off";
    case RvoDefineType_Text:
        return RvoElemDefine_StringValue(setting);
    case RvoDefineType_Region:
        break;
    default: // a number, or a choice by the number of its option
        std::snprintf(text, sizeof text, "%d",
                      RvoElemDefine_IntValue(setting) + RvoElemDefine_OptionOffset(setting));
    }
    return text;
}

// The job offers what its user may want to change. Some settings appear once another one asks for them.
static void printSettings(RvoElement* job) {
    for (int i = 0; i < GetElement_DefineCount(job); ++i) {
        RvoElemDefine* setting = GetElement_DefineItem(job, i);
        if (!RvoElemDefine_Visible(setting)) continue;
        std::printf("  %-24s %-32s %s", RvoElemDefine_Name(setting), RvoElemDefine_Label(setting),
                    valueOf(setting).c_str());
        const zArrayList *labels = RvoElemDefine_OptionsInt(setting),
                         *numbers = RvoElemDefine_OptionsNumber(setting);
        for (int k = 0; k < zArrayList_Count(labels); ++k) {
            const void* number = zArrayList_Item(numbers, k); // some options have numbers of their own
            std::printf("%s%d: %s", k ? ", " : "   of ",
                        (number ? *static_cast<const z32s*>(number) : k) +
                            RvoElemDefine_OptionOffset(setting),
                        static_cast<const char*>(zArrayList_Item(labels, k)));
        }
        std::printf("\n");
    }
}

// ---- the whole way

static double face(double x, double y) { return 0.02 * std::sin(x) + 0.01 * y; }

static void printValues(RvoElement* job) {
    for (int i = 0; i < GetElement_FeatureCount(job); ++i) {
        RvoElemFeature* feature = GetElement_FeatureItem(job, i);
        if (!RvoElemFeature_IsMeasured(feature)) continue;
        const char* name = RvoElemFeature_Name(feature);
        std::printf("%-28s %10.4f %s\n", RvoElemFeature_Label(feature), GetElement_FeatureValue(job, name),
                    GetElement_FeatureUnit(job, name));
    }
    std::printf("%s\n", RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)));
}

int main(int count, char** arguments) {
    const Library library;
    const RvoCommand task = findTask(count > 1 ? arguments[1] : "flatness");
    check(task != 0, "Finding a task with that word");
    const Object job(RvoElement_Construct);
    makeTask(job, task);
    std::printf("\nSettings of %d:\n", task);
    printSettings(job);
    if (count > 2) {
        RvoSurfaceOmc* map = nullptr;
        check(RvoSurfaceOmc_Load(&map, arguments[2]), "Reading the height map");
        check(RVOElementSurfaceData_CopyOmc(RvoElement_SurfaceData(job), map), "Taking it", job);
        xzObject_DestroyImpl(map);
        check(RvoElement_Apply(job), "Measuring", job);
        printValues(job);
    }
    if (count > 1) return 0;

    // Ticking a box shows the settings behind it.
    check(GetElement_SetDefineBoolean(job, "Plane_1Edit", 1), "Ticking \"Plane Parameters\"");
    // All that is seen: a table beside the face, too.
    check(GetElement_SetDefineInt(job, "Plane_1DetectionMode", 4), "Choosing \"Using all points\"");
    check(RvoElement_UpdateInputs(job), "Taking the changes over", job);
    std::printf("\nChanged:\n");
    printSettings(job);

    const Scan scan = scanOf(face, {.noise = 0});
    measure(job, scan);
    printValues(job);
    measured(job, "Flatness", 0.04, 0.001);

    check(RvoElement_StoreJobFileOnly(job, "flatness.job"), "Storing the job", job);
    const Object again(RvoElement_Construct);
    check(RvoElement_LoadConfigration(again, "flatness.job"), "Loading the job", again);
    measure(again, scan);
    std::printf("The same job from flatness.job:\n");
    measured(again, "Flatness", 0.04, 0.001);
    return 0;
}
