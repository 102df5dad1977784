#include "ProfileGeometry/RVOEllipseContour.h"

#include "Platform/Class.h"
#include "Utilities/Fits/ConicFit.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <numbers>

struct RVOEllipseContour : zObject {};
DEFINE_CLASS(RVOEllipseContour)

namespace {

// The ellipse in the frame of its axes: u along the shorter one, v along the longer one.
struct EllipseFrame {
    explicit EllipseFrame(const FittedConic& ellipse)
        : fit(ellipse), c(std::cos(ellipse.angle)), s(std::sin(ellipse.angle)) {}

    // From the shorter semi-axis, in its direction.
    z64f residual(z64f x, z64f y) const {
        const z64f dx = x - fit.centreX, dy = y - fit.centreY;
        z64f v = dx * c + dy * s;
        const z64f u = dy * c - dx * s, squash = fit.minor / fit.major;
        v *= squash;
        return std::sqrt(u * u + v * v) - fit.minor;
    }

    FittedConic fit;
    z64f c, s;
};

// Where most points lie around, and how far from there.
struct Middle {
    z64f x = 0, y = 0, distance = 0;
};

zResult findMiddle(Items<RvoContourFitPoint> points, Middle* middle, bool& found) {
    constexpr z64s enough = 10000; // evenly spread over the points
    const z64s step = points.count / enough + 1;
    Buffer<z64f> values;
    const auto findMedian = [&](auto&& value, z64f* median) -> zResult {
        values.clear();
        for (z64s i = 0; i < points.count; i += step)
            if (points[i].isUsed) TRY(values.append(value(points[i])));
        found = !values.empty();
        if (!found) return 1;
        *median = medianOf(values);
        return 1;
    };
    TRY(findMedian([](const RvoContourFitPoint& p) { return p.x; }, &middle->x));
    TRY(findMedian([](const RvoContourFitPoint& p) { return p.y; }, &middle->y));
    return findMedian(
        [&](const RvoContourFitPoint& p) { return std::hypot(p.x - middle->x, p.y - middle->y); },
        &middle->distance);
}

}

zResult RVOEllipseContour_Construct(RVOEllipseContour** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RVOEllipseContour_Run(RVOEllipseContour* tool, zArray1* contour, RvoCoordinate* coordinate,
                              z64f* dimensions) {
    constexpr z32s rounds = 5;
    constexpr z64f around = 3;         // median distances: points beyond don't start the fit
    constexpr z64f deviations = 1.8;   // that points may lie off
    constexpr z64f accuracy = 1e-6;    // of the points' numbers, of their distance from zero
    constexpr z64f leastSquare = 0.03; // of the ratio of the axes
    CHECK(tool);
    const Items<RvoContourFitPoint> points = itemsOf<RvoContourFitPoint>(contour);
    Middle middle;
    bool found = false;
    TRY(findMiddle(points, &middle, found));
    if (!found) return 1;

    FittedConic ellipse;
    for (z32s round = 0; round < rounds; ++round) {
        ConicSums sums;
        for (const RvoContourFitPoint& p : points) {
            const z64f x = p.x - middle.x, y = p.y - middle.y;
            if (p.isUsed && (round > 0 || std::hypot(x, y) <= around * middle.distance)) sums.add(x, y);
        }
        if (!sums.solve(&ellipse)) return 1;
        if (round == rounds - 1) break;

        const EllipseFrame frame(ellipse);
        z64f squares = 0, count = 0;
        for (RvoContourFitPoint& p : points) {
            if (!p.isUsed) continue;
            p.residual = z32f(frame.residual(p.x - middle.x, p.y - middle.y));
            if (round == 0 && std::hypot(p.x - middle.x, p.y - middle.y) > around * middle.distance) continue;
            squares += z64f(p.residual) * p.residual;
            ++count;
        }
        const z64f inexact = accuracy * (std::abs(middle.x) + std::abs(middle.y) + ellipse.major);
        const z64f limit = std::max(deviations * std::sqrt(squares / count), inexact);
        for (RvoContourFitPoint& p : points)
            if (p.isUsed && !(std::abs(p.residual) <= limit)) p.isUsed = 0;
    }
    const z64f ratio = ellipse.minor / ellipse.major;
    if (!(ratio * ratio > leastSquare)) return 1;
    if (coordinate) {
        const z64f longer = ellipse.angle * 180 / std::numbers::pi; // above -90 and up to 90
        const bool isRound = 1 - ratio < accuracy;
        coordinate->X = middle.x + ellipse.centreX;
        coordinate->Y = middle.y + ellipse.centreY;
        coordinate->Z = coordinate->A = coordinate->B = 0;
        coordinate->C = isRound ? 0 : longer > 0 ? longer - 90 : longer + 90;
    }
    if (dimensions) {
        dimensions[0] = ellipse.minor;
        dimensions[1] = ellipse.major;
        dimensions[2] = 0;
    }
    return 1;
}
