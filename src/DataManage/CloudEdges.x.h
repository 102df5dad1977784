// Where a surface jumps, the mean of the points around a pixel lies between both sides. Such pixels get the
// height of one side.
//
// The edge lies anywhere between two points. A pixel belongs to either side as often as the points' weights
// tell: evenly spread numbers decide.
#pragma once

#include "Platform/Class.h"
#include "Utilities/EvenlySpread.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

class CloudEdges {
public:
    // Points reach that many pixels.
    zResult begin(const Map<z32s>& heights, const Map<z16s>& mask, z64s reachX, z64s reachY) {
        heights_ = heights;
        mask_ = mask;
        reachX_ = reachX;
        reachY_ = reachY;
        TRY(isMarked_.allocate(heights.rows));
        TRY(firstOfRow_.allocate(heights.rows + 1));
        return numbers_.allocate(heights.count());
    }
    // Takes a pixel for an edge, however it looks.
    void mark(z64s pixel) {
        numbers_[pixel] = mask_.data[pixel] > 0;
        isMarked_[pixel / heights_.columns] = true;
    }
    // `pitch` is that of the pixels, in height steps.
    zResult find(RvoJobQueue* queue, z64s pitch) {
        pitch_ = pitch;
        TRY(runInBands(queue, heights_.rows, [&](z64s y) { firstOfRow_[y + 1] = markRow(y); }));
        for (z64s y = 0; y < heights_.rows; ++y) firstOfRow_[y + 1] += firstOfRow_[y];
        TRY(edges_.allocate(firstOfRow_[heights_.rows]));
        return runInBands(queue, heights_.rows, [&](z64s y) {
            z64s next = firstOfRow_[y];
            for (z64s x = 0; next < firstOfRow_[y + 1]; ++x) {
                z32s& number = numbers_[y * heights_.columns + x];
                if (number == 0) continue;
                edges_[next] = {.sides = rangeAround(y, x, 2 * reachY_, 2 * reachX_)};
                number = z32s(++next);
            }
        });
    }
    bool empty() const { return edges_.empty(); }
    bool isEdge(z64s pixel) const { return numbers_[pixel] != 0; }
    template <class Visit> void forEach(Visit&& visit) const {
        for (z64s y = 0; y < heights_.rows; ++y)
            for (z64s x = 0, left = firstOfRow_[y + 1] - firstOfRow_[y]; left > 0; ++x)
                if (isEdge(y * heights_.columns + x)) visit(y, x), --left;
    }

    // Means know no side that is narrower than a point reaches, as that of a wire: all points tell the sides,
    // and are then added to them.
    void widen(z64s pixel, z32s height) {
        Range& sides = edges_[numbers_[pixel] - 1].sides;
        sides = {std::min(sides.low, height), std::max(sides.high, height)};
    }
    void add(z64s pixel, z64s height, z64s weight) {
        Edge& edge = edges_[numbers_[pixel] - 1];
        const z64s aboveLow = height - edge.sides.low, belowHigh = edge.sides.high - height;
        Group& group = 3 * aboveLow < belowHigh   ? edge.low
                       : 3 * belowHigh < aboveLow ? edge.high
                                                  : edge.between;
        group.heights += height * weight;
        group.weight += weight;
        if (&group != &edge.between)
            (&group == &edge.low ? edge.nearestLow : edge.nearestHigh).take(height, weight);
    }
    // Walls with points of their own keep their mean.
    zResult store(RvoJobQueue* queue) const {
        return runInBands(queue, heights_.rows, [&](z64s y) {
            for (z64s x = 0; firstOfRow_[y] < firstOfRow_[y + 1] && x < heights_.columns; ++x) {
                const z32s number = numbers_[y * heights_.columns + x];
                if (number == 0) continue;
                const Edge& edge = edges_[number - 1];
                const z64f total = z64f(edge.low.weight + edge.high.weight);
                const bool isLow = z64f(edge.low.weight) > evenlySpread(x, y) * total;
                const Group& side = isLow ? edge.low : edge.high;
                if (side.weight <= edge.between.weight) continue;
                const z64s half = side.heights < 0 ? -side.weight / 2 : side.weight / 2;
                const z64s mean = (side.heights + half) / side.weight,
                           nearest = (isLow ? edge.nearestLow : edge.nearestHigh).height;
                // A burr on a plate is as much of one side as the plate.
                heights_.at(y, x) = z32s(std::abs(mean - nearest) > pitch_ ? nearest : mean);
            }
        });
    }

private:
    struct Range {
        z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
        z64s size() const { return z64s(high) - low; }
    };
    struct Group {
        z64s heights = 0, weight = 0;
    };
    struct Nearest { // the point with the most weight, of several the highest
        z32s weight = 0, height = 0;
        void take(z64s height_, z64s weight_) {
            if (weight_ < weight || (weight_ == weight && height_ < height)) return;
            *this = {z32s(weight_), z32s(height_)};
        }
    };
    struct Edge {
        Range sides;
        Group low, between, high;
        Nearest nearestLow, nearestHigh;
    };

