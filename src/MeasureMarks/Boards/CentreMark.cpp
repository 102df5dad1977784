#include "MeasureMarks/Boards/CentreMark.h"

#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// A square between four corners, with positions from 0 to 1 in it.
class Square {
public:
    Square(const CheckerGrid& grid, z32s row, z32s column)
        : a_(grid.at(row, column)),
          b_(grid.at(row, column + 1)),
          c_(grid.at(row + 1, column)),
          d_(grid.at(row + 1, column + 1)) {}

    zPoint64f at(z64f u, z64f v) const {
        const auto mix = [&](z64f a, z64f b, z64f c, z64f d) {
            return (a * (1 - u) + b * u) * (1 - v) + (c * (1 - u) + d * u) * v;
        };
        return {mix(a_.x, b_.x, c_.x, d_.x), mix(a_.y, b_.y, c_.y, d_.y)};
    }
    z64f area() const { return std::abs((d_.x - a_.x) * (c_.y - b_.y) - (c_.x - b_.x) * (d_.y - a_.y)) / 2; }

private:
    const CheckerCorner &a_, &b_, &c_, &d_;
};

bool hasSquare(const CheckerGrid& grid, z32s row, z32s column) {
    return grid.has(row, column) && grid.has(row, column + 1) && grid.has(row + 1, column) &&
           grid.has(row + 1, column + 1);
}

// The mean around a place, over about two pixels each way. Squares lie inside the image, but only just.
z64f greyAt(const Map<z8u>& image, zPoint64f at) {
    const z64f x = std::clamp(at.x, 1.0, z64f(image.columns) - 3),
               y = std::clamp(at.y, 1.0, z64f(image.rows) - 3);
    const z64s column = z64s(x), row = z64s(y);
    const z64f fx = x - z64f(column), fy = y - z64f(row);
    const z64f weightsX[4] = {1 - fx, 2 - fx, 1 + fx, fx}, weightsY[4] = {1 - fy, 2 - fy, 1 + fy, fy};
    z64f sum = 0;
    for (z32s i = 0; i < 4; ++i) {
        const z8u* const pixels = image.row(row + i - 1) + column - 1;
        for (z32s j = 0; j < 4; ++j) sum += weightsY[i] * weightsX[j] * pixels[j];
    }
    return sum / 16;
}

// The colour of a square near its sides, where no mark reaches.
z64f colourOf(const Map<z8u>& image, const Square& square) {
    constexpr z32s steps = 4;
    constexpr z64f margin = 0.14; // of the square
    z64f sum = 0;
    for (z32s i = 0; i < steps; ++i) {
        const z64f t = margin + (1 - 2 * margin) * i / steps;
        sum += greyAt(image, square.at(t, margin)) + greyAt(image, square.at(1 - margin, t)) +
               greyAt(image, square.at(1 - t, 1 - margin)) + greyAt(image, square.at(margin, 1 - t));
    }
    return sum / (4 * steps);
}

// Where the grey value passes the middle between mark and square, on rays from inside the mark.
bool fitOutline(const Map<z8u>& image, const Square& square, zPoint64f inside, z64f middle, bool isBright,
                FittedConic& outline) {
    constexpr z32s rays = 48, fewest = 40;
    constexpr z64f longest = 0.48, step = 0.5; // of the square; pixels
    const z64f size = std::sqrt(square.area());
    zPoint64f points[rays];
    z32s count = 0;
    for (z32s i = 0; i < rays; ++i) {
        const z64f angle = 2 * std::numbers::pi * i / rays, x = std::cos(angle), y = std::sin(angle);
        z64f before = greyAt(image, inside);
        if ((before > middle) != isBright) return false;
        for (z64f length = step; length < longest * size; length += step) {
            const z64f grey = greyAt(image, {inside.x + length * x, inside.y + length * y});
            if ((grey > middle) != isBright) {
                const z64f passed = length - step * (middle - grey) / (before - grey);
                points[count++] = {passed * x, passed * y};
                break;
            }
            before = grey;
        }
    }
    if (count < fewest) return false;

    ConicSums sums;
    for (z32s i = 0; i < count; ++i) sums.add(points[i].x, points[i].y);
    if (!sums.solve(&outline)) return false;
    outline.centreX += inside.x;
    outline.centreY += inside.y;
    return true;
}

struct Candidate {
    z64f colour;
    FittedConic outline;
    z64f size; // 0: no mark
};

void findMark(const Map<z8u>& image, const Square& square, z64f colour, z64f otherColour,
              Candidate& candidate) {
    constexpr z32s steps = 24;
    constexpr z64f margin = 0.12, leastRadius = 0.06; // of the square; less is dirt
    const z64f contrast = otherColour - colour, middle = colour + 0.5 * contrast;
    z64f u = 0, v = 0;
    z32s count = 0;
    for (z32s i = 0; i < steps; ++i)
        for (z32s j = 0; j < steps; ++j) {
            const z64f x = margin + (1 - 2 * margin) * (j + 0.5) / steps;
            const z64f y = margin + (1 - 2 * margin) * (i + 0.5) / steps;
            if ((greyAt(image, square.at(x, y)) > middle) != (contrast > 0)) continue;
            u += x;
            v += y;
            ++count;
        }
    if (count < 3) return;
    FittedConic outline;
    if (!fitOutline(image, square, square.at(u / count, v / count), middle, contrast > 0, outline)) return;
    const z64f radius = std::sqrt(outline.major * outline.minor / square.area());
    if (radius < leastRadius) return;
    candidate.outline = outline;
    candidate.size = radius;
}

}

zResult findCentreMark(RvoJobQueue* queue, const Map<z8u>& image, const CheckerGrid& grid, CentreMark& mark) {
    constexpr z64f similar = 0.75; // of the largest one's size: then nobody can tell which is the mark
    mark = {};
    if (image.rows < 8 || image.columns < 8 || grid.found == 0) return 1;
    Buffer<Candidate> candidates; // for each corner, of the square behind it
    TRY(candidates.allocate(grid.corners.size()));
    const auto eachSquare = [&](auto&& work) {
        return runInBands(queue, grid.corners.size(), [&](z64s i) {
            const z32s row = z32s(i / grid.columns), column = z32s(i % grid.columns);
            if (hasSquare(grid, row, column)) work(row, column, candidates[i]);
        });
    };
    TRY(eachSquare([&](z32s row, z32s column, Candidate& candidate) {
        candidate.colour = colourOf(image, Square(grid, row, column));
    }));
    TRY(eachSquare([&](z32s row, z32s column, Candidate& candidate) {
        z64f sum = 0;
        z32s count = 0;
        for (const auto [r, c] :
             {zPoint32s{row - 1, column}, {row + 1, column}, {row, column - 1}, {row, column + 1}}) {
            if (!hasSquare(grid, r, c)) continue;
            sum += candidates[z64s(r) * grid.columns + c].colour;
            ++count;
        }
        if (count > 0) findMark(image, Square(grid, row, column), candidate.colour, sum / count, candidate);
    }));
    const Candidate* best =
        std::max_element(candidates.begin(), candidates.end(),
                         [](const Candidate& a, const Candidate& b) { return a.size < b.size; });
    for (const Candidate& candidate : candidates)
        if (&candidate != best && candidate.size > similar * best->size) return 1;
    if (!(best->size > 0)) return 1;
    const z64s square = best - candidates.begin();
    mark = {true, z32s(square / grid.columns), z32s(square % grid.columns), best->outline, best->size};
    return 1;
}
