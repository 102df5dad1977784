#include "MeasureMarks/Marks/MarkOutline.x.h"

#include "Utilities/Geometry/Vector.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr z64s kernelReach = 4;

}

// ---- edges

// A derivative that smooths along its own line; 1 on a ramp of slope 1.
OutlineFinder::Gradient OutlineFinder::gradientAt(z64s x, z64s y) const {
    const z8u* p = &image_.at(y, x);
    const auto along = [p](z64s step) {
        const auto difference = [&](z64s distance) { return p[distance * step] - p[-distance * step]; };
        return (30 * difference(4) - 165 * difference(3) + 271 * difference(2) + 345 * difference(1)) /
               1024.0;
    };
    const z64f gx = along(1), gy = along(image_.columns);
    return {gx, gy, 1 + gx * gx + gy * gy};
}

// Edges that fall across the outline, from its centre up to a third farther: codes lie around marks.
zResult OutlineFinder::collect(const FittedConic& outline) {
    edges_.clear();
    const EllipseFrame frame(outline);
    const z64f margin = std::min(outline.major / 3 + 2, 10.0);
    const Bounds bounds = boundsOf(outline, margin, image_, kernelReach);
    for (z64s y = bounds.top; y < bounds.bottom; ++y)
        for (z64s x = bounds.left; x < bounds.right; ++x) {
            const zPoint64f place = frame.place(z64f(x), z64f(y));
            if (frame.distance(place) > margin) continue;
            const Gradient gradient = gradientAt(x, y);
            if (gradient.square <= leastSquare_) continue;
            const zPoint64f fall = frame.turn(-gradient.x, -gradient.y), normal = frame.normal(place);
            if (fall.x * normal.x + fall.y * normal.y <= 0.4 * std::sqrt(gradient.square)) continue;
            const z64f weight = gradient.square / 1000;
            TRY(edges_.append({z64f(x) - outline.centreX, z64f(y) - outline.centreY, weight * weight}));
        }
    return 1;
}

// Leaves out what lies farther off than the others.
bool OutlineFinder::fit(FittedConic& outline, OutlineEdges& edges) {
    const z64f startX = outline.centreX, startY = outline.centreY;
    for (z32s round = 0; round < 3; ++round) {
        ConicSums sums;
        for (const Edge& edge : edges_) sums.add(edge.x, edge.y, edge.weight);
        FittedConic fitted;
        if (edges_.size() <= 10 || !sums.solve(&fitted) || !(fitted.major < 5 * fitted.minor)) return false;
        const EllipseFrame frame(fitted);
        z64f squares = 0;
        for (const Edge& edge : edges_) {
            const z64f distance = frame.distance(frame.place(edge.x, edge.y));
            squares += edge.weight * distance * distance;
        }
        edges.residual = std::sqrt(squares / sums.weight());
        outline = fitted;
        if (!(edges.residual < 10)) return false;
        const auto isFar = [&](const Edge& edge) {
            return std::abs(frame.distance(frame.place(edge.x, edge.y))) > 3 * edges.residual;
        };
        edges_.shorten(std::remove_if(edges_.begin(), edges_.end(), isFar) - edges_.begin());
    }
    for (Edge& edge : edges_) edge = {edge.x + startX, edge.y + startY, edge.weight};
    outline.centreX += startX;
    outline.centreY += startY;
    return true;
}

void OutlineFinder::describeEdges(const FittedConic& outline, OutlineEdges& edges) const {
    const EllipseFrame frame(outline);
    const Bounds bounds = boundsOf(outline, 3, image_, kernelReach);
    for (z64s y = bounds.top; y < bounds.bottom; ++y)
        for (z64s x = bounds.left; x < bounds.right; ++x) {
            const zPoint64f place = frame.place(z64f(x), z64f(y));
            const z64f radius = frame.radius(place);
            if (radius <= std::max(outline.major / 2, 2.0) || radius >= outline.major + 3) continue;
            const Gradient gradient = gradientAt(x, y);
            if (gradient.square <= leastSquare_) continue;
            const zPoint64f fall = frame.turn(-gradient.x, -gradient.y), normal = frame.normal(place);
            const z64f agreement = (fall.x * normal.x + fall.y * normal.y) / std::sqrt(gradient.square);
            if (agreement > 0.4) edges.alignedSum += gradient.square;
            if (agreement < -0.2) edges.opposedSum += gradient.square;
        }

    // Each edge counts in its sector and, less, in the two at either side.
    constexpr z64f shares[] = {1, 4, 6, 4, 1};
    z64f deviations[markSectors] = {}, weights[markSectors] = {}, sum = 0;
    for (const Edge& edge : edges_) {
        const zPoint64f place = frame.place(edge.x, edge.y);
        const z64u sector = sectorOf(place.x, place.y);
        for (z64u i = 0; i < std::size(shares); ++i) {
            const z64u near = (sector + i + markSectors - 2) % markSectors;
            deviations[near] += shares[i] * edge.weight * frame.distance(place);
            weights[near] += shares[i] * edge.weight;
        }
    }
    for (z64u i = 0; i < markSectors; ++i) {
        sum += weights[i];
        edges.sectorWeight[i] = z32f(weights[i]);
        edges.sectorDeviation[i] = weights[i] > 0 ? z32f(std::abs(deviations[i] / weights[i])) : 5.0f;
    }
    edges.weakSectors =
        z32s(std::count_if(weights, std::end(weights), [&](z64f w) { return w < sum / 10 / markSectors; }));
    edges.strength = sum / (outline.major + outline.minor);
    std::sort(edges.sectorDeviation, std::end(edges.sectorDeviation), std::greater());
    std::sort(edges.sectorWeight, std::end(edges.sectorWeight), std::greater());
}

zResult OutlineFinder::find(FittedConic& outline, OutlineEdges& edges, bool& isFound) {
    TRY(collect(outline));
    isFound = fit(outline, edges);
    if (isFound) describeEdges(outline, edges);
    return 1;
}
