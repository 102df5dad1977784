// Measures the volume of a combustion chamber, also of one whose walls the scan shows only in part.
#include "Example.h"

// A cylinder head with a round chamber: 66 mm wide and 13 mm deep, with a steep wall. Valves and plug are in.
static double head(double x, double y) {
    const double toWall = 33 - std::hypot(x, y);
    return toWall < 0 ? 0 : std::fmax(-13, -7 * toWall);
}
// The sensor looks from the left, and the foot of the right wall lies in shadow.
static double headInShadow(double x, double y) {
    return x > 12 && std::abs(std::hypot(x, y) - 31) < 1.2 ? NAN : head(x, y);
}

// The library leaves the classes of this tool to its hosts.
static zAssembly* registerClasses() {
    static zAssembly *own = nullptr, *live = nullptr;
    check(xzAssembly_ConstructInternal(&own, &live, "Host", {{1}}, {{1}}), "Making an assembly");
    xzAssembly_AddType(own, xxRvoVolumeCheckAlg_Register, "RvoVolumeCheckAlg");
    xzAssembly_AddType(own, xxRvoVolumeCheckAlign_Register, "RvoVolumeCheckAlign");
    xzAssembly_AddType(own, xxRvoVolumeCheckValveAlg_Register, "RvoVolumeCheckValveAlg");
    xzAssembly_AddType(own, xxRvoVolumeCheckSparkAlg_Register, "RvoVolumeCheckSparkAlg");
    check(xzAssembly_Finalize(own), "Registering the classes");
    return own;
}

static void run(RvoVolumeCheckAlg* chamber, const Scan& scan) {
    zArray2* map = nullptr;
    check(zArray2_Construct(&map, xxz16s_type, scan.rows, scan.columns, nullptr), "Making a map");
    std::memcpy(zArray_Data(map), scan.heights.data(), scan.heights.size() * sizeof(z16s));
    check(RvoVolumeCheckAlg_SetInputData(chamber, map), "Taking the scan");
    check(RvoVolumeCheckAlg_Run(chamber), "Measuring");
    xzObject_DestroyImpl(map);
}

int main() {
    const Library library;
    zAssembly* classes = registerClasses();
    RvoVolumeCheckAlg* chamber = nullptr;
    check(RvoVolumeCheckAlg_Construct(&chamber, nullptr, nullptr), "Making the tool");

    const Scan grid = {.columns = 240, .rows = 240, .scale = {0.4, 0.4, 0.001}, .offset = {-48, -48, 0}};
    RvoVolumeCheckAlg_SetInputScale(chamber, grid.scale);
    RvoVolumeCheckAlg_SetOutputSizeX(chamber, 500); // of the chamber's own map, which has to hold all of it
    RvoVolumeCheckAlg_SetOutputSizeY(chamber, 500);
    RvoVolumeCheckAlg_SetOutputScale(chamber, {0.2, 0.2, 1});

    const double foot = 33 - 13 / 7.;
    const double truth = std::acos(-1) * 13 / 3 * (33 * 33 + 33 * foot + foot * foot) / 1000;
    run(chamber, scanOf(head, grid));
    measured("Volume", RvoVolumeCheckAlg_Volume(chamber), truth, 0.003 * truth, "cm3");

    // What lies in a chamber counts as a part of it: the template has to be clean, without chips or oil.
    check(RvoVolumeCheckAlg_ReplaceTemplateData(chamber), "Taking it as the template");
    run(chamber, scanOf(headInShadow, grid));
    measured("Volume, in shadow", RvoVolumeCheckAlg_Volume(chamber), truth, 0.003 * truth, "cm3");

    xzObject_DestroyImpl(chamber);
    xzObject_DestroyImpl(classes);
    return 0;
}
