#include "SurfaceGeometry/HeightStair.h"

#include <algorithm>

// Where noise is near the middle between two steps, single pixels lie a whole one off their neighbours. Walls
// leave none of these, and strays lie off by anything.
zResult findHeightStair(const Map<z32s>& heights, const Map<z16s>& mask, const MapRegion& area, z16s mark,
                        z64f* stair) {
    constexpr z64s enough = 100'000, fewest = 20;
    constexpr z64f leastShare = 0.002, accuracy = 0.02;
    *stair = 1;
    const z64s step = area.width() * area.height() / enough + 1;
    Buffer<z32s> jumps;
    z64s places = 0;
    for (z64s i = 0; i < area.width() * area.height(); i += step) {
        const z64s x = area.x0 + i % area.width(), y = area.y0 + i / area.width();
        if (x < 1 || x + 1 >= mask.columns) continue;
        const z16s* const m = &mask.at(y, x);
        if (m[-1] != mark || m[0] != mark || m[1] != mark) continue;
        const z32s* const height = &heights.at(y, x);
        ++places;
        if (height[-1] == height[1] && height[0] != height[1])
            TRY(jumps.append(std::abs(height[0] - height[1])));
    }
    if (z64f(jumps.size()) < std::max(leastShare * z64f(places), z64f(fewest))) return 1;
    z32s* const usual = jumps.begin() + jumps.size() / 4;
    std::nth_element(jumps.begin(), usual, jumps.end());
    const z64f size = *usual, near = 1 + accuracy * size;
    const z64s alike =
        std::count_if(jumps.begin(), jumps.end(), [&](z32s jump) { return std::abs(jump - size) <= near; });
    if (2 * alike > jumps.size()) *stair = size;
    return 1;
}
