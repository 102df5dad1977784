// Carbon, sand and rags are uneven all over. A clean chamber is so along lines only, where valves, walls and
// pads end, or everywhere, as rough castings are: without valves nothing tells a thin crust all over from
// these. The deck shows what the sensor adds.
#include "Utilities/Median.h"
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

namespace {

// Single cells with strays vanish.
zResult takeMedians(const CoarseGrid& grid, Buffer<z32s>& cells) {
    Buffer<z32s> all;
    TRY(all.allocate(cells.size()));
    std::copy(cells.begin(), cells.end(), all.begin());
    for (z64s y = 1; y + 1 < grid.rows; ++y)
        for (z64s x = 1; x + 1 < grid.columns; ++x) {
            z32s around[9], count = 0;
            for (z64s row = y - 1; row <= y + 1; ++row)
                for (z64s column = x - 1; column <= x + 1; ++column)
                    around[count++] = all[row * grid.columns + column];
            cells[y * grid.columns + x] = medianOf(around, around + 9);
        }
    return 1;
}

}

zResult measureRoughPatches(Map<z32s> heights, Map<z8u> parts, z64f width, z64f evenness, z64f& share) {
    constexpr z64f steepest = 0.4;            // walls show the sensor's pixels
    constexpr z64f spread = 4, narrowest = 6; // cells: from bump to dent, half of a patch
    constexpr z64f clearly = 5;               // times the median
    constexpr z64f nearlyAll = 0.9;
    constexpr z64s step = 2;
    CoarseGrid grid;
    Buffer<z32s> cells, bumps, dents, rough;
    Buffer<z64f> bends, sizes, onDeck;
    Buffer<z8u> own;
    share = 0;
    if (!grid.surround(parts)) return 1;
    TRY(grid.meansOf(heights, {}, cells));
    TRY(takeMedians(grid, cells));
    TRY(grid.middlesOf(parts, own));
    TRY(bends.allocate(cells.size()));
    for (Buffer<z32s>* const map : {&bumps, &dents, &rough}) TRY(map->allocate(cells.size()));
    const z64f highest = steepest * 2 * step * z64f(grid.block) * width;
    for (z64s y = step; y + step < grid.rows; ++y)
        for (z64s x = step; x + step < grid.columns; ++x) {
            const z64s i = y * grid.columns + x;
            const bool isDeck = own[i] == besideChamber;
            if (own[i] != inChamber && own[i] != onClosedValve && !isDeck) continue;
            const z64f left = cells[i - step], right = cells[i + step], up = cells[i - step * grid.columns],
                       down = cells[i + step * grid.columns];
            if (std::max(std::abs(right - left), std::abs(down - up)) > highest) continue;
            const z64f bend = cells[i] - (left + right + up + down) / 4;
            TRY((isDeck ? onDeck : sizes).append(std::abs(bend)));
            if (!isDeck) bends[i] = bend;
        }
    if (sizes.empty() || onDeck.empty()) return 1;
    z64f* const ofSensor = onDeck.begin() + z64s(nearlyAll * z64f(onDeck.size()));
    std::nth_element(onDeck.begin(), ofSensor, onDeck.end());
    const z64f limit = std::max({evenness, clearly * medianOf(sizes), 2 * *ofSensor});
    for (z64s i = 0; i < cells.size(); ++i) bumps[i] = bends[i] > limit, dents[i] = bends[i] < -limit;

    const auto map = [&](Buffer<z32s>& all) { return Map<z32s>{all.data(), grid.rows, grid.columns}; };
    const auto most = [](z32s a, z32s b) { return std::max(a, b); };
    gather(map(bumps), map(rough), spread, most);
    std::swap(bumps, rough);
    gather(map(dents), map(rough), spread, most);
    for (z64s i = 0; i < cells.size(); ++i) rough[i] = rough[i] && bumps[i];
    gather(map(rough), map(dents), narrowest, [](z32s a, z32s b) { return std::min(a, b); });
    z64f all = 0, inPatches = 0;
    for (z64s i = 0; i < cells.size(); ++i) all += own[i] != besideChamber, inPatches += dents[i];
    share = inPatches / all;
    return 1;
}
