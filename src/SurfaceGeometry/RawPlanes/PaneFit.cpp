#include "SurfaceGeometry/RawPlanes/PaneFit.h"

#include "Utilities/Fits/RobustFit.h"

namespace {

// Calls visit(cell, weight) for the runs that show the edge there. Files may hold anything.
template <class Visit> void forEachRun(const EdgeContours& contours, z32s edge, z32s column, Visit&& visit) {
    const z32s runs = contours.runs(edge);
    for (z32s run = 0; run < runs; ++run) {
        const ContourCell& cell = contours.cells(edge, run)[column];
        const z64f weight = z64f(run + 1) / runs;
        if (cell.status == ContourCell_PointWithNormal &&
            std::isfinite(cell.place.x + cell.place.y + cell.normal.x + cell.normal.y))
            visit(cell, weight * weight);
    }
}

struct MeanCell {
    z64f weight = 0;
    zPoint64f place = {}, normal = {};

    MeanCell(const EdgeContours& contours, z32s edge, z32s column) {
        forEachRun(contours, edge, column, [&](const ContourCell& cell, z64f w) {
            weight += w;
            place = {place.x + w * cell.place.x, place.y + w * cell.place.y};
            normal = {normal.x + w * cell.normal.x, normal.y + w * cell.normal.y};
        });
        const z64f length = std::hypot(normal.x, normal.y);
        if (weight > 0) place = {place.x / weight, place.y / weight};
        if (length > 0) normal = {normal.x / length, normal.y / length};
    }
    bool isKnown() const { return weight > 0.5 && (normal.x != 0 || normal.y != 0); }
};

}

zResult pairEdges(const EdgeContours& contours, Buffer<EdgePair>& pairs, z64f (&covered)[sideCount]) {
    pairs.clear();
    for (z32s side = 0; side < sideCount; ++side) {
        covered[side] = 0;
        for (z32s column = 0; column < contours.columns(); ++column) {
            const MeanCell housing(contours, side, column), pane(contours, side + sideCount, column);
            if (!housing.isKnown() || !pane.isKnown()) continue;
            TRY(pairs.append({pane.place, housing.place, pane.normal, 0, side, true}));
            covered[side] += contours.pitch();
        }
    }
    return 1;
}

// ---- the motion

bool fitPane(Buffer<EdgePair>& pairs, z32s sides, z64f gapX, z64f gapY, PlaneMotion* motion) {
    constexpr z32s rounds = 6, steps = 30;
    constexpr z64f fewest = 11, // pairs
        deviations = 3,         // of what they miss by
        enough = 1e-10;         // mm or radians: the steps end
    const bool hasX = sides & leftAndRight, hasY = sides & topAndBottom;
    const bool findsGapX = (sides & leftAndRight) == leftAndRight,
               findsGapY = (sides & topAndBottom) == topAndBottom;
    if (!hasX && !hasY) return false;
    *motion = {};
    z64f gaps[2] = {findsGapX ? 0 : gapX, findsGapY ? 0 : gapY};
    z64f* free[5] = {&motion->angle};
    z32s count = 1;
    if (hasX) free[count++] = &motion->x;
    if (hasY) free[count++] = &motion->y;
    if (findsGapX) free[count++] = &gaps[0];
    if (findsGapY) free[count++] = &gaps[1];

    const auto missOf = [&](const PlaneMover& mover, const EdgePair& pair) {
        return mover.gapOf(pair) - gaps[pair.side % 2];
    };
    for (z32s round = 0; round < rounds; ++round) {
        z64f deviation = 0;
        for (z32s step = 0; step < steps; ++step) {
            const PlaneMover mover(*motion);
            LinearFit<5> fit(count);
            for (const EdgePair& pair : pairs) {
                if (!pair.isUsed) continue;
                const zPoint64f normal = mover.turn(pair.normal), turned = mover.turn(pair.pane);
                z64f terms[5] = {normal.y * turned.x - normal.x * turned.y};
                z32s term = 1;
                if (hasX) terms[term++] = -normal.x;
                if (hasY) terms[term++] = -normal.y;
                if (findsGapX) terms[term++] = pair.side % 2 == 0 ? -1 : 0;
                if (findsGapY) terms[term++] = pair.side % 2 == 1 ? -1 : 0;
                fit.add(terms, missOf(mover, pair));
            }
            z64f change[5], most = 0;
            if (fit.weight() < fewest || !fit.solve(change)) return false;
            for (z32s i = 0; i < count; ++i) {
                *free[i] -= change[i];
                most = std::max(most, std::abs(change[i]));
            }
            deviation = fit.rms();
            if (most < enough) break;
        }
        const PlaneMover mover(*motion);
        bool areAllNear = true;
        for (EdgePair& pair : pairs) {
            if (!pair.isUsed || std::abs(missOf(mover, pair)) <= deviations * deviation + 1e-6) continue;
            pair.isUsed = areAllNear = false;
        }
        if (areAllNear) break;
    }
    return std::isfinite(motion->angle + motion->x + motion->y);
}

// ---- rectangles

// x + k y + shift.x = -+ half the width on the left and right, y - k x + shift.y = +- half the length on top
// and bottom, k being the tilt.
FittedRectangle fitRectangle(const EdgeContours& contours, z32s firstEdge) {
    for (z32s side = 0; side < sideCount; ++side)
        if (contours.runs(firstEdge + side) == 0) return {};
    constexpr z32s enough = 200; // columns tell a side
    const z32s step = contours.columns() / enough + 1;
    RobustFit<5> fit; // half width, half length, k, shift.x, shift.y
    const bool isFound = fit.run([&](auto&& add) {
        for (z32s side = 0; side < sideCount; ++side) {
            const z64f outwards = side == 1 || side == 2 ? 1 : -1;
            for (z32s column = 0; column < contours.columns(); column += step)
                forEachRun(contours, firstEdge + side, column, [&](const ContourCell& cell, z64f) {
                    const zPoint3d64f& p = cell.place;
                    if (runsAlongX(side))
                        add({0, outwards, p.x, 0, -1}, p.y);
                    else
                        add({outwards, 0, -p.y, -1, 0}, p.x);
                });
        }
    });
    if (!isFound) return {};
    const z64f(&found)[5] = fit.values;
    const z64f c = 1 / std::sqrt(1 + found[2] * found[2]);
    return {true, 2 * c * found[0], 2 * c * found[1], {c, c * found[2]}, {c * found[3], c * found[4]}};
}
