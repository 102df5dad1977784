// Records the scans of a job while it runs, and measures them again with other settings: after a complaint,
// or to try a setting on many parts.
#include "Example.h"

#include <string>

// How deep the pocket of a plate is. There is another one behind it.
static double plate(double x, double y, double depth) {
    if (std::abs(x) > 5 || std::abs(std::remainder(y - 7.5, 15)) > 4) return 2;
    return y < 15 ? 2 - depth : 1.2;
}
static void addPocket(RvoElement* job) {
    const Object planes(RvoPlaneParams_Construct);
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    RvoRegionParams_SetUseRegion(RvoPlaneParams_Region(planes), 1);
    check(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), "Adding planes", job);
    setBox(job, 2, {12, 7.5}, {10, 10, 40});
    setBox(job, 4, {0, 7.5}, {7, 6, 40});
}

int main() {
    const Library library;
    const Object live(RvoElement_Construct);
    addPocket(live);
    RvoGlobalParams* settings = RvoElement_GlobalParams(live);
    RvoGlobalParams_SetInputPath(settings, "recorded/");
    // From now on, each run leaves a file. RvoDebugMode_InputOmc writes .omc files, which other programs
    // read, but they don't tell where the scan lay: boxes would lie elsewhere on it.
    RvoGlobalParams_SetUseDebugMode(settings, RvoDebugMode_Input, 0);
    const double depths[] = {0.5, 0.53};
    for (const double depth : depths) {
        const Scan scan =
            scanOf([=](double x, double y) { return plate(x, y, depth); }, {.offset = {-20, 0, 0}});
        measure(live, scan);
        measured(live, "Height Difference 1", depth, 0.001);
    }

    // Another program, on another day.
    const Object again(RvoElement_Construct);
    addPocket(again);
    for (int run = 0; run < 2; ++run) {
        zString* path = nullptr; // input, the run, the sensor, the frame
        check(zString_Construct(&path, ("recorded/input_" + std::to_string(run) + "_0_0.zdat6").c_str(),
                                nullptr),
              "Making a text");
        zArrayList* files = nullptr; // of all sensors
        check(zArrayList_Construct(&files, xxzString_type, 1, nullptr), "Making a list");
        check(zArrayList_Add(files, &path), "Adding the file");
        check(RvoElement_LoadInputZDatFiles(again, files, 0), "Measuring", again); // no RvoElement_Apply
        measured(again, "Height Difference 1", depths[run], 0.001);
        xzObject_DestroyImpl(files); // not what it lists
        xzObject_DestroyImpl(path);
    }
    return 0;
}
