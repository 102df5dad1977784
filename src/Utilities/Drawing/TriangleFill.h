// Triangles in maps: the pixels that they cover, quantities over them, and many of them drawn at a time.
//
//     TriangleFill fill(a, b, c, exactFill);
//     const auto heights = TrianglePlanes(a, b, c).plane(a.height, b.height, c.height);
//     fill.eachSpan(width, height, [&](z32s y, z32s begin, z32s end) {
//         for (z32s x = begin; x < end; ++x) map.at(y, x) = heights.at(x, y);
//     });
//
// The centres of pixels have whole coordinates. Triangles may have any orientation, or no area.
#pragma once

#include "Platform/Class.h"
#include "Platform/zBase.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>

// A triangle also covers pixels whose centres lie beside it, up to this far in x and in y.
struct FillMargin {
    z64f x, y;
};
// Only what rounding costs: without it, a mesh with its corners on pixels would lose half of its border.
constexpr FillMargin exactFill = {0.001, 0.001};
// Closes the seams between surfaces that don't quite meet. Surfaces drawn like this lie too high where the
// highest one wins.
constexpr FillMargin wideFill = {0, 0.5};

struct PixelRange {
    z32s begin = 0, end = 0;
};

class TriangleFill {
public:
    template <class Point> TriangleFill(const Point& a, const Point& b, const Point& c, FillMargin margin) {
        const auto [x0, x1] = std::minmax({z64f(a.x), z64f(b.x), z64f(c.x)});
        const auto [y0, y1] = std::minmax({z64f(a.y), z64f(b.y), z64f(c.y)});
        lowX_ = x0 - margin.x;
        highX_ = x1 + margin.x;
        lowY_ = y0 - margin.y;
        highY_ = y1 + margin.y;
        lefts_[0] = lefts_[1] = {lowX_, 0};
        rights_[0] = rights_[1] = {highX_, 0};

        const z64f area = (z64f(b.x) - a.x) * (z64f(c.y) - a.y) - (z64f(c.x) - a.x) * (z64f(b.y) - a.y);
        if (area > 0) {
            addEdge(a, b, margin);
            addEdge(b, c, margin);
            addEdge(c, a, margin);
        } else if (area < 0) {
            addEdge(a, c, margin);
            addEdge(c, b, margin);
            addEdge(b, a, margin);
        } else if (area == 0) { // a line: the longest edge in both directions
            const Point &from = a.y == y0 ? a : b.y == y0 ? b : c, &to = a.y == y1 ? a : b.y == y1 ? b : c;
            addEdge(from, to, margin);
            addEdge(to, from, margin);
        } else {
            highX_ = lowX_ - 1; // not a number: nothing
            highY_ = lowY_ - 1;
        }
    }

    static PixelRange rowsOf(z64f a, z64f b, z64f c, FillMargin margin, z32s height) {
        return between(std::min({a, b, c}) - margin.y, std::max({a, b, c}) + margin.y, height);
    }

    // The rows and columns in a map of this size.
    PixelRange rows(z32s height) const { return between(lowY_, highY_, height); }
    PixelRange columns(z32s y, z32s width) const {
        const z64f left = std::max(lefts_[0].at(y), lefts_[1].at(y));
        const z64f right = std::min(rights_[0].at(y), rights_[1].at(y));
        return between(std::max(left, lowX_), std::min(right, highX_), width);
    }

    // Calls draw(y, begin, end) for the columns of each row.
    template <class Draw> void eachSpan(z32s width, PixelRange rows, Draw&& draw) const {
        for (z32s y = rows.begin; y < rows.end; ++y)
            if (const PixelRange span = columns(y, width); span.begin < span.end)
                draw(y, span.begin, span.end);
    }
    template <class Draw> void eachSpan(z32s width, z32s height, Draw&& draw) const {
        eachSpan(width, rows(height), draw);
    }

private:
    struct Line { // x for each y
        z64f start, slope;
        z64f at(z64f y) const { return start + slope * y; }
    };

    // The triangle lies on the left of the way from p to q, seen with y upwards. Moved outwards by the
    // margin's box, its edges bound the pixels together with the box around it.
    template <class Point> void addEdge(const Point& p, const Point& q, FillMargin margin) {
        const z64f dx = z64f(q.x) - p.x, dy = z64f(q.y) - p.y;
        if (dy == 0) return;
        const z64f slope = dx / dy, outwards = margin.x + margin.y * std::abs(slope);
        const z64f start = p.x - slope * p.y;
        if (dy < 0)
            lefts_[leftCount_++ & 1] = {start - outwards, slope};
        else
            rights_[rightCount_++ & 1] = {start + outwards, slope};
    }

