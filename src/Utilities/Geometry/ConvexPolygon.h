// What one side of a plane leaves of a convex polygon.
#pragma once

#include "Utilities/Geometry/Vector.h"

// Keeps where depthOf(point) isn't negative, and returns how many corners that has: up to one more than
// before.
template <class Depth>
z32s cutPolygon(const zPoint3d64f* corners, z32s count, zPoint3d64f* kept, Depth&& depthOf) {
    z32s left = 0;
    for (z32s i = 0; i < count; ++i) {
        const zPoint3d64f from = corners[i], to = corners[(i + 1) % count];
        const z64f before = depthOf(from), after = depthOf(to);
        if (before >= 0) kept[left++] = from;
        if ((before < 0) != (after < 0) && before != 0 && after != 0)
            kept[left++] = from + before / (before - after) * (to - from);
    }
    return left;
}
