#include "Filtering/SurfaceSmoothing.h"

#include "Filtering/RawHeights.h"
#include "Filtering/SmoothRows.h"

#include <algorithm>
#include <limits>

namespace {

// Means are taken in eighths of a step, or rounding them four times would be seen.
constexpr z32s parts = 3; // bits

struct Range {
    z32s lowest = std::numeric_limits<z32s>::max(), highest = std::numeric_limits<z32s>::min();
};

WIDE_LOOPS Range rangeOf(const z32s* heights, const z16s* mask, z64s count) {
    z32s lowest = Range().lowest, highest = Range().highest;
    for (z64s x = 0; x < count; ++x) {
        const z32s valid = -z32s(mask[x] > 0);
        lowest = std::min(lowest, (heights[x] & valid) | (Range().lowest & ~valid));
        highest = std::max(highest, (heights[x] & valid) | (Range().highest & ~valid));
    }
    return {lowest, highest};
}

// In finer steps from `middle` on. No scan is so high that these don't fit.
WIDE_LOOPS void load(const z32s* heights, const z16s* mask, z32s middle, z64s count, z32s* values) {
    for (z64s x = 0; x < count; ++x)
        values[x] = z32s(z32u(lowered(heights[x], middle)) << parts) & -z32s(mask[x] > 0);
}
WIDE_LOOPS void takeAway(const z32s* smoothed, const z16s* mask, z64s count, z32s* values) {
    for (z64s x = 0; x < count; ++x) values[x] = lowered(values[x], smoothed[x]) & -z32s(mask[x] > 0);
}
WIDE_LOOPS void store(const z32s* smoothed, const z32s* rest, const z16s* mask, const z32s* old, z32s middle,
                      z64s count, z32s* heights) {
    for (z64s x = 0; x < count; ++x) {
        const z32s valid = -z32s(mask[x] > 0);
        const z32s height = middle + (z32s(z32u(smoothed[x]) + z32u(rest[x]) + (1 << (parts - 1))) >> parts);
        heights[x] = (height & valid) | (old[x] & ~valid);
    }
}

struct Smoothing {
    const Map<z32s>& heights;
    const Map<z16s>& mask;
    const z32s* measured;
    z64s radius, wide;
    z32s middle; // of the heights

    z64s reach() const { return 2 * (radius + wide); } // in rows, from which a height follows

    template <class Sum> zResult run(z64s begin, z64s end) const {
        const z64s columns = mask.columns, first = std::max<z64s>(begin - reach(), 0), kept = 2 * wide + 1;
        SmoothRows<Sum> means, rests;
        Buffer<z32s> values, smoothed; // a row, and those that wait for their rest
        TRY(means.make(mask, radius, first));
        TRY(rests.make(mask, wide, first));
        TRY(values.allocate(columns));
        TRY(smoothed.allocate(kept * columns));
        const auto loadRow = [&](z64s y) {
            load(&measured[y * columns], mask.row(y), middle, columns, values.data());
        };
        for (z64s y = first; y < end + reach(); ++y) {
            if (y < mask.rows) loadRow(y);
            const z64s own = y - 2 * radius, done = own - 2 * wide;
            if (own < first) {
                means.next(values.data(), smoothed.data());
                continue;
            }
            z32s* const row = &smoothed[own % kept * columns];
            means.next(values.data(), row);
            if (own < mask.rows) {
                loadRow(own);
                takeAway(row, mask.row(own), columns, values.data());
            }
            rests.next(values.data(), values.data());
            if (done >= begin)
                store(&smoothed[done % kept * columns], values.data(), mask.row(done),
                      &measured[done * columns], middle, columns, heights.row(done));
        }
        return 1;
    }
};

}

zResult smoothSurface(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                      const z32s* measured, z64s radius) {
    Buffer<Range> ranges; // of the rows
    TRY(ranges.allocate(mask.rows));
    TRY(runInBands(queue, mask.rows, [&](z64s y) {
        ranges[y] = rangeOf(&measured[y * mask.columns], mask.row(y), mask.columns);
    }));
    Range all;
    for (const Range& row : ranges)
        all = {std::min(all.lowest, row.lowest), std::max(all.highest, row.highest)};
    if (all.lowest > all.highest) all = {0, 0};
    constexpr z64f mostSum = 1u << 31;
    const z64s used = std::clamp<z64s>(radius, 0, std::max(mask.rows, mask.columns)), wide = used + 2;
    const Smoothing smoothing{heights, mask, measured,
                              used,    wide, z32s((z64s(all.lowest) + all.highest) / 2)};
    const z64f window = std::pow(2 * z64f(wide) + 1, 2),
               largest = (z64f(all.highest) - all.lowest + 2) * (1 << parts);
    const z64s most = mask.rows / (2 * smoothing.reach()) + 1; // every band begins with the rows around it
    return runInBands(queue, std::min(most, RvoJobQueue_ThreadCount(queue)), 0, mask.rows,
                      [&](z64s begin, z64s end) {
                          return window * largest < mostSum ? smoothing.run<z32u>(begin, end)
                                                            : smoothing.run<z64u>(begin, end);
                      });
}
