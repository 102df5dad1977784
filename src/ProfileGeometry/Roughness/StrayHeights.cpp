#include "ProfileGeometry/Roughness/StrayHeights.h"

#include "Utilities/Median.h"

#include <cmath>
#include <numbers>

namespace {

// Medians; infinite when there are too few to tell.
struct Changes {
    z64f step = HUGE_VAL; // from one pixel to the next, apart from the slope of the whole
    z64f bend = HUGE_VAL; // from the line through both neighbours; as large as steps where heights are random
};

template <class Height>
zResult findChanges(const Map<Height>& heights, const Map<z16s>& marks, z64s down, z64s right,
                    Changes& changes) {
    constexpr z64s enough = 50000, fewest = 20;
    const z64s rows = heights.rows - down, columns = heights.columns - right;
    const z64s each = rows * columns / enough | 1;
    Buffer<z32f> steps, bends;
    TRY(steps.reserve(rows * columns / each + 1));
    TRY(bends.reserve(rows * columns / each + 1));
    for (z64s i = 0; i < rows * columns; i += each) {
        const z64s y = i / columns, x = i % columns;
        if (!marks.at(y, x) || !marks.at(y + down, x + right)) continue;
        const z64f step = z64f(heights.at(y + down, x + right)) - heights.at(y, x);
        TRY(steps.append(z32f(step)));
        if (y >= down && x >= right && marks.at(y - down, x - right))
            TRY(bends.append(z32f(std::abs(step + heights.at(y - down, x - right) - heights.at(y, x)))));
    }
    if (steps.size() < fewest) return 1;
    const z32f slope = medianOf(steps);
    for (z32f& step : steps) step = std::abs(step - slope);
    changes.step = medianOf(steps);
    if (bends.size() >= fewest) changes.bend = medianOf(bends) / std::numbers::sqrt3;
    return 1;
}

template <class Height> class StraySearch {
public:
    StraySearch(const Map<Height>& heights, const Map<z16s>& marks) : heights_(heights), marks_(marks) {}

    zResult run(RvoJobQueue* queue) {
        constexpr z64f mostChanges = 6; // beyond all that random heights do
        Changes across, down;
        TRY(findChanges(heights_, marks_, 0, 1, across));
        TRY(findChanges(heights_, marks_, 1, 0, down));
        constexpr z64f step = 1; // of the sensor: heights without their form have them, too
        // Along grooves nothing changes. Flanks change, but don't bend.
        const z64f usual = std::min({across.step, down.step, std::max(across.bend, down.bend)});
        if (!std::isfinite(usual)) return 1;
        farthest_ = mostChanges * std::max(usual, step);

        constexpr z32s mostRounds = 3; // strays side by side hide one another
        Buffer<z64s> strays;
        TRY(findFirst(queue, strays));
        for (z32s round = 1; !strays.empty(); ++round) {
            for (const z64s i : strays) marks_.data[i] = 0;
            if (round == mostRounds) break;
            TRY(findMore(queue, strays));
        }
        return 1;
    }

private:
    zResult findFirst(RvoJobQueue* queue, Buffer<z64s>& strays) const {
        const z64s rows = marks_.rows, columns = marks_.columns;
        Buffer<z8u> isStrayAt;
        TRY(isStrayAt.allocate(rows * columns));
        TRY(runInBands(queue, rows, [&](z64s y) {
            z8u* const found = &isStrayAt[y * columns];
            if (y > 0 && y + 1 < rows) {
                findLonely(y, found);
                found[0] = found[columns - 1] = 1;
            } else {
                std::fill_n(found, columns, z8u(1));
            }
            for (z64s x = 0; x < columns; ++x)
                if (found[x]) found[x] = marks_.at(y, x) && isStray(y, x);
        }));
        for (z64s i = 0; i < isStrayAt.size(); ++i)
            if (isStrayAt[i]) TRY(strays.append(i));
        return 1;
    }
    // Most pixels have two near ones beside, above or below them: those are no strays.
    void findLonely(z64s y, z8u* isLonely) const {
        const Height *const row = heights_.row(y), *const above = heights_.row(y - 1),
                            *const below = heights_.row(y + 1);
        const z16s *const marks = marks_.row(y), *const marksAbove = marks_.row(y - 1),
                          *const marksBelow = marks_.row(y + 1);
        for (z64s x = 1; x + 1 < marks_.columns; ++x) {
            const z64f own = row[x];
            isLonely[x] =
                (marks[x - 1] & isNear(own, row[x - 1])) + (marks[x + 1] & isNear(own, row[x + 1])) +
                    (marksAbove[x] & isNear(own, above[x])) + (marksBelow[x] & isNear(own, below[x])) <
                2;
        }
    }
    // Only what lies around a stray may look different without it.
    zResult findMore(RvoJobQueue* queue, Buffer<z64s>& strays) const {
        constexpr z64s reach = 2;
        const z64s columns = marks_.columns;
        Buffer<z8u> isStrayAt; // first: what lies around one
        TRY(isStrayAt.allocate(marks_.count()));
        for (const z64s i : strays)
            for (z64s y = std::max<z64s>(i / columns - reach, 0);
                 y <= std::min(i / columns + reach, marks_.rows - 1); ++y)
                for (z64s x = std::max<z64s>(i % columns - reach, 0);
                     x <= std::min(i % columns + reach, columns - 1); ++x)
                    isStrayAt[y * columns + x] = marks_.at(y, x) != 0;
        TRY(runInBands(queue, marks_.rows, [&](z64s y) {
            for (z64s x = 0; x < columns; ++x)
                if (z8u& is = isStrayAt[y * columns + x]) is = isStray(y, x);
        }));
        strays.clear();
        for (z64s i = 0; i < isStrayAt.size(); ++i)
            if (isStrayAt[i]) TRY(strays.append(i));
        return 1;
    }

    // Calls visit(height) for what was measured around a pixel, as long as that returns true.
    template <class Visit> void forEachAround(z64s y, z64s x, z64s reach, Visit&& visit) const {
        const z64s top = std::max<z64s>(y - reach, 0), bottom = std::min(y + reach, heights_.rows - 1),
                   left = std::max<z64s>(x - reach, 0), right = std::min(x + reach, heights_.columns - 1);
        for (z64s row = top; row <= bottom; ++row)
            for (z64s column = left; column <= right; ++column)
                if ((row != y || column != x) && marks_.at(row, column) && !visit(heights_.at(row, column)))
                    return;
    }

    bool isNear(z64f a, z64f b) const { return std::abs(a - b) <= farthest_; }

    bool isStray(z64s y, z64s x) const {
        const z64f own = heights_.at(y, x);
        z32s near = 0;
        forEachAround(y, x, 1, [&](z64f height) { return (near += isNear(own, height)) < 2; });
        return near < 2 && sticksOut(y, x, own);
    }

    bool sticksOut(z64s y, z64s x, z64f own) const {
        z64s count = 0, lower = 0;
        forEachAround(y, x, 1, [&](z64f height) {
            ++count;
            lower += height < own;
            return true;
        });
        if (count < 2) return isFarOff(y, x, own);
        const z64s others = count == 8; // one of its neighbours may be a stray, too
        return std::min(lower, count - lower) <= others && !isPeak(y, x, own);
    }

    // Among gaps: much farther from the middle of what lies around than most of that.
    bool isFarOff(z64s y, z64s x, z64f own) const {
        constexpr z64s reach = 5, fewest = 12, width = 2 * reach + 1; // more than its own row has
        constexpr z64f farther = 4;
        z64f around[width * width];
        z64s count = 0;
        forEachAround(y, x, reach, [&](z64f height) {
            around[count++] = height;
            return true;
        });
        if (count < fewest) return false;
        const auto valueAt = [&](z64s place) {
            std::nth_element(around, around + place, around + count);
            return around[place];
        };
        const z64f middle = valueAt(count / 2);
        for (z64s i = 0; i < count; ++i) around[i] = std::abs(around[i] - middle);
        return std::abs(own - middle) > farther * valueAt(3 * count / 4) + farthest_;
    }

    // Heights rise to a peak or a ridge from opposite sides: the neighbours there have come a third of the
    // way from those behind them. Ridges may end at gaps.
    bool isPeak(z64s y, z64s x, z64f own) const {
        enum Side { Flat, Rising, Alike, Missing };
        constexpr struct {
            z64s down, right;
        } ways[] = {{0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}};
        Side sides[8];
        for (z32s i = 0; i < 8; ++i) {
            const auto [down, right] = ways[i];
            const auto isMissing = [&](z64s times) {
                const z64s row = y + times * down, column = x + times * right;
                return row < 0 || row >= marks_.rows || column < 0 || column >= marks_.columns ||
                       !marks_.at(row, column);
            };
            sides[i] = isMissing(1) ? Missing : Flat;
            if (sides[i] == Missing) continue;
            const z64f beside = heights_.at(y + down, x + right);
            if (isNear(own, beside)) sides[i] = Alike;
            if (sides[i] == Alike || isMissing(2)) continue;
            const z64f rise = (beside - heights_.at(y + 2 * down, x + 2 * right)) * (own > beside ? 1 : -1);
            if (std::abs(own - beside) <= 2 * rise + farthest_) sides[i] = Rising;
        }
        for (z32s i = 0; i < 8; ++i)
            for (z32s opposite = i + 3; opposite <= i + 5; ++opposite) {
                const Side other = sides[opposite % 8];
                if (sides[i] == Alike ? other != Flat : sides[i] == Rising && other == Rising) return true;
            }
        return false;
    }

    const Map<Height>& heights_;
    const Map<z16s>& marks_;
    z64f farthest_ = 0; // that neighbours lie apart
};

}

zResult dropStrays(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks) {
    return StraySearch(heights, marks).run(queue);
}
zResult dropStrays(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks) {
    return StraySearch(heights, marks).run(queue);
}
