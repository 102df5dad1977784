// Measures a countersunk hole.
#include "Example.h"

// A cone of 90 degrees, 12 mm wide at the top, leads to a bore of 6 mm.
static double plate(double x, double y) {
    const double r = std::hypot(x, y);
    return r < 3 ? NAN : std::fmin(r - 6, 0);
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    makeTask(job, RvoCommand_DrilledHole);
    // Of several holes, the widest counts. For another one, give the plane, item 1, a box around that hole:
    // call RvoElement_AddElementRoiRegion(job, RvoElement_FindElemetItemIndex(job, 1), 1), and setBox the
    // last item. The middle of the mouth, for distances, is the RvoElementItem_Coordinate of item 3.

    const Scan scan = scanOf(plate, {.scale = {0.05, 0.05, 0.001}, .offset = {-10, -7.5, 0}});
    measure(job, scan);
    measured(job, "Cone Half Angle", 45, 0.05);
    measured(job, "Cone Height", 3, 0.02);
    measured(job, "Cone Radius 1", 6, 0.01);
    measured(job, "Cone Radius 2", 3, 0.02);
    // From straight above, nothing is seen of the bore's wall: "Cylinder Radius 1" has no value then, and the
    // job's message says so.
    return 0;
}
