// Finds the plane that a large part of the points lies on, whatever the others do.
//
// Least squares can't start from everything: with a fifth of the points on another level they give a plane
// between the levels, and no point lies far enough from that one to be rejected. So planes through three
// points each are tried. The best is the one that two fifths of the points lie closest to.
#pragma once

#include "Platform/Class.h"
#include "Utilities/PlaneFit.h"
#include "Utilities/Vector.h"

#include <algorithm>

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

struct MainPlane {
    FittedPlane plane;
    z64f deviation = 0; // of the points that lie on it, roughly
};

// False when no plane was found.
inline bool findMainPlane(const Buffer<zPoint3d64f>& points, Buffer<z64f>& distances, MainPlane* best) {
    constexpr z32s trials = 200;
    constexpr z64f share = 0.4, shareDeviations = 0.524; // 40 % of a normal distribution lie within these
    const z64s rank = z64s(share * z64f(points.size()));
    Draw draw;
    bool found = false;
    for (z32s trial = 0; trial < trials; ++trial) {
        const zPoint3d64f& first = points[draw(points.size())];
        PlaneSums sums;
        sums.add({0, 0, 0});
        for (z32s i = 0; i < 2; ++i) sums.add(points[draw(points.size())] - first);
        FittedPlane plane;
        if (!sums.solve(first, &plane)) continue;
        for (z64s i = 0; i < points.size(); ++i)
            distances[i] = std::abs(points[i].z - plane.at(points[i].x, points[i].y));
        std::nth_element(distances.begin(), distances.begin() + rank, distances.end());
        const z64f deviation = distances[rank] / shareDeviations;
        if (found && deviation >= best->deviation) continue;
        *best = {plane, deviation};
        found = true;
    }
    return found;
}
