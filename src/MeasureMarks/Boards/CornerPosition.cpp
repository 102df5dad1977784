#include "MeasureMarks/Boards/CornerPosition.h"

#include "Platform/WideLoops.h"

#include <algorithm>
#include <cmath>

namespace {

// The gradients about a place, from 5 x 5 pixels each, so that noise counts little.
class Gradients {
public:
    // Up to `reach` pixels away.
    bool take(const Map<z8u>& image, z64f x, z64f y, z64s reach) {
        x0_ = std::lround(x) - reach;
        y0_ = std::lround(y) - reach;
        side_ = 2 * reach + 1;
        if (reach > most || x0_ < 2 || y0_ < 2 || x0_ + side_ + 2 > image.columns ||
            y0_ + side_ + 2 > image.rows)
            return false;
        z32f smoothed[side], slope[side]; // down the columns
        for (z64s row = 0; row < side_; ++row) {
            const z8u* const p = image.row(y0_ + row) + x0_ - 2;
            const z64s down = image.columns;
            for (z64s i = 0; i < side_ + 4; ++i) {
                const z32s a = p[i - 2 * down], b = p[i - down], c = p[i], d = p[i + down],
                           e = p[i + 2 * down];
                smoothed[i] = z32f(a + e + 4 * (b + d) + 6 * c);
                slope[i] = z32f(e - a + 2 * (d - b));
            }
            for (z64s i = 0; i < side_; ++i) {
                const z32f *const s = smoothed + i, *const t = slope + i;
                x_[row * side_ + i] = s[4] - s[0] + 2 * (s[3] - s[1]);
                y_[row * side_ + i] = t[0] + t[4] + 4 * (t[1] + t[3]) + 6 * t[2];
            }
        }
        return true;
    }

    // The way to where the edges lead: the gradient of a pixel is square to it. False when there is but one
    // direction. The pattern looks the same after half a turn, so neither blur nor the angle of the edges
    // pull.
    bool step(z64f radius, z64f x, z64f y, z64f& moveX, z64f& moveY) const {
        const Window window = windowAt(radius, x, y);
        const z32f nearer = z32f(1 / (radius * radius));
        z64f xx = 0, xy = 0, yy = 0, towardX = 0, towardY = 0;
        for (z64s row = window.top; row <= window.bottom; ++row) {
            const z32f dy = z32f(z64f(row + y0_) - y);
            for (z64s i = window.left; i <= window.right; ++i) {
                const z32f dx = z32f(z64f(i + x0_) - x);
                const z32f share = std::max(1 - (dx * dx + dy * dy) * nearer, 0.0f), weight = share * share;
                const z32f gx = x_[row * side_ + i], gy = y_[row * side_ + i], along = gx * dx + gy * dy;
                xx += weight * gx * gx;
                xy += weight * gx * gy;
                yy += weight * gy * gy;
                towardX += weight * gx * along;
                towardY += weight * gy * along;
            }
        }
        const z64f determinant = xx * yy - xy * xy;
        if (!(determinant > 1e-3 * (xx + yy) * (xx + yy))) return false;
        moveX = (yy * towardX - xy * towardY) / determinant;
        moveY = (xx * towardY - xy * towardX) / determinant;
        return true;
    }

