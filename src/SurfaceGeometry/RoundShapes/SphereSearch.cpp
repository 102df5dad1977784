#include "SurfaceGeometry/RoundShapes/SphereSearch.h"

#include "SurfaceGeometry/FrameNormals.h"
#include "SurfaceGeometry/RoundShapes/ShapeSearch.h"
#include "Utilities/Fits/RoundFit.h"

#include <numbers>

namespace {

struct Ball {
    zPoint3d64f centre = {};
    z64f radius = 0, side = 1; // -1 for a hollow
    z64f deviation = 0;        // of its pixels' distances
    z64f tolerance = 0;        // that its pixels have
};

struct BallSums {
    RoundSums<3> points; // from the centre
    z64s pixels = 0;
    z64f squares = 0; // of the distances
    z64f area = 0;    // of the surface

    void add(const zPoint3d64f& from, const Ball& ball, z64f pixel) {
        // As steep as that hardly anything is seen: the ground beside a ball may lie on its equator.
        constexpr z64f mostArea = 5; // of a pixel
        const z64f length = lengthOf(from), distance = length - ball.radius;
        points.add({from.x, from.y, from.z});
        ++pixels;
        squares += distance * distance;
        area += pixel * std::min(length / std::abs(from.z), mostArea);
    }
    void operator+=(const BallSums& other) {
        points += other.points;
        pixels += other.pixels, squares += other.squares, area += other.area;
    }
    z64f deviation() const { return std::sqrt(squares / z64f(std::max<z64s>(pixels, 1))); }
    // Moves the ball to these pixels. False when they lie on none.
    bool improve(Ball& ball) const {
        FittedRound<3> fitted;
        if (!points.solve(&fitted)) return false;
        ball.centre += {fitted.centre[0], fitted.centre[1], fitted.centre[2]};
        ball.radius = fitted.radius;
        ball.deviation = deviation();
        return true;
    }
};

bool fitBlock(const SearchedSurface& surface, const SphereSearch& wanted, Block& block, Ball& ball) {
    // A ball of which a twentieth is seen has blocks whose normals turn by twice as much. Those of noise
    // don't.
    constexpr z32s leastTurn = 80;
    BlockSamples samples;
    if (!takeSamples(surface, block, leastTurn, samples)) return false;
    const RoundBlock found = fitRound(samples, 2);
    ball = {found.centre, std::abs(found.radius), found.radius > 0 ? 1.0 : -1.0, found.deviation};
    block.misfit = found.misfit;
    return mayBeWanted(wanted, found);
}

// Calls visit(y, x, from the centre, sums) for the free pixels that lie near the ball and look the right way:
// all of them, or about as many as wanted.
template <class Visit>
zResult sumPixels(const SearchedSurface& surface, const Ball& ball, z64f wanted, BallSums& sums,
                  Visit&& visit) {
    constexpr z64f leastCosine = 0.8; // between its normal and the surface's, which is smooth at edges
    const z64f reach = ball.radius + ball.tolerance;
    const MapRegion box = surface.boxAround(ball.centre, ball.centre, reach, reach);
    return surface.sumFree(box, coarseStep(box, wanted), sums, [&](z64s y, z64s x, BallSums& own) {
        const zPoint3d64f from = surface.pointAt(y, x) - ball.centre, normal = surface.normalAt(y, x);
        const z64f length = lengthOf(from);
        const bool isNear = std::abs(length - ball.radius) <= ball.tolerance && ball.side * from.z > 0;
        if (isNear && (normal.z <= 0 || ball.side * dot(from, normal) > leastCosine * length))
            visit(y, x, from, own);
    });
}

// Takes in what lies near the surface until its pixels stay the same, and lie no nearer to it than before.
zResult grow(const SearchedSurface& surface, const SphereSearch& wanted, Ball& ball, bool& holds) {
    constexpr z32s mostRounds = 40;
    const auto toleranceOf = [&] { return std::max(3 * ball.deviation, surface.stepZ); };
    z64s last = 0;
    for (z32s round = 0; round < mostRounds; ++round) {
        ball.tolerance = toleranceOf();
        BallSums sums;
        TRY(sumPixels(surface, ball, 40'000, sums, [&](z64s, z64s, const zPoint3d64f& from, BallSums& own) {
            own.add(from, ball, surface.pitchY);
        }));
        holds = sums.improve(ball) && ball.radius < 2 * wanted.maxRadius;
        if (!holds || (sums.pixels == last && toleranceOf() > 0.99 * ball.tolerance)) break;
        last = sums.pixels;
    }
    return 1;
}

