// Positions are taken from the middle of the image, in halves of its diagonal. The lens moves them along the
// radius r, and a little aside when its parts aren't in line:
//     p (1 + b1 r^2 + b2 r^4 + b3 r^6) + t r^2 + 2 p (p t)
// The plane maps what comes out, less a place on the board:
//     column = (a x + b y + c) / (g x + h y + 1),  row = (d x + e y + f) / (g x + h y + 1)
#include "MeasureMarks/Boards/BoardModel.h"

#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Geometry/PlaneVector.h"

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

// A start: the plane alone.
bool BoardModel::fitPlane() {
    zPoint64f sum = {};
    for (const Corner& corner : corners_) sum = sum + corner.pixel;
    origin_ = 1 / size_ * (1 / z64f(corners_.size()) * sum - middle_);
    LinearFit<plane> fit;
    for (const auto& [pixel, board] : corners_) {
        const auto [x, y] = 1 / size_ * (pixel - middle_) - origin_;
        fit.add({x, y, 1, 0, 0, 0, -board.x * x, -board.x * y}, board.x);
        fit.add({0, 0, 0, x, y, 1, -board.y * x, -board.y * y}, board.y);
    }
    return fit.solve(values_);
}

bool BoardModel::step(z32s unknowns) {
    // Hold what the corners say little about: the expected size of the last values.
    constexpr z64f noise = 0.003, expected[count - plane] = {0.3, 0.01, 0.01, 0.1, 0.03}; // squares
    LinearFit<count> fit(unknowns);
    for (const auto& [pixel, board] : corners_) {
        zPoint64f seen, next;
        if (!boardAt(values_, pixel, seen)) continue;
        z64f moved[count], termsX[count], termsY[count];
        std::copy_n(values_, count, moved);
        for (z32s k = 0; k < unknowns; ++k) {
            const z64f change = 1e-6 * std::max(std::abs(values_[k]), 1.0);
            moved[k] += change;
            if (!boardAt(moved, pixel, next)) return false;
            termsX[k] = (next.x - seen.x) / change;
            termsY[k] = (next.y - seen.y) / change;
            moved[k] = values_[k];
        }
        fit.add(&termsX[0], board.x - seen.x);
        fit.add(&termsY[0], board.y - seen.y);
    }
    for (z32s k = plane; k < unknowns; ++k) {
        z64f terms[count] = {};
        terms[k] = noise / expected[k - plane];
        fit.add(terms, -terms[k] * values_[k]);
    }
    z64f change[count] = {};
    fit.solve(change);
    for (z32s k = 0; k < unknowns; ++k) values_[k] += change[k];
    return std::all_of(values_, values_ + count, [](z64f value) { return std::isfinite(value); });
}

zResult BoardModel::fit(const CheckerGrid& grid, zPoint64f middle, z64f size, bool isStrict) {
    constexpr z32s stages[] = {plane, bend + 1, bend + 1, count, count, count, count, count};
    constexpr z64f mostDeviation = 0.05; // squares
    const z64f factor = isStrict ? 3 : 5, margin = isStrict ? 0.002 : 0.005;
    middle_ = middle;
    size_ = size / 2;
    for (z32s row = 0; row < grid.rows; ++row)
        for (z32s column = 0; column < grid.columns; ++column)
            if (const CheckerCorner& corner = grid.at(row, column); corner.isFound)
                TRY(corners_.append({{corner.x, corner.y}, {z64f(column), z64f(row)}}));
    if (!fitPlane()) return 0;
    const auto missOf = [this](const Corner& corner) {
        zPoint64f board;
        return boardAt(corner.pixel, board) ? lengthOf(board - corner.board) : HUGE_VAL;
    };
    z64f deviation = 0;
    for (const z32s unknowns : stages) {
        if (!step(unknowns)) return 0;
        if (unknowns < count) continue;
        z64f squares = 0;
        for (const Corner& corner : corners_) squares += missOf(corner) * missOf(corner);
        deviation = std::sqrt(squares / z64f(corners_.size()));
        const auto isFar = [&](const Corner& corner) {
            return !(missOf(corner) < factor * deviation + margin);
        };
        corners_.shorten(std::remove_if(corners_.begin(), corners_.end(), isFar) - corners_.begin());
    }
    return deviation < mostDeviation;
}
