// Tells how far an O-ring is out of round: how much longer than wide it is, however it lies.
#include "Example.h"

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_SurfaceSegments);
    // Half its height, from the table on. That has to lie at z = 0, and nothing lower may be in view: else it
    // could count as a part, with the ring on it.
    check(GetElement_SetDefineFloat(job, "Group_1LowThreshold", 1.5), "Setting \"Offset Height\"");
    // Keeps the scan's pixels.
    RvoGlobalParams_SetResampleMode(RvoElement_GlobalParams(job), RvoResolutionMode_Original, 0);
    for (const double oval : {0., 1.}) { // mm
        const auto ring = [=](double x,
                              double y) { // its middle line has a diameter of 20 mm, and it is 3 mm thick
            const double u = x - 20, v = y - 15,
                         across = std::hypot(u, v) - 10 - oval / 4 * std::cos(2 * (std::atan2(v, u) - 0.6));
            return std::abs(across) < 1.5 ? 1.5 + std::sqrt(2.25 - across * across) : 0;
        };
        measure(job, scanOf(ring));
        // To a pixel. A part with three lobes is as wide in all directions: there the outline tells, as in
        // examples/belt.cpp, or a turning table, as in examples/calibrate.c.
        measured("Out of round", valueOf(job, "MeanLength") - valueOf(job, "Mean Width"), oval, 0.15);
    }
    return 0;
}
