// The rectangle of a map that a filter works on.
#pragma once

#include "Platform/Class.h"

#include <algorithm>

// Columns x0 to x1 - 1 and rows y0 to y1 - 1.
struct MapRegion {
    z32s x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    z64s width() const { return z64s(x1) - x0; }
    z64s height() const { return z64s(y1) - y0; }
};

// Without the rows and columns at its ends in which nothing was measured. The mask is above 0 where it was.
inline MapRegion measuredPart(const Map<z16s>& mask, const MapRegion& window) {
    MapRegion part = {window.x1, window.y1, window.x0, window.y0};
    const auto isMeasured = [](z16s value) { return value > 0; };
    for (z32s y = window.y0; y < window.y1; ++y) {
        const z16s *const row = mask.row(y), *const begin = row + window.x0, *const end = row + window.x1;
        const z16s* const first = std::find_if(begin, end, isMeasured);
        if (first == end) continue;
        const z16s* last = end - 1;
        while (!isMeasured(*last)) --last;
        part = {std::min(part.x0, z32s(first - row)), std::min(part.y0, y),
                std::max(part.x1, z32s(last - row) + 1), y + 1};
    }
    return part;
}

// Everything that filters may touch stands for a region with less than 4 pixels of it in either direction.
inline MapRegion clampRegion(const MapRegion& region, const MapRegion& limits) {
    const MapRegion inside{std::max(region.x0, limits.x0), std::max(region.y0, limits.y0),
                           std::min(region.x1, limits.x1), std::min(region.y1, limits.y1)};
    return inside.width() < 4 || inside.height() < 4 ? limits : inside;
}
