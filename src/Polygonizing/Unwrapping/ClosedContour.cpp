#include "Polygonizing/Unwrapping/ClosedContour.h"

#include "Polygonizing/Unwrapping/AngleSeries.h"
#include "Utilities/Median.h"

namespace {

constexpr z64s columns = ClosedContour::columns;
constexpr z64f turn = 2 * std::numbers::pi, step = turn / columns;

z64f radiusOf(const FittedConic& ellipse, z64f angle) { // about its centre, from its long axis on
    return ellipse.major * ellipse.minor /
           std::hypot(ellipse.minor * std::cos(angle), ellipse.major * std::sin(angle));
}

}

void moveOutline(const z64f* seen, z64f x, z64f y, z64f angle, z64f* radii) {
    std::fill_n(radii, columns, 0.0);
    const auto placeOf = [&](z64s i, z64f& column, z64f& radius) {
        const z64f px = seen[i] * std::cos(z64f(i) * step) - x, py = seen[i] * std::sin(z64f(i) * step) - y;
        radius = std::hypot(px, py);
        column = (std::atan2(py, px) - angle) / step;
    };
    for (z64s i = 0; i < columns; ++i) {
        const z64s next = (i + 1) % columns;
        if (!(seen[i] > 0) || !(seen[next] > 0)) continue;
        z64f from, to, first, last;
        placeOf(i, from, first);
        placeOf(next, to, last);
        to = from + std::remainder(to - from, z64f(columns));
        if (to < from) std::swap(from, to), std::swap(first, last);
        for (z64f column = std::ceil(from); column <= to; ++column) {
            const z64f part = to > from ? (column - from) / (to - from) : 0;
            const z64s index = z64s(column - std::floor(column / columns) * columns);
            radii[index % columns] = first + part * (last - first);
        }
    }
}

bool ClosedContour::fit(const z64f* seen) {
    constexpr z32s rounds = 8;
    constexpr z64f rate = 5, roundest = 0.02; // mm between the semi-axes of what counts as round
    z64f x = 0, y = 0, limit = std::numeric_limits<z64f>::max();
    z64f clear[columns];
    std::copy_n(seen, columns, clear);
    ellipse = {};
    for (z32s round = 0; round < rounds; ++round) { // seen from its own middle, all sides count alike
        moveOutline(clear, x, y, 0, radii);
        const auto distanceAt = [&](z64s i) {
            return std::abs(radii[i] - radiusOf(ellipse, z64f(i) * step - ellipse.angle));
        };
        ConicSums sums;
        for (z64s i = 0; i < columns; ++i)
            if (radii[i] > 0 && (round == 0 || distanceAt(i) <= limit))
                sums.add(radii[i] * std::cos(z64f(i) * step), radii[i] * std::sin(z64f(i) * step));
        FittedConic found;
        if (sums.weight() < columns / 4 || !sums.solve(&found)) return false;
        x += found.centreX, y += found.centreY;
        if (found.major - found.minor < roundest) found.angle = 0;
        ellipse = found;
        z64f distances[columns], squares = 0;
        z64s count = 0, near = 0;
        for (z64s i = 0; i < columns; ++i)
            if (radii[i] > 0) distances[count++] = distanceAt(i);
        limit = std::max(rate * deviationFromMedian * medianOf(distances, distances + count), 1e-6);
        for (z64s i = 0; i < count; ++i)
            if (distances[i] <= limit) squares += distances[i] * distances[i], ++near;
        deviation = std::sqrt(squares / z64f(near));
        findHidden(seen, x, y, limit);
        for (z64s i = 0; i < columns; ++i) clear[i] = isHidden[i] ? 0 : seen[i];
    }
    ellipse.centreX = x, ellipse.centreY = y;

    moveOutline(clear, x, y, ellipse.angle, radii);
    z64f hidden[columns], rest[columns];
    for (z64s i = 0; i < columns; ++i) hidden[i] = isHidden[i] ? seen[i] : 0;
    moveOutline(hidden, x, y, ellipse.angle, leftOut);
    for (z64s i = 0; i < columns; ++i)
        rest[i] = radii[i] > 0 ? radii[i] - radiusOf(ellipse, z64f(i) * step) : 0;
    AngleSeries series;
    if (!series.fit(rest, columns, [&](z64s i) { return radii[i] > 0; })) return false;
    for (z64s i = 0; i < columns; ++i) {
        isFilled[i] = !(radii[i] > 0);
        if (isFilled[i]) radii[i] = radiusOf(ellipse, z64f(i) * step) + series.at(z64f(i) * step);
    }
    return true;
}

void ClosedContour::findHidden(const z64f* seen, z64f x, z64f y, z64f limit) {
    constexpr z64f least = 0.05; // of the smaller semi-axis
    constexpr z64s beside = 12;  // columns that hold something of both
    const z64f farthest = std::max(limit, least * ellipse.minor);
    std::fill_n(isHidden, columns, false);
    for (z64s i = 0; i < columns; ++i) {
        if (!(seen[i] > 0)) continue;
        const z64f px = seen[i] * std::cos(z64f(i) * step) - x, py = seen[i] * std::sin(z64f(i) * step) - y;
        if (std::abs(std::hypot(px, py) - radiusOf(ellipse, std::atan2(py, px) - ellipse.angle)) > farthest)
            for (z64s k = -beside; k <= beside; ++k) isHidden[(i + k + columns) % columns] = true;
    }
}
