// Finds the plane that a large part of the points lies on, whatever the others do.
//
// Least squares can't start from everything: with a fifth of the points on another level they give a plane
// between the levels, and no point lies far enough from that one to be rejected. So planes through three
// points of a sample are tried. The best is the one that a certain share of the sample lies closest to: the
// least quantile of squares (P. J. Rousseeuw, Least Median of Squares Regression, 1984).
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/PlaneFit.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>
#include <limits>

struct MainPlane {
    FittedPlane plane;
    z64f deviation = 0; // of the points that lie on it, roughly

    // Beyond this a point belongs to something else. `least` is the accuracy of the points.
    z64f limit(z64f least) const { return 5 * std::max(deviation, least); }
};

// The same numbers in every run.
class Draw {
public:
    z64s operator()(z64s count) { // 0 to count - 1
        state_ = state_ * 6364136223846793005 + 1442695040888963407;
        return z64s((state_ >> 33) * z64u(count) >> 31);
    }

private:
    z64u state_ = 1;
};

// How many of the points are expected on the plane.
struct PlaneShare {
    z64f part;
    z64f deviations; // of a normal distribution within which this part lies
    z64s trials;     // enough to hit three points of the plane a few times
};
constexpr PlaneShare majority = {0.4, 0.524, 200}, minority = {0.2, 0.253, 1600};

// How many of `size` points lie closer to the plane, above or below it.
z64s countCloser(const FittedPlane& plane, const z64f* x, const z64f* y, const z64f* z, z64s size,
                 z64f distance);

// pointAt(place, &point) tells for each place below `places` whether there is a point. `found` is false when
// there are few, or when they lie on a line.
template <class PointAt>
zResult findMainPlane(z64s places, PointAt&& pointAt, MainPlane* best, bool& found,
                      const PlaneShare& share = majority) {
    constexpr z64s sampleSize = 1000, fewest = 50;
    found = false;
    Draw draw;
    Buffer<z64f> x, y, z, distances;
    for (Buffer<z64f>* const all : {&x, &y, &z}) TRY(all->reserve(sampleSize));
    for (z64s i = 0; i < 20 * sampleSize && x.size() < sampleSize && places > 0; ++i) {
        zPoint3d64f point;
        if (!pointAt(draw(places), &point)) continue;
        x.appendReserved(point.x);
        y.appendReserved(point.y);
        z.appendReserved(point.z);
    }
    const z64s size = x.size();
    if (size < fewest) return 1;

    TRY(distances.allocate(size));
    const z64s rank = z64s(share.part * z64f(size));
    constexpr z64f farthest = std::numeric_limits<z64f>::max();
    z64f least = farthest; // distance within which the part lies
    const auto drawPoint = [&] {
        const z64s i = draw(size);
        return zPoint3d64f{x[i], y[i], z[i]};
    };
    for (z64s trial = 0; trial < share.trials; ++trial) {
        const zPoint3d64f first = drawPoint();
        PlaneSums sums;
        sums.add({0, 0, 0});
        for (z32s i = 0; i < 2; ++i) sums.add(drawPoint() - first);
        FittedPlane plane;
        if (!sums.solve(first, &plane)) continue;
        if (countCloser(plane, x.data(), y.data(), z.data(), size, least) <= rank) continue;
        for (z64s i = 0; i < size; ++i) {
            const z64f distance = std::abs(z[i] - plane.at(x[i], y[i]));
            distances[i] = distance >= 0 ? distance : farthest; // or it is no number
        }
        std::nth_element(distances.begin(), distances.begin() + rank, distances.end());
        least = distances[rank];
        *best = {plane, least / share.deviations};
        found = true;
    }
    return 1;
}

// The step that a sensor rounds heights to, where it is wider than that of the map: slanting faces then
// consist of terraces. In the map's steps, 1 when there is no wider one. The mask is above 0 where there is
// data.
zResult findHeightStair(const Map<z32s>& heights, const Map<z16s>& mask, const zPoint3d64f& scale,
                        z64f* stair);

// How near to a plane its points lie at best, in the map's steps.
constexpr z64f accuracyOf(z64f stair) {
    constexpr z64f ofRounding = 0.3; // its deviation
    return ofRounding * stair > 1 ? ofRounding * stair : 1;
}
