// Measures the radius of a shaft, and how it lies.
#include "Example.h"

// It is 24 mm thick, and turned by 20 degrees from x towards y.
static double shaft(double x, double y) {
    const double turn = 20 * std::acos(-1) / 180,
                 across = (y - 15) * std::cos(turn) - (x - 20) * std::sin(turn);
    return std::abs(across) < 12 ? std::sqrt(144 - across * across) : NAN;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);

    const Object cylinder(RvoCylinderParams_Construct);
    RvoCylinderParams_SetCommand(cylinder, RvoCommand_CylinderDetect);
    RvoCylinderParams_SetCount(cylinder, 1, 1); // most pixels come first; a flange makes two of a shaft
    // To measure one end of a shaft, call RvoRegionParams_SetUseRegion(RvoCylinderParams_Region(cylinder), 1)
    // before adding it, and then setBox item 1. The next one that is added has item 3 as its box. Small or
    // slight bends in a sheet want one, too, that is about as wide as the bend: wide flat faces hide them.
    // That of a wire is about five diameters long: wires are seldom straight. Its top lies a radius above its
    // axis. Threads aren't measured, nor radii of more than four times the longer side of the scan.
    RvoCylinderParams_SetOutputRadius(cylinder, 1);
    RvoCylinderParams_SetOutputTiltAngle(cylinder, 1);
    RvoCylinderParams_SetOutputDirectionAngle(cylinder, 1);
    check(RvoElement_AddElementCylinderGroup(job, nullptr, nullptr, nullptr, cylinder, 0), "Adding a shaft",
          job);
    // Half of the angle between the axes of two, and their distance: RvoElement_AddFeatureLinePairs.
    // That is taken at their middles. How far they are apart at a joint follows from a point on each axis,
    // the RvoElementItem_Coordinate of its item, and the direction there, RvoGeomCommon_CoordinateAxisZ.

    const Scan scan = scanOf(shaft);
    measure(job, scan);
    measured(job, "Radius", 12, 0.005);
    measured(job, "Tilt Angle", 90, 0.05); // from upright
    measured(job, "Direction Angle", 20, 0.05);
    return 0;
}
