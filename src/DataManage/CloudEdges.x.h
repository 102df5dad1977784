// Where a surface jumps, the mean of the points around a pixel lies between both sides. Such pixels get the
// height of one side.
//
// The edge lies anywhere between two points. A pixel belongs to either side as often as the points' weights
// tell: evenly spread numbers decide.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Maps/EvenlySpread.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <atomic>
#include <bit>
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
        return pixels_.allocate(heights.count() / 64 + 1);
    }
    // Takes a pixel for an edge, however it looks.
    void mark(z64s pixel) {
        if (mask_.data[pixel] > 0) std::atomic_ref(pixels_[pixel / 64].edges).fetch_or(z64u(1) << pixel % 64);
    }
    // `pitch` is that of the pixels, in height steps.
    zResult find(RvoJobQueue* queue, z64s pitch) {
        pitch_ = pitch;
        TRY(runInBands(queue, heights_.rows, [&](z64s y) { markRow(y); }));
        z64s count = 0;
        for (Pixels& pixels : pixels_) {
            pixels.before = count;
            count += std::popcount(pixels.edges);
        }
        TRY(edges_.allocate(count));
        return forEach(queue, [&](z64s y, z64s x, Edge& edge) {
            edge.sides = rangeAround(y, x, 2 * reachY_, 2 * reachX_);
        });
    }
    bool empty() const { return edges_.empty(); }
    bool isEdge(z64s pixel) const { return pixels_[pixel / 64].edges >> pixel % 64 & 1; }
    // Calls visit(row, column, edge).
    template <class Visit> zResult forEach(RvoJobQueue* queue, Visit&& visit) {
        return runInBands(queue, pixels_.size(), [&](z64s i) {
            z64s next = pixels_[i].before;
            for (z64u left = pixels_[i].edges; left != 0; left &= left - 1) {
                const z64s pixel = 64 * i + std::countr_zero(left);
                visit(pixel / heights_.columns, pixel % heights_.columns, edges_[next++]);
            }
        });
    }

    // Means know no side that is narrower than a point reaches, as that of a wire: all points tell the sides,
    // and are then added to them.
    void widen(z64s pixel, z32s height) {
        Range& sides = edgeAt(pixel).sides;
        sides = {std::min(sides.low, height), std::max(sides.high, height)};
    }
    void add(z64s pixel, z64s height, z64s weight) {
        Edge& edge = edgeAt(pixel);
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
    zResult store(RvoJobQueue* queue) {
        return forEach(queue, [&](z64s y, z64s x, const Edge& edge) {
            const z64f total = z64f(edge.low.weight + edge.high.weight);
            const bool isLow = z64f(edge.low.weight) > evenlySpread(x, y) * total;
            const Group& side = isLow ? edge.low : edge.high;
            if (side.weight <= edge.between.weight) return;
            const z64s half = side.heights < 0 ? -side.weight / 2 : side.weight / 2;
            const z64s mean = (side.heights + half) / side.weight,
                       nearest = (isLow ? edge.nearestLow : edge.nearestHigh).height;
            // A burr on a plate is as much of one side as the plate.
            heights_.at(y, x) = z32s(std::abs(mean - nearest) > pitch_ ? nearest : mean);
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

    Edge& edgeAt(z64s pixel) {
        const Pixels& pixels = pixels_[pixel / 64];
        return edges_[pixels.before + std::popcount(pixels.edges & ((z64u(1) << pixel % 64) - 1))];
    }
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
    void markRow(z64s y) {
        const z32s *row = heights_.row(y), *above = heights_.row(std::max<z64s>(y - 1, 0)),
                   *below = heights_.row(std::min(y + 1, heights_.rows - 1));
        const z16s* const valid = mask_.row(y);
        const z32f steep = z32f(pitch_) / 2;
        const auto isSteep = [&](z64s x) {
            const auto stepTo = [&](z32s height) { return std::abs(z32f(height) - z32f(row[x])); };
            const z32f across = std::max(stepTo(row[x - 1]), stepTo(row[x + 1])),
                       along = std::max(stepTo(above[x]), stepTo(below[x]));
            return (std::max(across, along) > steep) & (valid[x] > 0);
        };
        constexpr z64s blockSize = 64;
        for (z64s first = 1; first < heights_.columns - 1; first += blockSize) {
            const z64s end = std::min(first + blockSize, heights_.columns - 1);
            z32s isAny = 0; // all of a block at once: vectorised
            for (z64s x = first; x < end; ++x) isAny |= isSteep(x);
            for (z64s x = first; isAny && x < end; ++x)
                if (isSteep(x) && isJump(y, x)) mark(y * heights_.columns + x);
        }
    }

    Map<z32s> heights_;
    Map<z16s> mask_;
    z64s reachX_ = 0, reachY_ = 0, pitch_ = 0;
    // Few pixels are edges: a bit for each tells, and how many come before.
    struct Pixels {
        z64u edges = 0;
        z64s before = 0;
    };
    Buffer<Pixels> pixels_; // 64 each
    Buffer<Edge> edges_;
};