zResult giveLabel(const SearchedSurface& surface, z16s label, const Ball& ball, BallSums& sums) {
    sums = {};
    return sumPixels(surface, ball, HUGE_VAL, sums,
                     [&](z64s y, z64s x, const zPoint3d64f& from, BallSums& own) {
                         surface.labels.at(y, x) = label;
                         own.add(from, ball, surface.pitchY);
                     });
}

// Where the ball ends, a cone or plane may begin with the same slope: the last fits keep off the edges.
zResult refine(SearchedSurface surface, z16s label, Ball& ball) {
    constexpr z32s rounds = 3;
    surface.label = label;
    const z64s reach = reachBeyond(ball.radius, ball.tolerance);
    const auto isOn = [&](const zPoint3d64f& point) {
        return std::abs(lengthOf(point - ball.centre) - ball.radius) <= ball.tolerance;
    };
    for (z32s round = 0; round < rounds; ++round) {
        BallSums sums;
        TRY(sumPixels(surface, ball, enoughPixels, sums,
                      [&](z64s y, z64s x, const zPoint3d64f& from, BallSums& own) {
                          if (surface.isInside(y, x, reach, isOn)) own.add(from, ball, surface.pitchY);
                      }));
        if (!sums.improve(ball)) break;
    }
    return 1;
}

// `noise` is that of single heights.
bool isBall(const Ball& ball, const BallSums& sums, const SphereSearch& wanted, z64f noise) {
    // Balls may be oval by 2 %. Rows of some sensors shake by a tenth of a column.
    z64f mostDeviation = std::max(3 * noise + 0.003 * ball.radius, 0.1);
    if (wanted.isSlanting) mostDeviation = std::max({mostDeviation, 5 / 2.3, ball.radius / 16 / 2.3});
    return ball.radius > wanted.minRadius && ball.radius < wanted.maxRadius &&
           sums.pixels > wanted.fewestPixels && ball.deviation < mostDeviation &&
           sums.area >= wanted.leastCoverage * 4 * std::numbers::pi * ball.radius * ball.radius;
}

}

zResult findSpheres(RvoJobQueue* queue, zArray2* heights, const Map<z16s>& mask, const zPoint3d64f& scale,
                    const SphereSearch& wanted, Buffer<FoundSphere>& spheres, const Map<z16s>& labels) {
    constexpr z32s smoothing = 2, smallestBlock = 6, mostSpheres = 32000;
    const Map<z32s> given = mapOf<z32s>(heights);
    if (!given || labels.rows != given.rows || labels.columns != given.columns) return zFailure_BadArgument;
    spheres.clear();
    std::fill_n(labels.data, labels.count(), z16s(0));
    if (wanted.most < 1 || !(wanted.maxRadius > 0) || !(scale.x > 0 && scale.y > 0 && scale.z > 0)) return 1;
    SurfaceNormals normals{.wanted = smoothing};
    TRY(findNormals(queue, heights, mask, scale, normals));
    const SearchedSurface surface = {
        queue, given, mapOf<zPoint3d16s>(normals.map), mask, labels, scale.y / scale.x, scale.z / scale.x};
    SphereSearch search = wanted; // in columns
    search.minRadius /= scale.x, search.maxRadius /= scale.x;

    const auto measure = [&](Ball ball, z16s label, FoundSphere& sphere, bool& isFound) -> zResult {
        TRY(grow(surface, search, ball, isFound));
        if (!isFound) return 1;
        BallSums sums;
        TRY(giveLabel(surface, label, ball, sums));
        ball.deviation = sums.deviation();
        isFound = isBall(ball, sums, search, normals.noise * surface.stepZ);
        if (!isFound) return surface.takeLabel(label);
        TRY(refine(surface, label, ball));
        if (search.tolerance > 0) {
            ball.tolerance = std::max(search.tolerance * ball.deviation, surface.stepZ);
            TRY(surface.takeLabel(label));
            TRY(giveLabel(surface, label, ball, sums));
            ball.deviation = sums.deviation();
        }
        sphere = {.centre = scale.x * ball.centre,
                  .radius = scale.x * ball.radius,
                  .isHollow = ball.side < 0,
                  .deviation = scale.x * ball.deviation,
                  .pixels = sums.pixels,
                  .coverage = sums.area / (4 * std::numbers::pi * ball.radius * ball.radius)};
        return 1;
    };
    return searchShapes<Ball>(
        surface, smallestBlock, std::min(surface.heights.rows, surface.heights.columns) / 2,
        std::min(wanted.most, mostSpheres),
        [&](Block& block, Ball& ball) { return fitBlock(surface, search, block, ball); }, measure, spheres);
}
