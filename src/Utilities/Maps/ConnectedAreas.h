// Connected areas of a map: pixels of one class that touch each other. Exact for any shape.
//
//     ConnectedAreas areas;
//     TRY(areas.find(rows, columns, [&](z64s y, z64s x) { return mask.at(y, x); }));
//     areas.forEachStretch(0, rows, [&](z64s y, z64s begin, z64s end, z64s area) {...});
//
// Pixels of value 0 are in no area. With Corners::Apart, pixels that touch only at a corner are apart. Areas
// are numbered in the order of their last pixels. Rows are kept as stretches of pixels. With a queue, these
// are looked for in bands.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <numeric>

enum class Corners { Touch, Apart };

class ConnectedAreas {
public:
    ConnectedAreas(Corners corners = Corners::Touch) : reach_(corners == Corners::Touch) {}

    template <class ClassAt>
    zResult find(z64s rows, z64s columns, ClassAt&& classAt, RvoJobQueue* queue = nullptr) {
        return join(rows, queue, [&](z64s y, auto&& visit) {
            z32s value = columns > 0 ? classAt(y, 0) : 0;
            for (z32s begin = 0, end; begin < columns; begin = end) {
                const z32s own = value;
                for (end = begin + 1; end < columns && (value = classAt(y, end)) == own;) ++end;
                if (own) visit(begin, end, own);
            }
        });
    }

    // The same with stretches that the caller finds: stretchesOf(y, visit) calls visit(begin, end, class)
    // from left to right.
    template <class StretchesOf> zResult join(z64s rows, RvoJobQueue* queue, StretchesOf&& stretchesOf) {
        TRY(rows_.allocate(rows + 1));
        TRY(runInBands(queue, rows, [&](z64s y) {
            z64s count = 0;
            stretchesOf(y, [&](z32s, z32s, z32s) { ++count; });
            rows_[y + 1] = count;
        }));
        std::partial_sum(rows_.begin(), rows_.end(), rows_.begin());
        TRY(stretches_.allocate(rows_[rows]));
        TRY(runInBands(queue, rows, [&](z64s y) {
            z64s index = rows_[y];
            stretchesOf(y, [&](z32s begin, z32s end, z32s value) {
                stretches_[index] = {begin, end, value, z32s(index)};
                ++index;
            });
        }));
        for (z64s y = 1; y < rows; ++y) joinToRowAbove(y);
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
                visit(y, z64s(stretches_[i].begin), z64s(stretches_[i].end), z64s(stretches_[i].area));
    }

private:
    struct Stretch {
        z32s begin, end;
        z32s value;
        z32s area; // until they are numbered: an earlier stretch of the same area; the first one has itself
    };
    struct Area {
        z64s size;
        z32s value;
    };

    void joinToRowAbove(z64s y) {
        z64s above = rows_[y - 1];
        for (z64s index = rows_[y]; index < rows_[y + 1]; ++index) {
            const Stretch own = stretches_[index];
            while (above < rows_[y] && stretches_[above].end + reach_ <= own.begin) ++above;
            for (z64s i = above; i < rows_[y] && stretches_[i].begin < own.end + reach_; ++i) {
                if (stretches_[i].value != own.value) continue;
                const z32s a = firstOf(z32s(i)), b = firstOf(z32s(index));
                stretches_[std::max(a, b)].area = std::min(a, b);
            }
        }
    }

    z32s firstOf(z32s index) {
        while (stretches_[index].area != index)
            index = stretches_[index].area = stretches_[stretches_[index].area].area;
        return index;
    }

    zResult number() {
        z32s count = 0;
        for (z64s i = 0; i < stretches_.size(); ++i) {
            count += stretches_[i].area == i;
            stretches_[i].area = stretches_[stretches_[i].area].area; // that is the first one already
        }
        Buffer<z32s> numbers; // from 1, by the first stretch
        TRY(numbers.allocate(stretches_.size()));
        TRY(areas_.allocate(count));
        for (z64s i = stretches_.size() - 1; i >= 0; --i) {
            Stretch& stretch = stretches_[i];
            z32s& number = numbers[stretch.area];
            if (!number) number = count--;
            stretch.area = number - 1;
            Area& area = areas_[stretch.area];
            area = {area.size + stretch.end - stretch.begin, stretch.value};
        }
        return 1;
    }

    z32s reach_; // 1 when stretches that touch at a corner hang together
    Buffer<Stretch> stretches_;
    Buffer<z64s> rows_; // the first stretch of each
    Buffer<Area> areas_;
};