    Range rangeAround(z64s row, z64s column, z64s reachY, z64s reachX) const {
        Range range;
        for (z64s y = std::max<z64s>(row - reachY, 0); y <= std::min(row + reachY, heights_.rows - 1); ++y)
            for (z64s x = std::max<z64s>(column - reachX, 0);
                 x <= std::min(column + reachX, heights_.columns - 1); ++x) {
                if (mask_.at(y, x) <= 0) continue;
                range = {std::min(range.low, heights_.at(y, x)), std::max(range.high, heights_.at(y, x))};
            }
        return range;
    }
    // At a jump nearly all of the difference lies within reach; on a slope it grows with the distance.
    bool isJump(z64s y, z64s x) const {
        const z64s near = rangeAround(y, x, reachY_, reachX_).size();
        return near > pitch_ && 10 * near > 7 * rangeAround(y, x, 2 * reachY_, 2 * reachX_).size();
    }
    z64s markRow(z64s y) {
        const z32s *row = heights_.row(y), *above = heights_.row(std::max<z64s>(y - 1, 0)),
                   *below = heights_.row(std::min(y + 1, heights_.rows - 1));
        const z16s* const valid = mask_.row(y);
        z32s* const numbers = numbers_.data() + y * heights_.columns;
        const z32f steep = z32f(pitch_) / 2;
        const auto isSteep = [&](z64s x) {
            const auto stepTo = [&](z32s height) { return std::abs(z32f(height) - z32f(row[x])); };
            const z32f across = std::max(stepTo(row[x - 1]), stepTo(row[x + 1])),
                       along = std::max(stepTo(above[x]), stepTo(below[x]));
            return (std::max(across, along) > steep) & (valid[x] > 0);
        };
        z64s count = 0;
        constexpr z64s blockSize = 64;
        for (z64s first = 1; first < heights_.columns - 1; first += blockSize) {
            const z64s end = std::min(first + blockSize, heights_.columns - 1);
            z32s isAny = isMarked_[y]; // all of a block at once: vectorised
            for (z64s x = first; x < end; ++x) isAny |= isSteep(x);
            for (z64s x = first; isAny && x < end; ++x) {
                if (numbers[x] == 0 && isSteep(x) && isJump(y, x)) numbers[x] = 1;
                count += numbers[x];
            }
        }
        return count;
    }

    Map<z32s> heights_;
    Map<z16s> mask_;
    z64s reachX_ = 0, reachY_ = 0, pitch_ = 0;
    // Of the pixels: that of their edge + 1, or 0. New memory takes time where it is first touched, and most
    // of this is never.
    Buffer<z32s> numbers_;
    Buffer<z8u> isMarked_; // rows
    Buffer<z64s> firstOfRow_;
    Buffer<Edge> edges_;
};
