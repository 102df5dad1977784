#include "SurfaceGeometry/RegularPixels.h"

#include "Platform/Numbers.h"
#include "SurfaceGeometry/MainPlane.h"
#include "Utilities/Median.h"
#include "Utilities/RvoJobQueue.h"

namespace {

constexpr z64s isolated = std::numeric_limits<z64s>::max();

// How far a pixel lies from the mean of two opposite neighbours, in half steps: the least of the four pairs.
// `isolated` when none is complete.
z64s oddness(const Map<z32s>& heights, const Map<z16s>& mask, z64s y, z64s x, bool alongColumn = true) {
    const z64s columns = heights.columns;
    const z16s* const valid = &mask.at(y, x);
    const z32s* const height = &heights.at(y, x);
    z64s least = isolated;
    for (const z64s step : {z64s(1), columns - 1, columns, columns + 1}) {
        if (step == columns && !alongColumn) continue;
        const z64s distance = std::abs(2 * z64s(*height) - height[-step] - height[step]);
        least = std::min(least, valid[-step] > 0 && valid[step] > 0 ? distance : isolated);
    }
    return least;
}

// How many neighbours lie within `limit` of a pixel.
z32s countClose(const Map<z32s>& heights, const Map<z16s>& mask, z64s y, z64s x, z64s limit) {
    z32s count = -1; // itself
    for (z64s v = y - 1; v <= y + 1; ++v)
        for (z64s u = x - 1; u <= x + 1; ++u)
            count += mask.at(v, u) > 0 && std::abs(z64s(heights.at(v, u)) - heights.at(y, x)) <= limit;
    return count;
}

// A single profile comes as many equal rows.
bool isProfile(const Map<z32s>& heights) {
    for (z64s y = 1; y < heights.rows; ++y)
        if (!std::equal(heights.row(y), heights.row(y) + heights.columns, heights.row(0))) return false;
    return true;
}

// Pixels of a profile go on as those on one of their sides do, at crests and edges, too. Spikes don't. Beside
// the border, a pixel of the next row stands for the one beyond.
bool continuesSide(const z32s* height, z64s limit) {
    const auto rise = [=](z64s a, z64s b) { return std::abs(z64s(height[a]) - height[b]); };
    return rise(0, -1) <= rise(-1, -2) + limit || rise(0, 1) <= rise(1, 2) + limit;
}

// The noise shows in all directions, that of shaking rows, too.
zResult findNoise(const Map<z32s>& heights, const Map<z16s>& mask, z64f& noise) {
    constexpr z64s sampleSize = 10000;
    constexpr z64f medianOddness = 0.55; // of normal noise with a deviation of 1
    const bool alongColumns = !isProfile(heights);
    Draw draw;
    Buffer<z64s> sample;
    TRY(sample.reserve(sampleSize));
    for (z64s i = 0; i < sampleSize; ++i) {
        const z64s y = 1 + draw(heights.rows - 2), x = 1 + draw(heights.columns - 2);
        const z64s found = mask.at(y, x) > 0 ? oddness(heights, mask, y, x, alongColumns) : isolated;
        if (found != isolated) sample.appendReserved(found);
    }
    noise = std::max(z64f(medianOf(sample)) / medianOddness, 1.0);
    return 1;
}

}

zResult findRegularPixels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f bend,
                          Owned<zArray2>& regular, z64f* noise) {
    constexpr z64f deviations = 8; // of the noise
    constexpr z32s enough = 3;
    TRY(findNoise(heights, mask, *noise));
    const z64s near = toInt64(deviations * *noise), limit = std::max(near, toInt64(bend));
    TRY(makeMap<z16s>(regular, heights.rows, heights.columns));
    const Map<z16s> result = mapOf<z16s>(regular);
    const bool isAlone = isProfile(heights);
    const auto isRegular = [&](z64s y, z64s x) {
        if (isAlone) return continuesSide(&heights.at(y, x), limit);
        return oddness(heights, mask, y, x) <= limit || countClose(heights, mask, y, x, near) >= enough;
    };
    return runInBands(queue, 1, heights.rows - 1, [&](z64s y) {
        for (z64s x = 1; x < heights.columns - 1; ++x) result.at(y, x) = mask.at(y, x) > 0 && isRegular(y, x);
    });
}
