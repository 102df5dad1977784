#include "SurfaceGeometry/MainPlane.h"

#include "Platform/WideLoops.h"

#include <algorithm>
#include <cmath>
#include <limits>

WIDE_LOOPS z64s countCloser(const FittedPlane& plane, const z64f* x, const z64f* y, const z64f* z, z64s size,
                            z64f distance) {
    z64s count = 0;
    for (z64s i = 0; i < size; ++i) count += std::abs(z[i] - plane.at(x[i], y[i])) < distance;
    return count;
}

// Slanting faces are then terraces of one height each: the heights have the same gap between them again and
// again, and none is smaller.
zResult findHeightStair(const Map<z32s>& heights, const Map<z16s>& mask, const zPoint3d64f& scale,
                        z64f* stair) {
    constexpr z64f widest = 3; // pixels; the steps of a part without noise are alike as well
    constexpr z64s enough = 2000, fewestGaps = 3, fewestOnHeight = 5;
    Buffer<z32s> sorted;
    Draw draw;
    for (z64s i = 0; i < enough; ++i)
        if (const z64s pixel = draw(mask.count()); mask.data[pixel] > 0)
            TRY(sorted.append(heights.data[pixel]));
    std::sort(sorted.begin(), sorted.end());
    z64s levels = 1, alike = 0, smallest = std::numeric_limits<z64s>::max();
    for (z64s i = 1; i < sorted.size(); ++i) {
        const z64s gap = z64s(sorted[i]) - sorted[i - 1];
        if (gap == 0) continue;
        ++levels;
        if (gap < smallest - 1) alike = 0;
        smallest = std::min(smallest, gap);
        alike += gap <= smallest + 1;
    }
    const bool isFound = alike >= fewestGaps && sorted.size() >= fewestOnHeight * levels &&
                         z64f(smallest) * scale.z < widest * std::min(scale.x, scale.y);
    *stair = isFound ? z64f(smallest) : 1;
    return 1;
}
