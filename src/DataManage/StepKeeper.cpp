#include "DataManage/StepKeeper.h"

#include "Filtering/LabelGrowth.h"
#include "Filtering/RawHeights.h"
#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"
#include "Utilities/Median.h"

#include <atomic>
#include <cmath>
#include <limits>

namespace {

constexpr z64f leastStep = 12; // times the noise

// Half of the heights are off by less, as the curvature along rows shows. Where heights are in coarse steps,
// it is mostly none: then only the other places tell.
zResult findNoise(Items<const z16s> mask, const z32s* measured, bool isCoarse, z64f& noise) {
    constexpr z64s samples = 20000;
    constexpr z64f curvatures = 2.45; // root of 6: a single height's noise counts once, twice and once
    Buffer<z64f> bent;
    for (z64s i = 1; i + 1 < mask.count; i += mask.count / samples + 1) {
        const z64f bend = z64f(measured[i - 1]) - 2 * z64f(measured[i]) + measured[i + 1];
        if (mask[i - 1] > 0 && mask[i] > 0 && mask[i + 1] > 0 && (bend != 0 || !isCoarse))
            TRY(bent.append(std::abs(bend) / curvatures));
    }
    noise = bent.empty() ? HUGE_VAL : medianOf(bent);
    return 1;
}

// The same, or how far a filter moves half of the heights, if that's less: many steps would raise the first.
zResult findNoise(const Map<z32s>& heights, const Map<z16s>& mask, const z32s* measured, z64f& noise) {
    constexpr z64s samples = 20000;
    Buffer<z64f> moved;
    for (z64s i = 1; i + 1 < heights.count(); i += heights.count() / samples + 1)
        if (mask.data[i] > 0) TRY(moved.append(std::abs(z64f(heights.data[i]) - measured[i])));
    TRY(findNoise({mask.data, mask.count()}, measured, true, noise));
    noise = std::min(noise, moved.empty() ? 0 : medianOf(moved));
    return 1;
}

// In whole numbers, so that loops are vectorised: whether they are apart by more than a step.
z32u wholeStep(z64f step) {
    constexpr z32u most = std::numeric_limits<z32u>::max();
    return step < most ? z32u(step) : most;
}
bool areApart(z32s height, z32s other, z32u step) {
    return z32u(std::max(height, other)) - z32u(std::min(height, other)) > step;
}

// Whether there are steps from the last heights beside those of a row, which then take their place.
WIDE_LOOPS bool hasStep(const z32s* heights, const z16s* mask, z64s count, z32u step, z32s* last) {
    z32s found = 0;
    for (z64s x = 0; x < count; ++x) {
        const z32s valid = -z32s(mask[x] > 0);
        found |= valid & z32s(areApart(heights[x], last[x], step));
        last[x] = (heights[x] & valid) | (last[x] & ~valid);
    }
    return found;
}

// The cells of a map that show a step, also across a gap.
class StepCells {
public:
    // size: in pixels, of a cell
    StepCells(const Map<z16s>& mask, const z32s* heights, z64f step, z64s size)
        : mask_(mask),
          heights_(heights),
          step_(step),
          wholeStep_(wholeStep(step)),
          size_(size),
          rows_((mask.rows - 1) / size + 1),
          columns_((mask.columns - 1) / size + 1) {}

    zResult find(RvoJobQueue* queue) {
        TRY(hasStep_.allocate(rows_ * columns_));
        TRY(isNear_.allocate(rows_ * columns_));
        TRY(runInBands(queue, rows_, [&](z64s firstCell, z64s endCell) {
            return findInRows(firstCell * size_, std::min(endCell * size_, mask_.rows));
        }));
        return runInBands(queue, rows_, [&](z64s row) {
            for (z64s y = std::max<z64s>(row - 1, 0); y <= std::min(row + 1, rows_ - 1); ++y)
                for (z64s x = 0; x < columns_; ++x)
                    if (hasStep_[y * columns_ + x])
                        for (z64s near = std::max<z64s>(x - 1, 0); near <= std::min(x + 1, columns_ - 1);
                             ++near)
                            isNear_[row * columns_ + near] = 1;
        });
    }
    // Calls work(row, first column, end) for stretches of pixels with a step in their cell or in one beside
    // it.
    template <class Work> zResult forEachNear(RvoJobQueue* queue, Work&& work) const {
        return runInBands(queue, mask_.rows, [&](z64s y) {
            const z8u* const isNear = &isNear_[y / size_ * columns_];
            for (z64s cell = 0; cell < columns_; ++cell) {
                const z64s first = cell;
                while (cell < columns_ && isNear[cell]) ++cell;
                if (cell > first) work(y, first * size_, std::min(cell * size_, mask_.columns));
            }
        });
    }
    // Whether a pixel stands out from its surface. Even at a corner three of eight neighbours belong to it,
    // and on steep sides some lie higher and some lower.
    bool isSpike(z64s row, z64s column) const {
        const z32s own = heights_[row * mask_.columns + column];
        z64s all = 0, higher = 0, lower = 0;
        for (z64s y = std::max<z64s>(row - 1, 0); y <= std::min(row + 1, mask_.rows - 1); ++y)
            for (z64s x = std::max<z64s>(column - 1, 0); x <= std::min(column + 1, mask_.columns - 1); ++x) {
                if (mask_.at(y, x) <= 0 || (y == row && x == column)) continue;
                const z64f rise = z64f(heights_[y * mask_.columns + x]) - own;
                ++all;
                higher += rise > step_;
                lower += rise < -step_;
            }
        return std::min(higher, lower) == 0 && 3 * (higher + lower) > 2 * all;
    }

private:
    // The cell may belong to rows that another worker goes through.
    void mark(z64s row, z64s column) {
        std::atomic_ref(hasStep_[row / size_ * columns_ + column / size_])
            .store(1, std::memory_order_relaxed);
    }

