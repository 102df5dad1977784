// Finds a part again wherever it lies on a belt, and measures it in its own frame.
#include "Example.h"

// A bracket with a hole, 3 mm high.
static double bracket(double x, double y) {
    const bool isOn = (std::abs(x) < 12 && std::abs(y) < 4) || (x > 4 && x < 12 && y > 0 && y < 14);
    return isOn && std::hypot(x + 7, y) > 2 ? 3 : 0;
}

// What the sensor sees of one that lies so, mm and degrees.
static Scan scanAt(double x0, double y0, double degrees) {
    const double c = std::cos(degrees * std::acos(-1) / 180), s = std::sin(degrees * std::acos(-1) / 180);
    return scanOf(
        [=](double x, double y) { return bracket(c * (x - x0) + s * (y - y0), c * (y - y0) - s * (x - x0)); },
        {.columns = 600, .rows = 500, .offset = {-30, -25, 0}});
}

int main() {
    const Library library;
    const Object finder(RvoElement_Construct);
    makeTask(finder, RvoCommand_FreeContourAlign);
    RvoGlobalParams* settings = RvoElement_GlobalParams(finder);

    // The first part shows how it is to lie. Its middle becomes the origin.
    RvoGlobalParams_SetMatchingOption(settings, RvoMatchingOption_CreateTemplate, 1);
    const Scan first = scanAt(0, 0, 0);
    measure(finder, first);
    RvoGlobalParams_SetMatchingOption(settings, RvoMatchingOption_ReferToTemplate, 1);
    const RvoCoordinate middle = RvoElementItem_Coordinate(RvoElement_FindElemetItemIndex(finder, 0));
    const double holeX = -7 - middle.X, holeY = 0 - middle.Y;

    const Object job(RvoElement_Construct);
    const Object hole(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(hole, RvoCommand_CircleHole);
    RvoCircleParams_SetCount(hole, 1, 1);
    RvoCircleParams_SetOutputRadius(hole, 1);
    RvoCircleParams_SetOutputPosition(hole, 1);
    check(RvoElement_AddElementCircleGroup(job, nullptr, nullptr, nullptr, hole, 0), "Adding a hole", job);
    setBox(job, 1, {holeX, holeY}, {7, 7, 40});

    for (const double degrees : {-20, 75, 200}) {
        const Scan next = scanAt(5, -3, degrees);
        measure(finder, next);
        feedOutput(job, finder, 0); // the scan, moved and turned to where the first part lay
        check(RvoElement_Apply(job), "Measuring", job);
        std::printf("A part that is turned by %g degrees:\n", degrees);
        measured(job, "Radius", 2, 0.02);
        measured(job, "Center X", holeX, 0.05);
        measured(job, "Center Y", holeY, 0.05);
    }
    return 0;
}
