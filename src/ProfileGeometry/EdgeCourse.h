// How an edge runs, also told by what is seen of it beyond its region.
//
// The pixels of a sharp edge form stairs. While it crosses only few rows or columns, they hardly tell its
// direction, and the longer it is, the better they do. So such an edge is followed to where it ends, as long
// as one straight line leads through the pixels of the region and those beyond.
#pragma once

#include "ProfileGeometry/EdgeLines.h"

#include <algorithm>
#include <cmath>

class EdgeCourse {
public:
    // `scatter`: how far single pixels may lie off the edge.
    EdgeCourse(const EdgeLine& line, z64f rowPitch, z64f scatter = 1)
        : line_(line),
          alongPitch_(line.alongX ? 1 : rowPitch),
          acrossPitch_(line.alongX ? rowPitch : 1),
          scatter_(scatter),
          first_(toInt64(std::ceil(line.first / alongPitch_))),
          last_(toInt64(std::floor(line.last / alongPitch_))),
          isOpen_(line.slopeDoubt(rowPitch) * (line.last - line.first) > leastDoubt * acrossPitch_) {}

    // crossAt(place, at, &edge) looks for the edge near `at`, all in pixels along and across; startRound() is
    // called before each round over all places.
    template <class StartRound, class CrossAt> zResult follow(StartRound&& startRound, CrossAt&& crossAt) {
        const z64s middle = (first_ + last_) / 2;
        z64s low = first_, high = last_;
        for (bool goesOn = isOpen_; goesOn;) {
            const z64s more = (high - low) / 2, begin = low, end = high;
            edges_.clear();
            startRound();
            TRY(collect(middle, begin - more, crossAt, &low));
            TRY(collect(middle + 1, end + more, crossAt, &high));
            goesOn = (low < begin || high > end) && straighten(low, high);
        }
        return 1;
    }

    const EdgeLine& line() const { return line_; }

private:
    static constexpr z64f leastDoubt = 0.15; // pixels, from end to end

    // From a place on, until the edge ends.
    template <class CrossAt> zResult collect(z64s from, z64s to, CrossAt&& crossAt, z64s* last) {
        constexpr z64s mostMissed = 20; // a bead or a chip
        const z64s step = to < from ? -1 : 1;
        *last = from;
        for (z64s place = from; place != to + step; place += step) {
            const z64f along = z64f(place) * alongPitch_, at = line_.at(along) / acrossPitch_;
            z64f edge = 0;
            if (crossAt(place, at, &edge) && std::abs(edge - at) < scatter_ + 1) {
                TRY(edges_.append(line_.alongX ? EdgePoint{along, edge * acrossPitch_}
                                               : EdgePoint{edge, along}));
                *last = place;
            } else if (isBeyond(place) && std::abs(place - *last) > mostMissed)
                break;
        }
        return 1;
    }
    bool isBeyond(z64s place) const { return place < first_ || place > last_; }

    // Takes the line through all of it, if there is one.
    bool straighten(z64s low, z64s high) {
        constexpr z64f more = 0.1; // of the pixels
        EdgeLine whole = line_;
        for (const z64f limit : {scatter_ + 1, scatter_})
            if (!moveLine(edges_, limit * acrossPitch_, whole)) return false;
        const z64f usual = shareOff(line_, false) + more;
        if (shareOff(whole, false) > usual || shareOff(whole, true) > usual) return false;
        whole.followed = z64f(high - low) * alongPitch_;
        line_ = whole;
        return true;
    }
    // How many pixels can't be those of a line, in the region or beyond.
    z64f shareOff(const EdgeLine& line, bool beyond) const {
        constexpr z64f slack = 0.3; // pixels, as stairs pull the line to them
        const z64f most = (line.sharpness / 2 + slack) * acrossPitch_;
        z64f off = 0, count = 0;
        for (const EdgePoint& p : edges_) {
            if (isBeyond(std::lround(line.along(p) / alongPitch_)) != beyond) continue;
            ++count, off += std::abs(line.offset(p)) > most;
        }
        return off / std::max(count, 1.0);
    }

    EdgeLine line_;
    const z64f alongPitch_, acrossPitch_; // columns
    const z64f scatter_;                  // pixels
    const z64s first_, last_;             // places in the region
    const bool isOpen_;                   // which way it runs
    Buffer<EdgePoint> edges_;
};