    zResult findInRows(z64s begin, z64s end) {
        constexpr z32s unknown = std::numeric_limits<z32s>::min(); // apart from all
        Buffer<z32s> before, above;                                // last heights beside each pixel
        TRY(before.allocate(mask_.columns + 1));
        TRY(above.allocate(mask_.columns));
        if (begin > 0) std::fill(above.begin(), above.end(), unknown);
        for (z64s y = begin; y < end; ++y) {
            const z32s* const heights = &heights_[y * mask_.columns];
            const z16s* const mask = mask_.row(y);
            z32s height = before[0] = heights[0];
            for (z64s x = 0; x < mask_.columns; ++x)
                before[x + 1] = height = mask[x] > 0 ? heights[x] : height;
            findInRow(y, before.data(), false);
            findInRow(y, above.data(), true);
        }
        return 1;
    }
    void findInRow(z64s y, z32s* last, bool isDown) {
        constexpr z64s block = 32;
        for (z64s x = 0; x < mask_.columns; x += block) {
            const z64s count = std::min(block, mask_.columns - x);
            if (hasStep(&heights_[y * mask_.columns + x], &mask_.at(y, x), count, wholeStep_, last + x))
                for (z64s i = x; i < x + count; ++i) markStep(y, i, isDown);
        }
    }
    // If there is one between a pixel and the last one with data above it, or before it.
    void markStep(z64s y, z64s x, bool isDown) {
        if (mask_.at(y, x) <= 0) return;
        z64s row = y, column = x;
        do {
            if ((isDown ? row-- : column--) == 0) return;
        } while (mask_.at(row, column) <= 0);
        const z64s columns = mask_.columns;
        if (std::abs(z64f(heights_[y * columns + x]) - heights_[row * columns + column]) > step_)
            mark(row, column), mark(y, x);
    }

    const Map<z16s>& mask_;
    const z32s* heights_;
    z64f step_;
    z32u wholeStep_;
    z64s size_, rows_, columns_;
    Buffer<z8u> hasStep_, isNear_; // of each cell
};

}

namespace {

// Adds what the heights of a row differ by from those of another one, where they lie on the same surface.
WIDE_LOOPS void addAlike(const z32s* own, const z32s* other, const z16s* mask, z64s count, z32u reach,
                         z32s* sums, z32s* counts) {
    for (z64s x = 0; x < count; ++x) {
        const z32s isAlike = (mask[x] > 0) & !areApart(own[x], other[x], reach);
        sums[x] += (other[x] - own[x]) & -isAlike;
        counts[x] += isAlike;
    }
}

}

zResult keepSteps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const z32s* measured,
                  zPoint3d64f scale, z64s width, z64f& noise) {
    constexpr z64f usual = 6;             // times the noise
    constexpr z64s most = 64, widest = 8; // pixels at once, and around each: more of them hardly smooth more
    constexpr z64f farthest = 1e6;        // sums stay whole numbers
    constexpr z32s enough = 4;            // pixels of one surface
    const z64s radius = std::clamp<z64s>(width, 0, widest);
    if (noise == 0) TRY(findNoise(heights, mask, measured, noise));
    const z32u alike = wholeStep(std::clamp(usual * noise, 2.0, farthest));
    const z64f step = std::max(std::max(scale.x, scale.y) / scale.z, leastStep * noise); // above 45 degrees
    StepCells steps(mask, measured, step,
                    4 * (std::max<z64s>(width, 0) + 1)); // it smooths twice, and the rest
    TRY(steps.find(queue));
    return steps.forEachNear(queue, [&](z64s y, z64s begin, z64s end) {
        const z64s columns = heights.columns;
        for (z64s first = begin; first < end; first += most) {
            const z64s count = std::min(most, end - first);
            z32s sums[most] = {}, counts[most] = {};
            for (z64s v = std::max<z64s>(y - radius, 0); v <= std::min(y + radius, heights.rows - 1); ++v)
                for (z64s u = -radius; u <= radius; ++u) {
                    const z64s from = std::max(first, -u), to = std::min(first + count, columns - u);
                    addAlike(&measured[y * columns + from], &measured[v * columns + from + u],
                             mask.row(v) + from + u, to - from, alike, sums + (from - first),
                             counts + (from - first));
                }
            for (z64s x = 0; x < count; ++x)
                if (mask.at(y, first + x) > 0 && (counts[x] >= enough || !steps.isSpike(y, first + x)))
                    heights.at(y, first + x) = measured[y * columns + first + x] +
                                               roundHeight(z64f(sums[x]) / std::max(counts[x], 1));
        }
    });
}