    // Noise hides blurred edges most. Sharp ones hardly suffer.
    void smooth(z32s passes) {
        z32f above[side], own[side], sums[side];
        for (z32s pass = 0; pass < passes; ++pass)
            for (z32f* const values : {x_, y_}) {
                std::copy_n(values, side_, above);
                for (z64s row = 1; row < side_ - 1; ++row) {
                    z32f* const p = values + row * side_;
                    const z32f* const below = p + side_;
                    std::copy_n(p, side_, own);
                    for (z64s i = 0; i < side_; ++i) sums[i] = above[i] + 2 * own[i] + below[i];
                    for (z64s i = 1; i < side_ - 1; ++i)
                        p[i] = (sums[i - 1] + 2 * sums[i] + sums[i + 1]) / 16;
                    std::copy_n(own, side_, above);
                }
            }
    }
    // Tells the pixels of the two edges apart, whose directions are known. x_ and y_ become their weights.
    void separate(const EdgeDirection (&edges)[2]) {
        constexpr z32f faintest = 0.06f;
        z32f most = 0;
        for (z64s i = 0; i < side_ * side_; ++i) most = std::max(most, x_[i] * x_[i] + y_[i] * y_[i]);
        for (z64s i = 0; i < side_ * side_; ++i) {
            const z32f weight = std::max(x_[i] * x_[i] + y_[i] * y_[i] - faintest * most, 0.0f);
            const z32f along[2] = {std::abs(x_[i] * z32f(edges[0].x) + y_[i] * z32f(edges[0].y)),
                                   std::abs(x_[i] * z32f(edges[1].x) + y_[i] * z32f(edges[1].y))};
            x_[i] = along[0] < along[1] ? weight : 0;
            y_[i] = along[0] < along[1] ? 0 : weight;
        }
    }
    // After `separate`: the way to where the middles of the two edges cross. Dark and bright squares may look
    // larger than they are: the two halves of an edge then move to different sides, and the corner stays.
    bool stepAcross(const EdgeDirection (&edges)[2], z64f radius, z64f x, z64f y, z64f& moveX,
                    z64f& moveY) const {
        const Window window = windowAt(radius, x, y);
        const z32f nearer = z32f(1 / (radius * radius));
        z32f weights[2] = {}, sumX[2] = {}, sumY[2] = {};
        for (z64s row = window.top; row <= window.bottom; ++row) {
            const z32f dy = z32f(z64f(row + y0_) - y);
            for (z64s i = window.left; i <= window.right; ++i) {
                const z32f dx = z32f(z64f(i + x0_) - x);
                const z32f share = std::max(1 - (dx * dx + dy * dy) * nearer, 0.0f);
                const z32f first = share * x_[row * side_ + i], second = share * y_[row * side_ + i];
                weights[0] += first, sumX[0] += first * dx, sumY[0] += first * dy;
                weights[1] += second, sumX[1] += second * dx, sumY[1] += second * dy;
            }
        }
        if (!(weights[0] > 0 && weights[1] > 0)) return false;
        z64f across[2];
        for (const z32s i : {0, 1}) across[i] = (sumX[i] * edges[i].y - sumY[i] * edges[i].x) / weights[i];
        const z64f determinant = edges[0].y * edges[1].x - edges[1].y * edges[0].x;
        moveX = (across[1] * edges[0].x - across[0] * edges[1].x) / -determinant;
        moveY = (across[1] * edges[0].y - across[0] * edges[1].y) / -determinant;
        return true;
    }

private:
    struct Window {
        z64s left, right, top, bottom;
    };
    Window windowAt(z64f radius, z64f x, z64f y) const {
        return {std::max<z64s>(z64s(std::ceil(x - radius)) - x0_, 0),
                std::min<z64s>(z64s(x + radius) - x0_, side_ - 1),
                std::max<z64s>(z64s(std::ceil(y - radius)) - y0_, 0),
                std::min<z64s>(z64s(y + radius) - y0_, side_ - 1)};
    }

    static constexpr z64s most = 38, side = 2 * most + 5;
    z64s x0_ = 0, y0_ = 0, side_ = 0;
    z32f x_[side * side], y_[side * side];
};

}

[[gnu::flatten]] WIDE_LOOPS bool refineCorner(const Map<z8u>& image, z64f radius, z64f& x, z64f& y,
                                              z64f farthest, const EdgeDirection (*edges)[2]) {
    const z32s smoothing = edges ? z32s(radius / 4) : 0;
    Gradients gradients;
    if (!gradients.take(image, x, y, z64s(std::ceil(radius + farthest)) + smoothing)) return false;
    const z64f startX = x, startY = y;
    const auto approach = [&](z64f closeEnough, auto&& step) {
        constexpr z32s mostSteps = 20;
        for (z32s i = 0; i < mostSteps; ++i) {
            z64f moveX = 0, moveY = 0;
            if (!step(moveX, moveY)) return false;
            x += moveX;
            y += moveY;
            if (!(std::hypot(x - startX, y - startY) < farthest)) return false;
            if (std::hypot(moveX, moveY) < closeEnough) break;
        }
        return true;
    };
    if (!approach(0.05, [&](z64f& moveX, z64f& moveY) { return gradients.step(radius, x, y, moveX, moveY); }))
        return false;
    if (!edges) return true;
    gradients.smooth(smoothing);
    gradients.separate(*edges);
    return approach(0.002, [&](z64f& moveX, z64f& moveY) {
        return gradients.stepAcross(*edges, radius, x, y, moveX, moveY);
    });
}

CornerSymmetry symmetryAt(const Map<z8u>& image, z64f x0, z64f y0, z64f radius) {
    if (!isInsideImage(image, x0, y0, radius + 1)) return {1, 0};
    const z64s reach = z64s(radius);
    z64f weights = 0, differences = 0, sum = 0, squares = 0;
    for (z64s y = 0; y <= reach; ++y)
        for (z64s x = y == 0 ? 1 : -reach; x <= reach; ++x) {
            const z64f weight = 1 - z64f(x * x + y * y) / (radius * radius);
            if (weight <= 0) continue;
            const z64f a = greyValueAt(image, x0 + z64f(x), y0 + z64f(y));
            const z64f b = greyValueAt(image, x0 - z64f(x), y0 - z64f(y));
            weights += weight;
            differences += weight * (a - b) * (a - b) / 2;
            sum += weight * (a + b) / 2;
            squares += weight * (a * a + b * b) / 2;
        }
    return {differences / weights, squares / weights - sum / weights * sum / weights};
}
