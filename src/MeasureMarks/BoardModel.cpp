// Positions are taken from the middle of the image, in halves of its diagonal. The lens moves them along the
// radius r, and a little aside when its parts aren't in line:
//     p (1 + b1 r^2 + b2 r^4 + b3 r^6) + t r^2 + 2 p (p t)
// The plane maps what comes out, less a place on the board:
//     column = (a x + b y + c) / (g x + h y + 1),  row = (d x + e y + f) / (g x + h y + 1)
#include "MeasureMarks/BoardModel.h"

#include "Utilities/NormalEquations.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>

bool BoardModel::boardAt(const z64f* v, zPoint64f pixel, zPoint64f& board) const {
    const z64f x = (pixel.x - middle_.x) / size_, y = (pixel.y - middle_.y) / size_;
    const z64f r = x * x + y * y, aside = x * v[tangent] + y * v[tangent + 1];
    const z64f growthOfRadius = 1 + r * (3 * v[bend] + r * (5 * v[farBend] + 7 * r * v[farBend + 1]));
    if (!(growthOfRadius > 0)) return false; // farther out than the lens is known
    const z64f factor = 1 + r * (v[bend] + r * (v[farBend] + r * v[farBend + 1])) + 2 * aside;
    const z64f px = x * factor + r * v[tangent] - origin_.x, py = y * factor + r * v[tangent + 1] - origin_.y;
    const z64f depth = v[6] * px + v[7] * py + 1;
    if (!(depth > 0)) return false;
    board = {(v[0] * px + v[1] * py + v[2]) / depth, (v[3] * px + v[4] * py + v[5]) / depth};
    return true;
}

// A start: the plane alone, through the corners.
bool BoardModel::fitPlane(const CheckerGrid& grid) {
    zPoint64f sum = {};
    for (const CheckerCorner& corner : grid.corners) {
        if (!corner.isFound) continue;
        sum.x += corner.x;
        sum.y += corner.y;
    }
    origin_ = {(sum.x / grid.found - middle_.x) / size_, (sum.y / grid.found - middle_.y) / size_};
    LinearFit<plane> fit;
    for (z32s row = 0; row < grid.rows; ++row)
        for (z32s column = 0; column < grid.columns; ++column) {
            if (!grid.has(row, column)) continue;
            const CheckerCorner& corner = grid.at(row, column);
            const z64f x = (corner.x - middle_.x) / size_ - origin_.x,
                       y = (corner.y - middle_.y) / size_ - origin_.y;
            fit.add({x, y, 1, 0, 0, 0, -column * x, -column * y}, column);
            fit.add({0, 0, 0, x, y, 1, -row * x, -row * y}, row);
        }
    return fit.solve(values_);
}

z64f BoardModel::missOf(const z64f* values, const LinePlace& place) const {
    zPoint64f board;
    if (!boardAt(values, {place.x, place.y}, board)) return HUGE_VAL;
    return ((place.isColumn ? board.x : board.y) - place.line) * place.width + place.side * values[growth];
}

bool BoardModel::step(RvoJobQueue* queue, const Buffer<LinePlace>& places, z32s unknowns) {
    constexpr z64s mostPlaces = 6000;
    // Hold what the places say little about: the expected size of the last values.
    constexpr z64f pixelNoise = 0.1, expected[count - plane] = {1, 0.3, 0.01, 0.01, 0.1, 0.03};
    struct Equation {
        z64f terms[count], miss;
    };
    const z64s stride = places.size() / mostPlaces + 1;
    Buffer<Equation> equations;
    if (equations.allocate((places.size() + stride - 1) / stride) != 1) return false;
    const zResult status = runInBands(queue, equations.size(), [&](z64s i) {
        const LinePlace& place = places[i * stride];
        Equation& equation = equations[i];
        equation.miss = missOf(values_, place);
        z64f moved[count];
        std::copy_n(values_, count, moved);
        for (z32s k = 0; k < unknowns; ++k) {
            const z64f change = 1e-6 * std::max(std::abs(values_[k]), 1.0);
            moved[k] += change;
            equation.terms[k] = (missOf(moved, place) - equation.miss) / change;
            moved[k] = values_[k];
        }
    });
    if (status != 1) return false;

    LinearFit<count> fit(unknowns);
    for (z64s i = 0; i < equations.size(); ++i) {
        const auto& [terms, miss] = equations[i];
        if (!std::isfinite(miss)) continue;
        if (!std::all_of(terms, terms + unknowns, [](z64f term) { return std::isfinite(term); }))
            return false;
        fit.add(&terms[0], -miss, places[i * stride].weight);
    }
    for (z32s k = plane; k < unknowns; ++k) {
        z64f terms[count] = {};
        terms[k] = pixelNoise / expected[k - plane];
        fit.add(terms, -terms[k] * values_[k]);
    }
    z64f change[count] = {};
    fit.solve(change);
    for (z32s k = 0; k < unknowns; ++k) values_[k] += change[k];
    return std::all_of(values_, values_ + count, [](z64f value) { return std::isfinite(value); });
}

bool BoardModel::fit(RvoJobQueue* queue, const CheckerGrid& grid, Buffer<LinePlace>& places, zPoint64f middle,
                     z64f size, bool isStrict) {
    constexpr z32s stages[] = {growth, bend + 1, bend + 1, count, count, count, count, count};
    const z64f factor = isStrict ? 3 : 5, margin = isStrict ? 0.05 : 0.2; // pixels
    middle_ = middle;
    size_ = size / 2;
    std::fill_n(values_, count, 0.0);
    if (!fitPlane(grid)) return false;
    for (const z32s unknowns : stages) {
        if (!step(queue, places, unknowns)) return false;
        z64f squares = 0, weight = 0;
        for (const LinePlace& place : places) {
            const z64f miss = missOf(values_, place);
            if (!std::isfinite(miss)) continue;
            squares += place.weight * miss * miss;
            weight += place.weight;
        }
        deviation_ = std::sqrt(squares / weight);
        if (unknowns < count) continue;
        const z64f limit = factor * deviation_ + margin;
        z64s kept = 0;
        for (const LinePlace& place : places)
            if (std::abs(missOf(values_, place)) < limit) places[kept++] = place;
        if (places.resize(kept) != 1) return false;
    }
    z64f width = 0;
    for (const LinePlace& place : places) width += place.width;
    constexpr z64f mostMiss = 0.05; // squares
    return deviation_ < mostMiss * width / z64f(places.size());
}
