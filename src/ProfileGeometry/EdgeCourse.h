// How an edge runs, also told by what is seen of it beyond its region.
//
// The pixels of a sharp edge form stairs. While it crosses only few rows or columns, they hardly tell its
// direction, and the longer it is, the better they do. So such an edge is followed to where it ends.
#pragma once

#include "ProfileGeometry/EdgeLines.h"

#include <cmath>

class EdgeCourse {
public:
    EdgeCourse(const EdgeLine& line, z64f rowPitch)
        : line_(line),
          alongPitch_(line.alongX ? 1 : rowPitch),
          acrossPitch_(line.alongX ? rowPitch : 1),
          first_(toInt64(std::ceil(line.first / alongPitch_))),
          last_(toInt64(std::floor(line.last / alongPitch_))) {}

    // crossAt(place, at, &edge) looks for the edge near `at`, all in pixels along and across.
    template <class CrossAt> zResult follow(CrossAt&& crossAt) {
        constexpr z64f enough = 4; // rows or columns that it crosses
        const z64s middle = (first_ + last_) / 2;
        z64s low = first_, high = last_;
        bool goesOn = std::abs(line_.slope) * (line_.last - line_.first) < enough * acrossPitch_;
        while (goesOn) {
            const z64s more = (high - low) / 2, begin = low, end = high;
            edges_.clear();
            TRY(collect(middle, begin - more, crossAt, &low));
            TRY(collect(middle + 1, end + more, crossAt, &high));
            goesOn = (low < begin || high > end) && straighten();
        }
        return 1;
    }

    const EdgeLine& line() const { return line_; }

private:
    // From a place on, until the edge ends.
    template <class CrossAt> zResult collect(z64s from, z64s to, CrossAt&& crossAt, z64s* last) {
        constexpr z64s mostMissed = 20; // a bead or a chip
        const z64s step = to < from ? -1 : 1;
        *last = from;
        for (z64s place = from; place != to + step; place += step) {
            const z64f along = z64f(place) * alongPitch_, at = line_.at(along) / acrossPitch_;
            z64f edge = 0;
            if (crossAt(place, at, &edge) && std::abs(edge - at) < scatter + 1) {
                TRY(edges_.append(line_.alongX ? EdgePoint{along, edge * acrossPitch_}
                                               : EdgePoint{edge, along}));
                *last = place;
            } else if ((place < first_ || place > last_) && std::abs(place - *last) > mostMissed)
                break;
        }
        return 1;
    }

    // Takes the line through all of it.
    bool straighten() {
        for (const z64f limit : {scatter + 1, scatter})
            if (!moveLine(edges_, limit * acrossPitch_, line_)) return false;
        return true;
    }

    static constexpr z64f scatter = 1; // pixels that single ones may lie off the edge
    EdgeLine line_;
    const z64f alongPitch_, acrossPitch_; // columns
    const z64s first_, last_;             // places in the region
    Buffer<EdgePoint> edges_;
};
