#pragma once

#include "Utilities/Geometry/PlaneVector.h"

// The corners of the convex hull around two points or more, which come sorted by one coordinate, then by the
// other. They run counter-clockwise, and the first one comes again behind the last: there has to be room for
// twice as many as there are points.
inline z64s findHull(const zPoint64f* points, z64s count, zPoint64f* hull) {
    z64s size = 0;
    const auto add = [&](zPoint64f next, z64s kept) {
        while (size > kept && cross(hull[size - 1] - hull[size - 2], next - hull[size - 1]) <= 0) --size;
        hull[size++] = next;
    };
    for (z64s i = 0; i < count; ++i) add(points[i], 1);
    for (z64s i = count - 2, kept = size; i >= 0; --i) add(points[i], kept);
    return size - 1;
}