    // Without branches on values: which pixels are covered is different for each triangle.
    static PixelRange between(z64f low, z64f high, z32s count) {
        const z64f begin = std::ceil(std::max(low, 0.0)), end = std::floor(std::min(high, count - 1.0)) + 1;
        return begin < end ? PixelRange{z32s(begin), z32s(end)} : PixelRange{};
    }

    z64f lowX_, highX_, lowY_, highY_;
    Line lefts_[2], rights_[2];
    z32s leftCount_ = 0, rightCount_ = 0;
};

// Quantities over a triangle, from their values at the corners. Without an area they are those of the first.
class TrianglePlanes {
public:
    template <class Point>
    TrianglePlanes(const Point& a, const Point& b, const Point& c)
        : startX_(a.x),
          startY_(a.y),
          bx_(z64f(b.x) - a.x),
          by_(z64f(b.y) - a.y),
          cx_(z64f(c.x) - a.x),
          cy_(z64f(c.y) - a.y) {
        const z64f area = bx_ * cy_ - cx_ * by_;
        inverse_ = area != 0 ? 1 / area : 0;
    }
    bool hasArea() const { return inverse_ != 0; }
    struct Plane {
        z64f start, perX, perY;
        z64f at(z64f x, z64f y) const { return start + perX * x + perY * y; }
    };
    Plane plane(z64f a, z64f b, z64f c) const {
        const z64f perX = ((b - a) * cy_ - (c - a) * by_) * inverse_;
        const z64f perY = ((c - a) * bx_ - (b - a) * cx_) * inverse_;
        return {a - perX * startX_ - perY * startY_, perX, perY};
    }

private:
    z64f startX_, startY_, bx_, by_, cx_, cy_, inverse_;
};

// Draws shapes 0 to count - 1 into a map with this many rows: rowsOf(i) gives the rows of a shape, and
// draw(i, rows) draws its part in these. Bands of the map are drawn at the same time, each with its shapes in
// ascending order, so that the map has the same bytes for any number of workers.
template <class RowsOf, class Draw>
zResult drawInBands(RvoJobQueue* queue, z64s count, z32s mapRows, RowsOf&& rowsOf, Draw&& draw) {
    const z64s workers = queue ? RvoJobQueue_ThreadCount(queue) : 1;
    if (workers < 2) {
        for (z64s i = 0; i < count; ++i)
            if (const PixelRange rows = rowsOf(i); rows.begin < rows.end) draw(i, rows);
        return 1;
    }
    // Neighbours in the list are mostly neighbours in the map, so that bands can skip most blocks whole.
    constexpr z64s blockSize = 512;
    Buffer<PixelRange> ranges, blocks;
    TRY(ranges.allocate(count));
    TRY(blocks.allocate((count + blockSize - 1) / blockSize));
    const auto eachIn = [=](z64s block, auto&& use) {
        for (z64s i = block * blockSize; i < std::min((block + 1) * blockSize, count); ++i) use(i);
    };
    TRY(runInBands(queue, workers, 0, blocks.size(), [&](z64s begin, z64s end) -> zResult {
        for (z64s block = begin; block < end; ++block) {
            PixelRange all{mapRows, 0};
            eachIn(block, [&](z64s i) {
                const PixelRange rows = ranges[i] = rowsOf(i);
                if (rows.begin < rows.end)
                    all = {std::min(all.begin, rows.begin), std::max(all.end, rows.end)};
            });
            blocks[block] = all;
        }
        return 1;
    }));
    const z64s bands = std::min<z64s>(4 * workers, mapRows); // parts seldom fill all rows alike
    return runInBands(queue, bands, 0, mapRows, [&](z64s begin, z64s end) -> zResult {
        for (z64s block = 0; block < blocks.size(); ++block) {
            if (blocks[block].begin >= end || blocks[block].end <= begin) continue;
            eachIn(block, [&](z64s i) {
                const PixelRange rows{std::max(ranges[i].begin, z32s(begin)),
                                      std::min(ranges[i].end, z32s(end))};
                if (rows.begin < rows.end) draw(i, rows);
            });
        }
        return 1;
    });
}
