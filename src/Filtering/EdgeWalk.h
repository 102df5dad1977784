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
//
// Pixels on the upper half between both sides are -2: those of an edge that the sensor smears, of a narrow
// chamfer, or of a wall that it sees. They belong to the solid side, but for walls. These show on one side of
// a hole only, as at most `widestWall` pixels: there the edge lies as far in them as on its other sides.
// Where there are clearly more, as on a thread, only the outer ones are of the wall.
//
// A round judges its crossings by what all those of the round before have told: how many pixels are missing,
// how smeared edges are, how wide the usual gap between both sides is, and whether anything is seen beyond
// the edge at all. So the first round takes edges as they come: none is unsure yet.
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
        z64s edges = 0, between = 0;
        for (z64s i = 0; i < widest; ++i) edges += widths_[i], between += i * widths_[i];
        smeared_ = edges > 0 ? z64f(between) / z64f(edges) : 0;
        nearest_ = nearest();
        std::fill_n(widths_, widest, 0);
        std::fill_n(gapWidths_, widest, 0);
        seen_ = gaps_ = open_ = crossed_ = 0;
    }

    template <class SampleAt>
    bool cross(z64f at, z32s towards, z64s window, SampleAt&& sampleAt, z64f* edge, z64f widestWall = 0) {
        const z64s middle = toInt64(std::floor(at + 0.5));
        const auto seenAt = [&](z64s t) { return sampleAt(middle + towards * t); };
        bool isWall = widestWall > 0;
        const auto sideAt = [&](z64s t) { // 1 on the solid side, -1 on the other one
            const z32s sample = seenAt(t);
            return sample == between ? (isWall ? -1 : 1) : sample;
        };
        z64s from = -window, solid, other;
        findSides(sideAt, from, window, solid, other);
        z64f smeared = smeared_;
        constexpr z64f unlimited = 1000;
        if (isWall && widestWall < unlimited && other != -none) {
            constexpr z64f most = 2;
            const z64s reach = window + widest + toInt64(widestWall);
            const z64f beside = z64f(widthBetween(seenAt, other, reach)) - widestWall;
            smeared = std::min(smeared, std::max(beside, 1.0));
            isWall = beside <= most;
            if (!isWall) {
                from -= toInt64(widestWall);
                findSides(sideAt, from, from + 2 * window, solid, other);
            }
        }
        isInside_ = other < from && solid == from;
        if (solid == none) {
            isAtGap_ = true;
            for (z64s t = 0; t <= window && isAtGap_; ++t) isAtGap_ = seenAt(t) == 0;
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
        z64s width = 0;
        while (width + 1 < widest && seenAt(isWall ? other - width : solid + width) == between) ++width;
        widths_[width] += !(widestWall > 0);
        const z64f begin = isOpen ? z64f(solid) - 0.5 - missing_ / (1 - missing_) : z64f(solid + other) / 2;
        *edge = z64f(middle) + towards * (begin + (isWall ? -std::min(z64f(width), smeared) : widestWall));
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
    static constexpr z32s between = -2;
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
    // Of the strip of pixels between both sides that `t` lies in.
    template <class SeenAt> static z64s widthBetween(SeenAt&& seenAt, z64s t, z64s reach) {
        z64s first = t, end = t + 1;
        while (first >= -reach && seenAt(first) == between) --first;
        while (end <= reach && seenAt(end) == between) ++end;
        return end - first - 1;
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
    z64s widths_[widest] = {}; // how many edges without a wall have that many pixels between both sides
    z64f smeared_ = 0;         // the mean of these, in the last round
    bool isAtGap_ = false, isInside_ = false, wasOpen_ = false, hasSeen_ = false;
    z64f missing_ = 0; // share of the pixels on the solid side, in the last round
};
