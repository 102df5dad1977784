#include "SurfaceGeometry/HeightStair.h"

#include "Platform/Numbers.h"

#include <algorithm>
#include <limits>

namespace {

// Where there is hardly any noise, slanting faces are terraces of one height each: the heights have the same
// gap between them again and again, and none is smaller.
zResult findGapOfTerraces(const Buffer<z32s>& found, z64f* stair) {
    constexpr z64s enough = 2000, fewestGaps = 3, fewestOnHeight = 5;
    Buffer<z32s> sorted;
    for (z64s i = 0; i < found.size(); i += found.size() / enough + 1) TRY(sorted.append(found[i]));
    std::sort(sorted.begin(), sorted.end());
    z64s heights = 1, alike = 0;
    z32s smallest = std::numeric_limits<z32s>::max();
    for (z64s i = 1; i < sorted.size(); ++i) {
        const z32s gap = clampToInt32(z64f(sorted[i]) - sorted[i - 1]);
        if (gap == 0) continue;
        ++heights;
        if (gap < smallest - 1) alike = 0;
        smallest = std::min(smallest, gap);
        alike += gap <= smallest + 1;
    }
    *stair = alike >= fewestGaps && sorted.size() >= fewestOnHeight * heights ? smallest : 1;
    return 1;
}

}

// Where noise is near the middle between two steps, single pixels lie a whole one off their neighbours, and
// no neighbours differ by less. At ragged walls pixels do that, too; but then there are two levels only.
zResult findHeightStair(const Map<z32s>& heights, const Map<z16s>& mask, const MapRegion& area, z16s mark,
                        z64f* stair) {
    constexpr z64s enough = 20'000, fewest = 20;
    constexpr z64f leastShare = 0.002, accuracy = 0.02, least = 0.8, mostBelow = 0.1, levelShare = 0.01;
    *stair = 1;
    const z64s step = area.width() * area.height() / enough + 1;
    Buffer<z32s> differences, jumps, found;
    for (z64s i = 0; i < area.width() * area.height(); i += step) {
        const z64s x = area.x0 + i % area.width(), y = area.y0 + i / area.width();
        if (x < 1 || x + 1 >= mask.columns) continue;
        const z16s* const m = &mask.at(y, x);
        if (std::min({m[-1], m[0], m[1]}) <= 0) continue;
        if (mark != 0 && (m[-1] != mark || m[0] != mark || m[1] != mark)) continue;
        const z32s* const height = &heights.at(y, x);
        const z32s difference = clampToInt32(std::abs(z64f(height[0]) - height[1]));
        TRY(found.append(height[0]));
        if (difference > 0) TRY(differences.append(difference));
        if (difference > 0 && height[-1] == height[1]) TRY(jumps.append(difference));
    }
    TRY(findGapOfTerraces(found, stair));
    if (z64f(jumps.size()) < std::max(leastShare * z64f(found.size()), z64f(fewest))) return 1;
    z32s* const usual = jumps.begin() + jumps.size() / 4;
    std::nth_element(jumps.begin(), usual, jumps.end());
    const z64f size = *usual, near = 1 + accuracy * size;
    const auto countOf = [](const Buffer<z32s>& all, auto&& isMeant) {
        return z64f(std::count_if(all.begin(), all.end(), isMeant));
    };
    const z64f alike = countOf(jumps, [&](z32s jump) { return std::abs(jump - size) <= near; }),
               below = countOf(differences, [&](z32s difference) { return difference < least * size; });
    if (2 * alike < z64f(jumps.size()) || below > mostBelow * z64f(differences.size())) return 1;

    std::sort(found.begin(), found.end());
    const z64s fewestOnLevel = z64s(levelShare * z64f(found.size())) + 1;
    z64s levels = 0;
    for (z64s i = 0; i < found.size();) {
        const z32s* const end =
            std::upper_bound(found.begin() + i, found.end(), clampToInt32(found[i] + size / 2));
        levels += end - found.begin() - i >= fewestOnLevel;
        i = end - found.begin();
    }
    if (levels > 2) *stair = size;
    return 1;
}
