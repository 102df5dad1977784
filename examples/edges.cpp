// Measures the angle between two sides of a plate, and how far a hole is from each.
#include "Example.h"

// The sides meet in the origin. Neither runs along the pixels' rows or columns, where the direction of an
// edge is only known to a pixel over its length.
static double plate(double x, double y) {
    const bool isOn = y > 0.2 * x && x > 0.1 * y, isHole = std::hypot(x - 15, y - 12) < 3;
    return isOn && !isHole ? 4 : 0;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);

    // Features lie between the items of a group.
    RvoElementItem* group = nullptr;
    check(RvoElement_AddGroupeItem(job, &group, nullptr, "Plate", 0, 0), "Adding a group", job);

    const Object edges(RvoEdgeParams_Construct);
    RvoEdgeParams_SetCommand(edges, RvoCommand_LineEdge);
    RvoEdgeParams_SetCount(edges, 2, 2);
    // WeakStep for sides below 10 pixels; Border where the plate lies so free that nothing is seen beyond it.
    RvoEdgeParams_SetDetectionMode(edges, RvoEdgeMode_StrongStep, 0);
    check(RvoElement_AddElementLineGroup(job, group, nullptr, nullptr, edges, 0), "Adding edges", job);

    const Object hole(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(hole, RvoCommand_CircleHole);
    RvoCircleParams_SetCount(hole, 1, 1);
    check(RvoElement_AddElementCircleGroup(job, group, nullptr, nullptr, hole, 0), "Adding a hole", job);
    // Item 0 is the plate, item 1 the group of both edges: a single one, as the hole, has none. Each edge and
    // hole has its box behind it. The longest edge in a box counts, of like ones that nearest to its middle:
    // around the short end of a bar, it holds little of the long sides.
    setBox(job, 3, {15, 3}, {20, 8, 40});
    setBox(job, 5, {1.2, 12}, {8, 12, 40});
    setBox(job, 7, {15, 12}, {10, 10, 40});
    check(RvoElement_AddFeatureLinePairs(job, group, 0), "Adding an angle", job);
    // How a single edge lies: RvoElementItem_Coordinate of its item has a point on it and, as C, its
    // direction in degrees from x towards y. Corners that may have more than 90 degrees need both directions.
    check(RvoElement_AddFeaturePointLinePairs(job, group), "Adding distances", job);

    const Scan scan = scanOf(plate, {.offset = {-5, -5, 0}});
    measure(job, scan);
    const double angle = std::atan(1 / 0.1) - std::atan(0.2);
    // Half of the smaller angle between the edges: 40 degrees for a corner of 80, and for one of 100. A limit
    // for it is half as wide, too.
    measured(job, "Line-Line Angle", angle * 180 / std::acos(-1) / 2, 0.2);
    measured(job, "Point-Line Distance 1-1", (12 - 0.2 * 15) / std::hypot(1, 0.2), 0.02);
    measured(job, "Point-Line Distance 1-2", (15 - 0.1 * 12) / std::hypot(1, 0.1), 0.02);
    return 0;
}
