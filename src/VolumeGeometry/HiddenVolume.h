// How much of a volume below a face may be wrong where the sensor saw nothing.
#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

// Behind a steep wall in shadow lies either the rim or the floor, and the gap was filled with a slope between
// them. In pixels times height steps; isSeen(pixel) and isInside(pixel) tell of a measured height and of the
// hollow.
template <class IsSeen, class IsInside>
z64f hiddenVolume(const Map<z32s>& heights, IsSeen&& isSeen, IsInside&& isInside) {
    const auto alongLines = [&](z64s lines, z64s length, auto&& indexOf) {
        z64f hidden = 0;
        for (z64s line = 0; line < lines; ++line) {
            z64s last = -1; // pixel that was seen
            for (z64s i = 0; i < length; ++i) {
                const z64s index = indexOf(line, i);
                if (!isSeen(index)) continue;
                if (last >= 0 && i - last > 1 &&
                    (isInside(indexOf(line, last + 1)) || isInside(indexOf(line, i - 1))))
                    hidden += 0.5 * z64f(i - last - 1) *
                              std::abs(z64f(heights.data[index]) - heights.data[indexOf(line, last)]);
                last = i;
            }
        }
        return hidden;
    };
    const z64s columns = heights.columns;
    return std::max(alongLines(heights.rows, columns, [=](z64s y, z64s x) { return y * columns + x; }),
                    alongLines(columns, heights.rows, [=](z64s x, z64s y) { return y * columns + x; }));
}
