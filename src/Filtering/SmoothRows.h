// The moving average over a map, taken twice, in one pass down its rows. All sums are whole numbers, so it
// doesn't matter where the rows begin.
#pragma once

#include "Platform/Class.h"
#include "Platform/WideLoops.h"

#include <cmath>
#include <type_traits>

// Sum is z32u where the sum of a window fits into 32 bits with its sign, else z64u. What is lost on the way
// to it doesn't matter.
template <class Sum> class SmoothRows {
public:
    // Rows come from row `first` on. The results are right from row first + 2 * radius on, or from 0.
    zResult make(const Map<z16s>& marks, z64s radius, z64s first) {
        marks_ = marks;
        radius_ = radius;
        first_ = next_ = first;
        const z64s columns = marks.columns, padded = columns + 2 * radius + 1;
        for (Buffer<z32s>* rows : {&values_, &means_}) TRY(rows->allocate(height() * columns));
        for (Buffer<Sum>* sums : {&valueSums_, &meanSums_}) TRY(sums->allocate(padded));
        TRY(counts_.allocate(padded));
        TRY(windowCounts_.allocate(columns));
        TRY(windows_.allocate(columns));
        return shares_.allocate((radius + 1) * columns);
    }
    // Takes the next row, with 0 where nothing is measured, and gives the one 2 * radius before it. Beyond
    // the map there are no rows.
    void next(const z32s* values, z32s* smoothed) {
        const z64s columns = marks_.columns, y = next_++, middle = y - radius_;
        count(y, 1);
        count(y - height(), -1);
        addWindows(counts_.data(), radius_, columns, windowCounts_.data());
        Real* const shares = sharesOf(middle);
        findShares(windowCounts_.data(), columns, shares);

        slide(isInside(y) ? values : nullptr, &values_[y % height() * columns], valueSums_);
        z32s* const means = smoothed; // for now
        if (isInside(middle)) {
            addWindows(valueSums_.data(), radius_, columns, windows_.data());
            divide(windows_.data(), shares, marks_.row(middle), columns, means);
        }
        slide(isInside(middle) ? means : nullptr, &means_[y % height() * columns], meanSums_);
        if (!isInside(middle - radius_)) return;
        addWindows(meanSums_.data(), radius_, columns, windows_.data());
        divide(windows_.data(), sharesOf(middle - radius_), nullptr, columns, smoothed);
    }

private:
    using Real = std::conditional_t<sizeof(Sum) == 4, z32f, z64f>;
    using Signed = std::make_signed_t<Sum>;

    z64s height() const { return 2 * radius_ + 1; } // of the window
    bool isInside(z64s y) const { return y >= first_ && y < marks_.rows; }
    Real* sharesOf(z64s y) { return &shares_[(y + height()) % (radius_ + 1) * marks_.columns]; }

    void count(z64s y, z32s sign) {
        if (isInside(y)) addMarks(marks_.row(y), sign, marks_.columns, counts_.data() + radius_ + 1);
    }
    // The new row takes the place of the one that leaves the window.
    void slide(const z32s* row, z32s* old, Buffer<Sum>& sums) {
        Sum* const columns = sums.data() + radius_ + 1;
        if (row)
            replace(row, marks_.columns, old, columns);
        else
            remove(marks_.columns, old, columns);
    }

    WIDE_LOOPS static void addMarks(const z16s* marks, z32s sign, z64s count, z32u* counts) {
        for (z64s x = 0; x < count; ++x) counts[x] += marks[x] > 0 ? z32u(sign) : 0;
    }
    WIDE_LOOPS static void replace(const z32s* row, z64s count, z32s* old, Sum* sums) {
        for (z64s x = 0; x < count; ++x) {
            sums[x] += Sum(row[x]) - Sum(old[x]);
            old[x] = row[x];
        }
    }
    WIDE_LOOPS static void remove(z64s count, z32s* old, Sum* sums) {
        for (z64s x = 0; x < count; ++x) {
            sums[x] -= Sum(old[x]);
            old[x] = 0;
        }
    }
    // Zeros surround the columns.
    template <class Item>
    static void addWindows(const Item* columns, z64s radius, z64s count, Item* windows) {
        Item sum = 0;
        for (z64s x = radius + 1; x < 2 * radius + 1; ++x) sum += columns[x];
        for (z64s x = 0; x < count; ++x) windows[x] = sum += columns[x + 2 * radius + 1] - columns[x];
    }
    WIDE_LOOPS static void findShares(const z32u* counts, z64s count, Real* shares) {
        for (z64s x = 0; x < count; ++x) shares[x] = 1 / Real(z32s(counts[x] > 0 ? counts[x] : 1));
    }
    static void divide(const Sum* sums, const Real* shares, const z16s* marks, z64s count, z32s* means) {
        if (marks)
            divideValid(sums, shares, marks, count, means);
        else
            divideAll(sums, shares, count, means);
    }
    static z32s meanOf(Sum sum, Real share) {
        const Real mean = Real(Signed(sum)) * share;
        return z32s(mean + std::copysign(Real(0.5), mean));
    }
    WIDE_LOOPS static void divideValid(const Sum* sums, const Real* shares, const z16s* marks, z64s count,
                                       z32s* means) {
        for (z64s x = 0; x < count; ++x) means[x] = meanOf(sums[x], shares[x]) & -z32s(marks[x] > 0);
    }
    WIDE_LOOPS static void divideAll(const Sum* sums, const Real* shares, z64s count, z32s* means) {
        for (z64s x = 0; x < count; ++x) means[x] = meanOf(sums[x], shares[x]);
    }

    Map<z16s> marks_;
    z64s radius_ = 0, first_ = 0, next_ = 0;
    Buffer<z32s> values_, means_;      // the rows in both windows
    Buffer<Sum> valueSums_, meanSums_; // of the columns
    Buffer<z32u> counts_, windowCounts_;
    Buffer<Sum> windows_;
    Buffer<Real> shares_; // of one pixel in its mean, for the rows between both windows
};
