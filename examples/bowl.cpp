// Measures how much a bowl holds.
//
// Dents in a curved panel are such bowls, too, from about 13 times the sensor's noise on: shallower ones
// aren't found, as if there were none. examples/weld.cpp flattens the panel and tells how to turn it over:
// there, half as deep ones stand out.
#include "Example.h"

// A part of a ball of 40 mm radius, 30 mm deep below its rim.
static double bowl(double x, double y) {
    const double r = std::hypot(x, y);
    return r < std::sqrt(1500) ? 10 - std::sqrt(1600 - r * r) : 0;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    // The face around the bowl has to be larger than the top of a clamp beside it, or of what fills it nearly
    // up: else the bowl seems open.
    makeTask(job, RvoCommand_VolumeBowl);
    // How high 41888 mm3 stand that are poured in, from the rim: one of 27 such volumes.
    check(GetElement_SetDefineFloat(job, "Additional0", 41888), "Setting a volume");

    const Scan scan =
        scanOf(bowl, {.columns = 500, .rows = 500, .scale = {0.2, 0.2, 0.002}, .offset = {-50, -50, 0}});
    measure(job, scan);
    const auto cap = [](double height) { return std::acos(-1) * height * height * (40 - height / 3); };
    measured(job, "Volume", cap(30), 50); // divided by the opening's area: how deep it is on average
    // A dent that a ball of radius r has left is 2 * sqrt(depth * (2 * r - depth)) wide.
    measured(job, "Lowest Depth", -30, 0.05);
    measured(job, "Slice Offset_1", -10, 0.01);
    return 0;
}
