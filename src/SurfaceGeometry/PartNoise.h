// How much pixels of parts differ by chance.
#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

// What pixels differ by from those beside them in their row: the standard deviation, in height steps. Parts
// are above 0 in `marks`.
inline zResult measurePartNoise(const Map<z32s>& heights, const Map<z16s>& marks, z64f& noise) {
    constexpr z64s enough = 100'000;
    constexpr z64f share = 0.6; // of the median bend
    Buffer<z64f> bends;
    const z64s step = marks.count() / enough | 1;
    noise = 0;
    for (z64s i = 1; i < marks.count() - 1; i += step)
        if (marks.data[i] > 0 && marks.data[i - 1] > 0 && marks.data[i + 1] > 0)
            TRY(bends.append(
                std::abs(z64f(heights.data[i - 1]) + heights.data[i + 1] - 2 * z64f(heights.data[i]))));
    if (bends.empty()) return 1;
    std::nth_element(bends.begin(), bends.begin() + bends.size() / 2, bends.end());
    noise = share * bends[bends.size() / 2];
    return 1;
}
