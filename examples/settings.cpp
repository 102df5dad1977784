// What a user interface does all day: shows the settings of a job, changes some, runs it and stores it.
#include "SxlLib.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

static void check(zResult status, const char* step, RvoElement* job = nullptr) {
    if (status == 1) return;
    std::fprintf(stderr, "%s failed (%d). %s\n", step, status,
                 job ? RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)) : "");
    std::exit(1);
}

// A setting is shown only when the job's maker has offered it: the last argument of most setters.
static void defineJob(RvoElement* job) {
    RvoGlobalParams* settings = RvoElement_GlobalParams(job);
    RvoGlobalParams_SetSensorCount(settings, 1);
    RvoGlobalParams_SetFrameCount(settings, 1, 1, 0);

    RvoPlaneParams* planes = nullptr;
    check(RvoPlaneParams_Construct(&planes, nullptr), "Making the planes' settings");
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetTolerance(planes, 0.2, 1);
    RvoPlaneParams_SetDetectionMode(planes, 0, 1);
    RvoPlaneParams_SetTrimBorder(planes, 0, 1);
    RvoPlaneParams_SetOutputFlatness(planes, 1);
    RvoPlaneParams_SetUseEditBox(planes, 0); // else these are hidden until the user ticks "Plane Parameters"
    check(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), "Adding a plane", job);
    xzObject_DestroyImpl(planes);
    check(RvoElement_CreatDescribeMap(job), "Listing the settings", job);
    check(RvoElement_UpdateInputs(job), "Hiding those that don't matter now", job);
}

// ---- the list

static void printValue(RvoElemDefine* setting) {
    switch (RvoElemDefine_Type(setting)) {
    case RvoDefineType_Float:
        std::printf("%g %s", RvoElemDefine_FloatValue(setting),
                    RVOElemUtilities_FeatureUnitLabel(RvoElemDefine_Unit(setting)));
        break;
    case RvoDefineType_Bool:
        std::printf(RvoElemDefine_BoolValue(setting) ? "on" : "off");
        break;
    case RvoDefineType_Text:
        std::printf("\"%s\"", RvoElemDefine_StringValue(setting));
        break;
    case RvoDefineType_Region: {
        const RvoRegion3d box = RvoElemDefine_Reg3dValue(setting);
        std::printf("%g x %g x %g mm", box.size.x, box.size.y, box.size.z);
        break;
    }
    default:
        std::printf("%d", RvoElemDefine_IntValue(setting) + RvoElemDefine_OptionOffset(setting));
    }
}

static void printSettings(RvoElement* job) {
    for (int i = 0; i < GetElement_DefineCount(job); ++i) {
        RvoElemDefine* setting = GetElement_DefineItem(job, i);
        if (!RvoElemDefine_Visible(setting)) continue;
        std::printf("%-24s %-28s ", RvoElemDefine_Name(setting), RvoElemDefine_Label(setting));
        printValue(setting);

        // Choices have labels, and sometimes numbers of their own.
        const zArrayList *labels = RvoElemDefine_OptionsInt(setting),
                         *numbers = RvoElemDefine_OptionsNumber(setting);
        for (int k = 0; k < zArrayList_Count(labels); ++k) {
            const void* number = zArrayList_Item(numbers, k);
            std::printf("%s%d: %s", k ? ", " : "   of ",
                        (number ? *static_cast<const z32s*>(number) : k) +
                            RvoElemDefine_OptionOffset(setting),
                        static_cast<const char*>(zArrayList_Item(labels, k)));
        }
        std::printf("\n");
    }
}

// ---- the whole way

int main() {
    zAssembly* library = nullptr;
    check(SxlLib_Construct(&library), "Bringing the library up");
    RvoElement* job = nullptr;
    check(RvoElement_Construct(&job, nullptr), "Making a job");
    defineJob(job);
    printSettings(job);

    // The names stand in the first column of the list.
    check(GetElement_SetDefineFloat(job, "Plane_0StartAngle", 0.05), "Setting the tolerance", job);
    check(GetElement_SetDefineBoolean(job, "Plane_0Decision2", 1), "Trimming the border", job);
    check(GetElement_SetDefineInt(job, "Plane_0DetectionMode", 4), "Taking all points", job); // as listed
    check(RvoElement_UpdateInputs(job), "Taking the changes over", job);
    std::printf("\nChanged:\n");
    printSettings(job);

    // A level face with ripples.
    const int columns = 300, rows = 200;
    std::vector<z16s> heights(columns * rows);
    for (int i = 0; i < columns * rows; ++i) heights[i] = z16s(std::lround(100 + 2 * std::sin(i * 0.7)));
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.02, 0.02, 0.001}, {0, 0, 0}, columns, rows,
                                                      0);
    check(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), "Taking the scan", job);
    check(RvoElement_Apply(job), "Measuring", job);
    std::printf("\n%s %.4f %s\n", GetElement_FeatureLabel(job, "flattness_0"),
                GetElement_FeatureValue(job, "flattness_0"), GetElement_FeatureUnit(job, "flattness_0"));

    check(RvoElement_StoreJobFileOnly(job, "settings.job"), "Storing the job", job);
    xzObject_DestroyImpl(job);
    xzObject_DestroyImpl(library);
    return 0;
}
