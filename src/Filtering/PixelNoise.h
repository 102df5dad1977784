// How much single heights are off by chance: their standard deviation in height steps.
//
// Shapes hardly bend within three pixels of a row, so that h[-1] - 2 h[0] + h[1] is noise, but for a few
// edges: the median leaves these out. Of independent heights, that sum has the root of 6 times their
// deviation. Rounding makes a deviation of 0.29 steps at least. The noise stays what it was where no three
// pixels lie side by side.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Utilities/Median.h"

#include <cmath>

constexpr z64s manyNoiseSamples = 20000; // the median is right to 1 %

// Of the pixels in a region whose marks isUsed(mark) wants.
template <class IsUsed>
zResult findNoiseWhere(const Map<z32s>& heights, const Map<z16s>& mask, const MapRegion& region,
                       IsUsed&& isUsed, z64f* noise, z64s samples = manyNoiseSamples) {
    constexpr z64f rounding = 0.29; // heights are whole steps
    const z64s count = region.width() * region.height();
    Buffer<z64f> bends;
    for (z64s i = 0; i < count; i += count / samples + 1) {
        const z64s x = region.x0 + i % region.width(), y = region.y0 + i / region.width();
        if (x < 1 || x + 1 >= mask.columns) continue;
        const z32s* const h = &heights.at(y, x);
        const z16s* const m = &mask.at(y, x);
        if (isUsed(m[-1]) && isUsed(m[0]) && isUsed(m[1]))
            TRY(bends.append(std::abs(z64f(h[-1]) - 2.0 * h[0] + h[1])));
    }
    if (!bends.empty()) *noise = std::max(medianOf(bends) * deviationFromMedian / std::sqrt(6.0), rounding);
    return 1;
}

// Of all that were measured.
inline zResult findPixelNoise(const Map<z32s>& heights, const Map<z16s>& mask, z64f* noise) {
    return findNoiseWhere(
        heights, mask, {0, 0, z32s(mask.columns), z32s(mask.rows)}, [](z16s mark) { return mark > 0; },
        noise);
}
// Of those with one mark.
inline zResult findPixelNoise(const Map<z32s>& heights, const Map<z16s>& mask, const MapRegion& region,
                              z16s wanted, z64f* noise, z64s samples = manyNoiseSamples) {
    return findNoiseWhere(
        heights, mask, region, [=](z16s mark) { return mark == wanted; }, noise, samples);
}
