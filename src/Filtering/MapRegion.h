// The rectangle of a map that a filter works on.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>

// Columns x0 to x1 - 1 and rows y0 to y1 - 1.
struct MapRegion {
    z32s x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    z64s width() const { return z64s(x1) - x0; }
    z64s height() const { return z64s(y1) - y0; }
};

// Everything that filters may touch stands for a region with less than 4 pixels of it in either direction.
inline MapRegion clampRegion(const MapRegion& region, const MapRegion& limits) {
    const MapRegion inside{std::max(region.x0, limits.x0), std::max(region.y0, limits.y0),
                           std::min(region.x1, limits.x1), std::min(region.y1, limits.y1)};
    return inside.width() < 4 || inside.height() < 4 ? limits : inside;
}