namespace {

// What is measured at both ends of a gap, along a row or a column.
struct GapEnds {
    z32s lowest = std::numeric_limits<z32s>::max(), highest = std::numeric_limits<z32s>::min();
    z64s width = 0; // of the gap, when both are seen
    bool isStep = false;

    // From one end to the other the heights may rise by `slope` a pixel, and by `least` in any case.
    GapEnds(const z32s* heights, const z16s* marks, z64s stride, z64s before, z64s after, z64f slope,
            z64f least) {
        z64s from = 1, to = 1;
        while (from <= before && marks[-from * stride] <= 0) ++from;
        while (to <= after && marks[to * stride] <= 0) ++to;
        const bool hasFrom = from <= before, hasTo = to <= after;
        if (hasFrom) add(heights[-from * stride]);
        if (hasTo) add(heights[to * stride]);
        width = hasFrom && hasTo ? from + to - 1 : 0;
        isStep = width > 0 && z64f(highest) - lowest > std::max(slope * z64f(from + to), least);
    }

private:
    void add(z32s height) { lowest = std::min(lowest, height), highest = std::max(highest, height); }
};

}

zResult keepGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                 const Buffer<z16s>& before, zPoint3d64f scale, z64s width) {
    constexpr z16s open = 0, filled = std::numeric_limits<z16s>::min(); // none of the tools' labels
    constexpr z64f steep = 1.7;                                         // 60 degrees
    Buffer<z32s> lowest;                                                // of each row
    TRY(lowest.allocate(mask.rows));
    TRY(runInBands(queue, mask.rows, [&](z64s y) {
        const z32s* const row = heights.row(y);
        const z16s* const old = &before[y * mask.columns];
        z16s* const marks = mask.row(y);
        z32s least = row[0];
        for (z64s x = 0; x < mask.columns; ++x) {
            least = std::min(least, row[x]);
            marks[x] = (marks[x] > 0) & (old[x] == open) ? filled : marks[x];
        }
        lowest[y] = least;
    }));
    const z32s nothing = *std::min_element(lowest.begin(), lowest.end()); // what open pixels hold
    LabelGrowth growth{.passes = toInt32(z64f(width)), .diagonal = true};
    TRY(growLabels(queue, mask, growth,
                   [&](z16s own, z16s near, z64s, z64s) { return own == filled && near == open; }));
    z64f noise = 0;
    TRY(findNoise({before.begin(), before.size()}, heights.data, false, noise));
    const z64f least = noise < HUGE_VAL ? leastStep * noise : 0;
    return runInBands(queue, mask.rows, [&](z64s y) {
        const z64s farthest = 4 * width, columns = mask.columns;
        for (z64s x = 0; x < columns; ++x) {
            const z64s i = y * columns + x;
            z32s& height = heights.data[i];
            if (mask.data[i] == filled) {
                const GapEnds along(&height, &before[i], 1, std::min(farthest, x),
                                    std::min(farthest, columns - 1 - x), steep * scale.x / scale.z, least),
                    across(&height, &before[i], columns, std::min(farthest, y),
                           std::min(farthest, mask.rows - 1 - y), steep * scale.y / scale.z, least);
                // Beside a wall the surface goes on along it, but not past the wall's end.
                const z64s length = (along.isStep ? across : along).width;
                const bool goesOn = along.isStep != across.isStep && length > 0 && length <= width;
                const GapEnds &first = goesOn && along.isStep ? across : along,
                              &second = goesOn && across.isStep ? along : across;
                mask.data[i] = (along.isStep || across.isStep) && !goesOn ? open : 1;
                const z32s lowest = std::min(first.lowest, second.lowest),
                           highest = std::max(first.highest, second.highest);
                if (lowest <= highest) height = std::clamp(height, lowest, highest);
            }
            if (mask.data[i] == open) height = nothing;
        }
    });
}
