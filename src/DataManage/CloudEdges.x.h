// Where a surface jumps, the mean of the points around a pixel lies between both sides. Such pixels get the
// height of one side.
//
// The edge lies anywhere between two points. If the nearest one decided, all holes would come out too small,
// or all too large, whenever pixels lie halfway between points. So a pixel belongs to either side as often as
// the points' weights tell: evenly spread numbers decide.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

class CloudEdges {
public:
    // Points reach that many pixels; `pitch` is that of the pixels, in height steps.
    zResult find(RvoJobQueue* queue, Map<z32s> heights, Map<z16s> mask, z64s reachX, z64s reachY,
                 z64s pitch) {
        heights_ = heights;
        mask_ = mask;
        reachX_ = reachX;
        reachY_ = reachY;
        TRY(numbers_.allocate(heights.count()));
        TRY(firstOfRow_.allocate(heights.rows + 1));
        TRY(runInBands(queue, heights.rows, [&](z64s y) { firstOfRow_[y + 1] = markRow(y, pitch); }));
        for (z64s y = 0; y < heights.rows; ++y) firstOfRow_[y + 1] += firstOfRow_[y];
        TRY(edges_.allocate(firstOfRow_[heights.rows]));
        return runInBands(queue, heights.rows, [&](z64s y) {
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

    void add(z64s pixel, z64s height, z64s weight) {
        Edge& edge = edges_[numbers_[pixel] - 1];
        const z64s aboveLow = height - edge.sides.low, belowHigh = edge.sides.high - height;
        if (3 * std::min(aboveLow, belowHigh) < -edge.sides.size()) return; // a stray
        Group& group = 3 * aboveLow < belowHigh   ? edge.low
                       : 3 * belowHigh < aboveLow ? edge.high
                                                  : edge.between;
        group.heights += height * weight;
        group.weight += weight;
    }
    // Walls with points of their own keep their mean.
    zResult store(RvoJobQueue* queue) const {
        return runInBands(queue, heights_.rows, [&](z64s y) {
            for (z64s x = 0; firstOfRow_[y] < firstOfRow_[y + 1] && x < heights_.columns; ++x) {
                const z32s number = numbers_[y * heights_.columns + x];
                if (number == 0) continue;
                const Edge& edge = edges_[number - 1];
                const z64f total = z64f(edge.low.weight + edge.high.weight);
                const Group& side = z64f(edge.low.weight) > evenlySpread(x, y) * total ? edge.low : edge.high;
                if (side.weight <= edge.between.weight) continue;
                const z64s half = side.heights < 0 ? -side.weight / 2 : side.weight / 2;
                heights_.at(y, x) =
                    std::clamp(z32s((side.heights + half) / side.weight), edge.sides.low, edge.sides.high);
            }
        });
    }

    // From 0 to 1, in any row, column or patch alike.
    static z64f evenlySpread(z64s x, z64s y) {
        const z64f sum = 0.7548776662466927 * z64f(x) + 0.5698402909980532 * z64f(y);
        return sum - std::floor(sum);
    }

private:
    struct Range {
        z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
        z64s size() const { return z64s(high) - low; }
    };
    struct Group {
        z64s heights = 0, weight = 0;
    };
    struct Edge {
        Range sides;
        Group low, between, high;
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
    z64s markRow(z64s y, z64s pitch) {
        const z32s *row = heights_.row(y), *above = heights_.row(std::max<z64s>(y - 1, 0)),
                   *below = heights_.row(std::min(y + 1, heights_.rows - 1));
        z64s count = 0;
        for (z64s x = 1; x + 1 < heights_.columns; ++x) {
            const z64s across = std::abs(z64s(row[x + 1]) - row[x - 1]),
                       along = std::abs(z64s(below[x]) - above[x]);
            if (std::max(across, along) <= pitch || mask_.at(y, x) <= 0) continue;
            const z64s near = rangeAround(y, x, reachY_, reachX_).size();
            if (near <= pitch || 10 * near <= 7 * rangeAround(y, x, 2 * reachY_, 2 * reachX_).size())
                continue;
            numbers_[y * heights_.columns + x] = 1;
            ++count;
        }
        return count;
    }

    Map<z32s> heights_;
    Map<z16s> mask_;
    z64s reachX_ = 0, reachY_ = 0;
    Buffer<z32s> numbers_; // of the pixels: that of their edge + 1, or 0
    Buffer<z64s> firstOfRow_;
    Buffer<Edge> edges_;
};
