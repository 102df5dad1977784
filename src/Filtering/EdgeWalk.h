// Where a line of pixels crosses the edge of something, between the pixels and without bias.
//
//     EdgeWalk walk;
//     walk.start();                                      // before each round over an edge
//     z64f edge;
//     if (walk.cross(at, towards, window, sampleAt, &edge)) ...
//
// `at` is where the edge should be, and `towards` (1 or -1) leads to its solid side. sampleAt(position) is 1
// for pixels of that, -1 for others and 0 for those without data. Where nothing is seen beside the solid
// side, its last pixels may be missing too: the mean of that is taken off, from the second round on.
#pragma once

#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

class EdgeWalk {
public:
    void start() {
        if (seen_ > 0) missing_ = std::min(z64f(gaps_) / z64f(seen_), 0.5);
        seen_ = gaps_ = open_ = crossed_ = 0;
    }

    template <class SampleAt>
    bool cross(z64f at, z32s towards, z64s window, SampleAt&& sampleAt, z64f* edge) {
        const z64s middle = toInt64(std::floor(at + 0.5));
        z64s errors = 0, least = 0, split = -window; // errors if the solid side begins at t
        for (z64s t = -window; t <= window; ++t) {
            if (errors < least || (errors == least && std::abs(t) < std::abs(split)))
                least = errors, split = t;
            errors += sampleAt(middle + towards * t);
        }
        constexpr z64s none = 1 << 30, nearest = 4;
        z64s solid = none, other = -none;
        for (z64s t = split; t <= window && solid == none; ++t)
            if (sampleAt(middle + towards * t) > 0) solid = t;
        for (z64s t = split - 1; t >= -window && other == -none; --t)
            if (sampleAt(middle + towards * t) < 0) other = t;
        if (solid == none) return false;
        for (z64s t = solid + 1; t <= solid + 3; ++t) {
            ++seen_;
            gaps_ += sampleAt(middle + towards * t) <= 0;
        }
        const bool isOpen = solid - other > nearest;
        ++crossed_;
        open_ += isOpen;
        const z64f begin = isOpen ? z64f(solid) - 0.5 - missing_ / (1 - missing_) : z64f(solid + other) / 2;
        *edge = z64f(middle) + towards * begin;
        return true;
    }

    // Whether nothing is seen beside the solid side. Gaps then shift edges to the same side.
    bool isOpen() const { return 2 * open_ > crossed_; }
    // What gaps add to the variance of the edges.
    z64f gapVariance() const { return missing_ / ((1 - missing_) * (1 - missing_)) / (isOpen() ? 1 : 2); }

private:
    z64s seen_ = 0, gaps_ = 0, open_ = 0, crossed_ = 0;
    z64f missing_ = 0; // share of the pixels on the solid side, in the last round
};
