// Where a line of pixels crosses the edge of something, between the pixels and without bias.
//
//     EdgeWalk walk;
//     walk.start();                                      // before each round over an edge
//     z64f edge;
//     if (walk.cross(at, towards, window, sampleAt, &edge)) ...
//
// `at` is where the edge should be, and `towards` (1 or -1) leads to its solid side. sampleAt(position) is 1
// for pixels of that, -1 for others and 0 for those without data. Where nothing is seen beside the solid
// side, its last pixels may be missing too: from the second round on, the edge moves out by their mean
// number.
//
// A round judges its crossings by what all those of the round before have told: how many pixels are missing,
// how wide the usual gap between both sides is, and whether anything is seen beyond the edge at all. So the
// first round takes edges as they come: none is unsure yet.
#pragma once

#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

class EdgeWalk {
public:
    void start() {
        hasSeen_ = crossed_ > 0;
        wasOpen_ = isOpen();
        if (seen_ > 0) missing_ = std::min(z64f(gaps_) / z64f(seen_), 0.5);
        nearest_ = nearest();
        std::fill_n(gapWidths_, widest, 0);
        seen_ = gaps_ = open_ = crossed_ = 0;
    }

    template <class SampleAt>
    bool cross(z64f at, z32s towards, z64s window, SampleAt&& sampleAt, z64f* edge) {
        const z64s middle = toInt64(std::floor(at + 0.5));
        const auto sideAt = [&](z64s t) -> z32s { return sampleAt(middle + towards * t); };
        z64s solid, other;
        findSides(sideAt, -window, window, solid, other);
        isInside_ = other < -window && solid == -window;
        if (solid == none) {
            isAtGap_ = true;
            for (z64s t = 0; t <= window && isAtGap_; ++t) isAtGap_ = sideAt(t) == 0;
            return false;
        }
        for (z64s t = solid + 1; t <= solid + 3; ++t) {
            ++seen_;
            gaps_ += sideAt(t) <= 0;
        }
        const bool isOpen = solid - other > nearest_;
        ++gapWidths_[std::min(solid - other, widest) - 1];
        ++crossed_;
        open_ += isOpen;
        constexpr z64f few = 0.02; // where hardly any pixel is missing by chance, each gap is a shadow
        isAtGap_ = solid - other > (missing_ < few ? 1 : 2);
        *edge = z64f(middle) +
                towards * (isOpen ? z64f(solid) - 0.5 - missing_ / (1 - missing_) : z64f(solid + other) / 2);
        return true;
    }

    // Whether the last edge, found or not, lies at or in a gap, while most of them are sharp: the solid side
    // may go on in it.
    bool isUnsure() const { return isAtGap_ && hasSeen_ && !wasOpen_; }
    // Whether the last edge isn't one: all pixels belong to the solid side, which goes on beyond them.
    bool isInside() const { return isInside_; }
    // Whether nothing is seen beside the solid side. Gaps then shift edges to the same side.
    bool isOpen() const { return 2 * open_ > crossed_; }
    // What gaps add to the variance of the edges.
    z64f gapVariance() const { return missing_ / ((1 - missing_) * (1 - missing_)) / (isOpen() ? 1 : 2); }

private:
    static constexpr z64s none = 1 << 30, widest = 8;

    // The first pixel of the solid side, and the last one of the other, where the fewest lie on the wrong
    // one.
    template <class SideAt>
    static void findSides(SideAt&& sideAt, z64s from, z64s to, z64s& solid, z64s& other) {
        const z64s middle = (from + to) / 2;
        z64s errors = 0, least = 0, split = from; // errors if the solid side begins at t
        for (z64s t = from; t <= to; ++t) {
            if (errors < least || (errors == least && std::abs(t - middle) < std::abs(split - middle)))
                least = errors, split = t;
            errors += sideAt(t);
        }
        solid = none, other = -none;
        for (z64s t = split; t <= to && solid == none; ++t)
            if (sideAt(t) > 0) solid = t;
        for (z64s t = split - 1; t >= from - widest && other == -none; --t)
            if (sideAt(t) < 0) other = t;
    }

    // How far both sides may lie apart if the edge is in the middle. Where gaps run along all of it, some are
    // wider than others: either all of them are narrow, or nothing is seen beyond.
    z64s nearest() const {
        constexpr z64s usual = 4, sharp = 5; // or less than one of five edges
        if (sharp * gapWidths_[0] >= crossed_) return usual;
        z64s median = 0, count = gapWidths_[0];
        while (2 * count < crossed_) count += gapWidths_[++median];
        return median + 1 < widest ? median + usual : 2;
    }

    z64s seen_ = 0, gaps_ = 0, open_ = 0, crossed_ = 0;
    z64s gapWidths_[widest] = {}; // how many edges lie in a gap of that many pixels
    z64s nearest_ = 4;
    bool isAtGap_ = false, isInside_ = false, wasOpen_ = false, hasSeen_ = false;
    z64f missing_ = 0; // share of the pixels on the solid side, in the last round
};
