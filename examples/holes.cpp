// Measures two holes in a plate, a stud on it, and how far the holes are apart. For a ring that is printed
// and not raised, hand over the brightness as heights: scan.heights[i] = 10 * greys[i].
#include "Example.h"

static double plate(double x, double y) {
    if (std::hypot(x - 8, y - 10) < 3 || std::hypot(x - 30, y - 12) < 2.5) return NAN; // no light comes back
    return std::hypot(x - 18, y - 22) < 4 ? 7 : 5;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);

    const Object holes(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(holes, RvoCommand_CircleHole);
    RvoCircleParams_SetCount(holes, 2, 2);
    RvoCircleParams_SetOutputRadius(holes, 1);
    check(RvoElement_AddElementCircleGroup(job, nullptr, nullptr, nullptr, holes, 0), "Adding holes", job);
    // Item 0 is the group of both holes; each has its box behind it, into which it has to fit.
    setBox(job, 2, {8, 10}, {10, 10, 40});
    setBox(job, 4, {30, 12}, {10, 10, 40});
    // In space: between plates that lie at different heights, it leads down the step, too.
    check(RvoElement_AddFeaturePointPairs(job, RvoElement_FindElemetItemIndex(job, 0), 0),
          "Adding a distance", job);

    const Object stud(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(stud, RvoCommand_CircleHole);
    RvoCircleParams_SetDetectionMode(stud, RvoCircleKind_Stud, 0);
    RvoCircleParams_SetCount(stud, 1, 1);
    RvoCircleParams_SetOutputRadius(stud, 1);
    check(RvoElement_AddElementCircleGroup(job, nullptr, nullptr, nullptr, stud, 0), "Adding a stud", job);
    setBox(job, RvoElement_Count(job) - 1, {18, 22}, {12, 12, 40});

    const Scan scan = scanOf(plate);
    measure(job, scan);
    measured(job, "Radius1", 3, 0.02);
    measured(job, "Radius2", 2.5, 0.02);
    measured(job, "Radius", 4, 0.02);
    measured(job, "Distance 3D", std::hypot(22, 2), 0.01);
    return 0;
}
