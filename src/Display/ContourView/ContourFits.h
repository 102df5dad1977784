// Lines, circles and areas from stretches of a plane contour.
#pragma once

#include "Display/ContourView/PlaneContour.h"

#include <span>

// Places in the order of their stretches.
class ContourPoints {
public:
    zResult add(const PlaneContour& contour, const ContourStretch& stretch);

    Buffer<zPoint64f> points;
    Buffer<z64s> ends; // of each stretch that has points
};

struct ContourLine {
    zPoint64f centre, direction; // to the right, or up when it is steep
    z64f length;
    z64f spread;       // root mean square of the distances
    z64f straightness; // from the farthest point on one side to that on the other
};
// All stretches as one line. Leaves out strays. 0 without two different points.
zResult fitLine(const ContourPoints& points, ContourLine* line);

struct ContourCircle {
    zPoint64f centre;
    z64f radius;
    z64f spread;    // mean distance
    z64f roundness; // as above
};
// Leaves out strays. 0 for fewer than 21 points and where no circle is seen.
zResult fitCircle(const ContourPoints& points, ContourCircle* circle);
// Through three points or more, of which at least three are different.
bool fitCircleThrough(std::span<const zPoint64f> points, ContourCircle* circle);

struct ContourArea {
    zPoint64f centroid;
    zPoint64f size; // of the box around it
    z64f area;      // negative for holes
};
// What one stretch and the chord between its ends enclose.
bool measureArea(const ContourPoints& points, ContourArea* area);
