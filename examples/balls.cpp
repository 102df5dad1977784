// Measures two balls on a table, and how far their centres are apart.
#include "Example.h"

static double balls(double x, double y) {
    for (const double centre : {10., 30.})
        if (const double r = std::hypot(x - centre, y - 15); r < 5) return 5 + std::sqrt(25 - r * r);
    return 0;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);

    const Object spheres(RvoSphereParams_Construct);
    RvoSphereParams_SetCommand(spheres, RvoCommand_SphereDetect);
    // The largest one is number 1. For boxes of their own, add each by itself: SetCount(spheres, 1, 1).
    RvoSphereParams_SetCount(spheres, 2, 2);
    RvoSphereParams_SetOutputRadius(spheres, 1);
    check(RvoElement_AddElementSphereGroup(job, nullptr, nullptr, nullptr, spheres, 0), "Adding balls", job);
    check(RvoElement_AddFeaturePointPairs(job, RvoElement_FindElemetItemIndex(job, 0), 0),
          "Adding a distance", job);

    const Scan scan = scanOf(balls);
    measure(job, scan);
    measured(job, "Radius1", 5, 0.005);
    measured(job, "Radius2", 5, 0.005);
    measured(job, "Distance 3D", 20, 0.005); // of three balls: "Distance 3D 1-2", "1-3" and "2-3"
    return 0;
}
