// Peaks of a histogram, or of any row of values.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>

struct BinRange {
    z64s first = 0, end = 0;
};

// The highest of bins [first, end), the first one of equals; -1 when none is above `floor`.
template <class T> z64s highestBin(const T* bins, z64s first, z64s end, T floor = 0) {
    z64s best = -1;
    for (z64s i = first; i < end; ++i)
        if (bins[i] > floor) floor = bins[best = i];
    return best;
}

// Whether no bin up to `reach` away is higher. Where a peak is flat, each of its bins is one.
template <class T> bool isPeak(const T* bins, z64s count, z64s bin, z64s reach) {
    const z64s first = std::max<z64s>(bin - reach, 0), end = std::min(bin + reach + 1, count);
    return *std::max_element(bins + first, bins + end) == bins[bin];
}

// The unbroken run of bins above `floor` that `bin` lies in; empty when it doesn't.
template <class T> BinRange runAbove(const T* bins, z64s count, z64s bin, T floor) {
    if (!(bins[bin] > floor)) return {bin, bin};
    BinRange run = {bin, bin + 1};
    while (run.first > 0 && bins[run.first - 1] > floor) --run.first;
    while (run.end < count && bins[run.end] > floor) ++run.end;
    return run;
}

// Splits a histogram into its modes by mean shift: modes[i] becomes the bin that stands for all bins between
// the valleys around bin i. The window reaches `halfWidth` bins to either side, with weights that fall to 0
// there. The last bin takes part in no window: it holds what lies beyond the range.
template <class T> void findModes(const T* bins, z32s count, z32s halfWidth, z32s* modes) {
    const auto risesAt = [&](z32s bin) { // the mean of the window lies above the bin
        z64f weights = 0, moment = 0;
        for (z32s j = std::max(-halfWidth, -bin); j <= halfWidth && bin + j < count - 1; ++j) {
            const z64f weight = z64f(bins[bin + j]) * (1 - z64f(j) * j / (z64f(halfWidth) * halfWidth));
            weights += weight;
            moment += j * weight;
        }
        return weights > 0 && 1000 * moment >= weights;
    };
    for (z32s i = 0; i < count; ++i) modes[i] = i > 0 && !risesAt(i) ? modes[i - 1] : i;
    for (z32s i = count - 2; i >= 0; --i)
        if (risesAt(i)) modes[i] = modes[i + 1];
}
