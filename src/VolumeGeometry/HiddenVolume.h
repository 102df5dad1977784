// How much of a volume below a face may be wrong where the sensor saw nothing, in pixels times height steps.
#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

struct HiddenVolume {
    // Behind a steep wall in shadow lies either the rim or the floor, and the gap was filled with a slope
    // between them.
    z64f behindWalls = 0;
    // Where the ground bends on both sides of a gap it goes on doing so, and the gap was filled evenly.
    z64f belowBends = 0;
};

// isSeen(pixel) and isInside(pixel) tell of a measured height and of the hollow.
template <class IsSeen, class IsInside>
HiddenVolume hiddenVolume(const Map<z32s>& heights, IsSeen&& isSeen, IsInside&& isInside) {
    const auto alongLines = [&](z64s lines, z64s length, auto&& indexOf) {
        HiddenVolume hidden;
        for (z64s line = 0; line < lines; ++line) {
            const auto heightAt = [&](z64s i) { return z64f(heights.data[indexOf(line, i)]); };
            // How steeply the surface falls towards a gap.
            const auto fallTo = [&](z64s end, z64s step, z64s gap) {
                constexpr z64s most = 8; // pixels
                z64s count = 0;
                for (z64s i = end + step; count < std::min(gap, most) && i >= 0 && i < length; i += step) {
                    if (!isSeen(indexOf(line, i))) break;
                    ++count;
                }
                return count > 0 ? (heightAt(end + count * step) - heightAt(end)) / z64f(count) : 0;
            };
            z64s last = -1; // pixel that was seen
            for (z64s i = 0; i < length; ++i) {
                if (!isSeen(indexOf(line, i))) continue;
                const z64s gap = i - last - 1;
                const bool isInHollow = gap > 0 && last >= 0 &&
                                        (isInside(indexOf(line, last + 1)) || isInside(indexOf(line, i - 1)));
                if (isInHollow) { // the ground as a parabola
                    const z64f before = heightAt(last), behind = heightAt(i),
                               fallBefore = fallTo(last, -1, gap), fallBehind = fallTo(i, 1, gap);
                    hidden.behindWalls += 0.5 * z64f(gap) * std::abs(behind - before);
                    hidden.belowBends += z64f(gap * gap) / 12 * (fallBefore + fallBehind);
                }
                last = i;
            }
        }
        return hidden;
    };
    const z64s columns = heights.columns;
    const HiddenVolume ofRows =
                           alongLines(heights.rows, columns, [=](z64s y, z64s x) { return y * columns + x; }),
                       ofColumns =
                           alongLines(columns, heights.rows, [=](z64s x, z64s y) { return y * columns + x; });
    return {std::max(ofRows.behindWalls, ofColumns.behindWalls),
            std::max(std::abs(ofRows.belowBends), std::abs(ofColumns.belowBends))};
}
