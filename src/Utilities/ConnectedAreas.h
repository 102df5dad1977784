// Connected areas of a map: pixels of one class that touch each other, corners included. Exact for any shape.
//
//     ConnectedAreas areas;
//     TRY(areas.find(rows, columns, [&](z64s y, z64s x) { return mask.at(y, x); })); // 0: in no area
//     for (z64s area = 0; area < areas.count(); ++area) ... areas.size(area) ...
//     areas.forEachStretch(0, rows, [&](z64s y, z64s begin, z64s end, z64s area) {...});
//
// Areas are numbered in the order of their last pixels. Rows are kept as stretches of pixels.
#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <numeric>

class ConnectedAreas {
public:
    template <class ClassAt> zResult find(z64s rows, z64s columns, ClassAt&& classAt) {
        stretches_.clear();
        TRY(rows_.allocate(rows + 1));
        for (z64s y = 0; y < rows; ++y) {
            z64s above = y > 0 ? rows_[y - 1] : 0;
            z32s value = columns > 0 ? classAt(y, 0) : 0;
            for (z32s begin = 0, end; begin < columns; begin = end) {
                const z32s own = value;
                for (end = begin + 1; end < columns && (value = classAt(y, end)) == own;) ++end;
                if (!own) continue;
                const z32s index = z32s(stretches_.size());
                TRY(stretches_.append({begin, end, index, 0, own}));
                while (above < rows_[y] && stretches_[above].end < begin) ++above;
                for (z64s i = above; i < rows_[y] && stretches_[i].begin <= end; ++i)
                    if (stretches_[i].value == own) stretches_[lastOf(i)].next = index;
            }
            rows_[y + 1] = stretches_.size();
        }
        return number();
    }

    z64s count() const { return areas_.size(); }
    z64s size(z64s area) const { return areas_[area].size; } // pixels
    z32s classOf(z64s area) const { return areas_[area].value; }

    // Numbers the areas from 1 on by size, the largest first; those of `fewest` pixels or fewer get 0.
    zResult rank(z64s fewest, Buffer<z32s>& ranks) const {
        Buffer<z32s> order;
        TRY(ranks.allocate(count()));
        TRY(order.allocate(count()));
        std::iota(order.begin(), order.end(), 0);
        std::stable_sort(order.begin(), order.end(), [&](z32s a, z32s b) { return size(a) > size(b); });
        for (z64s i = 0; i < count() && size(order[i]) > fewest; ++i) ranks[order[i]] = z32s(i + 1);
        return 1;
    }

    // In rows `first` to `last - 1`.
    template <class Visit> void forEachStretch(z64s first, z64s last, Visit&& visit) const {
        for (z64s y = first; y < last; ++y)
            for (z64s i = rows_[y]; i < rows_[y + 1]; ++i)
                visit(y, z64s(stretches_[i].begin), z64s(stretches_[i].end),
                      z64s(stretches_[stretches_[i].next].area));
    }

private:
    struct Stretch {
        z32s begin, end;
        z32s next; // a later one of its area; the last one has itself
        z32s area; // of the last one
        z32s value;
    };
    struct Area {
        z64s size;
        z32s value;
    };

    z64s lastOf(z64s index) {
        while (stretches_[index].next != index)
            index = stretches_[index].next = stretches_[stretches_[index].next].next;
        return index;
    }

    zResult number() {
        areas_.clear();
        for (z64s i = stretches_.size() - 1; i >= 0; --i)
            stretches_[i].next = stretches_[stretches_[i].next].next; // that is the last one already
        for (z64s i = 0; i < stretches_.size(); ++i) {
            if (stretches_[i].next != i) continue;
            stretches_[i].area = z32s(areas_.size());
            TRY(areas_.append({0, stretches_[i].value}));
        }
        for (const Stretch& stretch : stretches_)
            areas_[stretches_[stretch.next].area].size += stretch.end - stretch.begin;
        return 1;
    }

    Buffer<Stretch> stretches_;
    Buffer<z64s> rows_; // the first stretch of each
    Buffer<Area> areas_;
};
