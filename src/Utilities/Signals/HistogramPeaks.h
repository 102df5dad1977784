// The peaks of a histogram, and what belongs to each.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>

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
