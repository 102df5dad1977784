// Places where two views show the same surface apart, and the small motion that mends most of that.
#pragma once

#include "Utilities/Median.h"

#include <cmath>

// leftOf(gap) tells what the motion leaves of a gap, in mm, and fit(limit) finds a better motion from those
// of which less than `limit` is left. At last `limit` tells from which width on they are something else, such
// as edges and places that only one view shows. Noise and edges may be `narrowest` mm wide.
template <class Gap, class LeftOf, class Fit>
zResult closeGaps(Buffer<Gap>& gaps, LeftOf&& leftOf, Fit&& fit, z64f& limit, z64f narrowest = 0.03) {
    constexpr z64f widest = 3, closer = 3; // mm
    constexpr z64f mostMedians = 4;
    Buffer<z64f> sizes;
    TRY(sizes.allocate(gaps.size()));
    for (z64f reach = widest; reach > narrowest; reach /= closer) {
        for (z64s i = 0; i < gaps.size(); ++i) {
            gaps[i].left = leftOf(gaps[i]);
            sizes[i] = std::abs(gaps[i].left);
        }
        limit = std::max(reach, mostMedians * medianOf(sizes));
        fit(limit);
    }
    return 1;
}
