// Measures the diameter of a bolt circle, through the middles of all its holes.
#include "Example.h"

// Six holes on a circle of 24 mm. The flange lies turned by 8 degrees.
static zPoint64f holeAt(int hole, double turn) {
    const double angle = (60 * hole + turn) * std::acos(-1) / 180;
    return {20 + 12 * std::cos(angle), 15 + 12 * std::sin(angle)};
}
static double flange(double x, double y) {
    for (int i = 0; i < 6; ++i)
        if (std::hypot(x - holeAt(i, 8).x, y - holeAt(i, 8).y) < 1.6) return NAN;
    return 5;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    const Object holes(RvoCircleParams_Construct);
    RvoCircleParams_SetCommand(holes, RvoCommand_CircleHole);
    RvoCircleParams_SetCount(holes, 6, 6);
    RvoCircleParams_SetOutputRadius(holes, 1);
    check(RvoElement_AddElementCircleGroup(job, nullptr, nullptr, nullptr, holes, 0), "Adding holes", job);

    // A circle that isn't looked for, but goes through points: the centres of the holes.
    // It needs all of them. Where there are bolts in some holes, measure once, zArrayList_Clear the circle's
    // RvoElementItem_RefTab, add the centres of the holes that RvoElementItem_IsMeasured, and measure again.
    RvoElementItem* circle = nullptr;
    check(RvoElement_AddCircleItem(job, &circle, nullptr, "Bolt Circle", RvoCommand_CircleFromPoints, 0, 0),
          "Adding a circle", job);
    for (int i = 0; i < 6; ++i) {
        RvoElementItem *hole = RvoElement_FindElemetItemIndex(job, 1 + 2 * i), *centre = nullptr;
        setBox(job, 2 + 2 * i, {holeAt(i, 0).x, holeAt(i, 0).y}, {8, 8, 40});
        check(RvoElement_AddPointItem(job, &centre, nullptr, "Centre", RvoCommand_PointCircleCenter, 0, 0),
              "Adding a point", job);
        zArrayList_Add(RvoElementItem_RefTab(centre), &hole);
        zArrayList_Add(RvoElementItem_RefTab(circle), &centre);
    }
    RvoElemFeature* diameter = nullptr;
    check(RvoElement_AddElementFeature(job, &diameter, "Bolt Circle", RvoFeatureType_Diameter, 0, 0, 0),
          "Adding a value");
    zArrayList_Add(RvoElemFeature_RefTab(diameter), &circle);

    const Scan scan = scanOf(flange);
    measure(job, scan);
    measured(job, "Radius1", 1.6, 0.02);
    measured(job, "Bolt Circle", 24, 0.02);
    return 0;
}
