// Finds the plane that a large part of the points lies on, whatever the others do.
//
// Least squares can't start from everything: with a fifth of the points on another level they give a plane
// between the levels, and no point lies far enough from that one to be rejected. So planes through three
// points of a sample are tried. The best is the one that a certain share of the sample lies closest to.
#pragma once

#include "Platform/Class.h"
#include "Utilities/PlaneFit.h"
#include "Utilities/Vector.h"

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

// pointAt(place, &point) tells for each place below `places` whether there is a point. `found` is false when
// there are few, or when they lie on a line.
template <class PointAt>
zResult findMainPlane(z64s places, PointAt&& pointAt, MainPlane* best, bool& found,
                      const PlaneShare& share = majority) {
    constexpr z64s sampleSize = 1000, fewest = 50;
    found = false;
    Draw draw;
    Buffer<zPoint3d64f> sample;
    Buffer<z64f> distances;
    TRY(sample.reserve(sampleSize));
    for (z64s i = 0; i < 20 * sampleSize && sample.size() < sampleSize && places > 0; ++i) {
        zPoint3d64f point;
        if (pointAt(draw(places), &point)) TRY(sample.append(point));
    }
    if (sample.size() < fewest) return 1;

    TRY(distances.allocate(sample.size()));
    const z64s rank = z64s(share.part * z64f(sample.size()));
    constexpr z64f farthest = std::numeric_limits<z64f>::max();
    z64f least = farthest; // distance within which the part lies
    for (z64s trial = 0; trial < share.trials; ++trial) {
        const zPoint3d64f& first = sample[draw(sample.size())];
        PlaneSums sums;
        sums.add({0, 0, 0});
        for (z32s i = 0; i < 2; ++i) sums.add(sample[draw(sample.size())] - first);
        FittedPlane plane;
        if (!sums.solve(first, &plane)) continue;
        z64s closer = 0;
        for (z64s i = 0; i < sample.size(); ++i) {
            const zPoint3d64f& p = sample[i];
            const z64f distance = std::abs(p.z - plane.at(p.x, p.y));
            distances[i] = distance >= 0 ? distance : farthest; // or it is no number
            closer += distances[i] < least;
        }
        if (closer <= rank) continue;
        std::nth_element(distances.begin(), distances.begin() + rank, distances.end());
        least = distances[rank];
        *best = {plane, least / share.deviations};
        found = true;
    }
    return 1;
}
