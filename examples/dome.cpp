// Measures the radius of a flat dome, as of a lens, a watch glass or the lid of a can. What rises by more
// than a tenth of its radius is found by itself: examples/balls.cpp. What rises by less than 20 times the
// sensor's noise seems to have a smaller radius than it has.
#include "Example.h"

static double lens(double x, double y) {
    const double r = std::hypot(x - 20, y - 20);
    return r < 15 ? std::sqrt(120 * 120 - r * r) - 115 : 0;
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct); // for one part: the next one has other points
    RvoElementItem* dome = nullptr;
    check(RvoElement_AddSphereItem(job, &dome, nullptr, "Dome", RvoCommand_SphereFromPoints, 0),
          "Adding the dome", job);

    const Scan scan = scanOf(lens, {.columns = 400, .rows = 400});
    for (int row = 5; row + 5 < scan.rows; row += 5)
        for (int column = 5; column + 5 < scan.columns; column += 5) {
            const double x = scan.offset.x + column * scan.scale.x, y = scan.offset.y + row * scan.scale.y;
            if (std::hypot(x - 20, y - 20) > 14) continue; // only points of the dome itself
            std::vector<z16s> around; // all points count alike: the median leaves out strays
            for (int i = -1; i <= 1; ++i)
                for (int j = -1; j <= 1; ++j)
                    around.push_back(scan.heights[(row + i) * scan.columns + column + j]);
            std::nth_element(around.begin(), around.begin() + 4, around.end());
            if (around[4] == notSeen) continue;
            RvoElementItem* point = nullptr;
            check(RvoElement_AddPointItem(job, &point, nullptr, "Point", RvoCommand_PointManual, 0, 0),
                  "Adding a point", job);
            RvoElementItem_SetCoordinate(point,
                                         {.X = x, .Y = y, .Z = scan.offset.z + around[4] * scan.scale.z});
            zArrayList_Add(RvoElementItem_RefTab(dome), &point);
        }
    check(RvoGeomBcd_CalculateElementFromPoints(dome), "Fitting the dome", job);
    const double radius = RvoElementItem_Dimension(dome).x / 2;
    check(radius > 0, "Seeing the dome"); // else no point lies on it
    measured("Radius", radius, 120, 0.1);
    return 0;
}
