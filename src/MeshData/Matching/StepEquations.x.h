// The equations of a step that moves points onto a surface.
//
// It turns by a small vector w about the middle of the surface and shifts by t. A pair with the facet
// normal m asks for m (w x p + t) = m (q - p), p being seen from that middle. Turns are measured by the way
// of a point `size` away, so that all six unknowns are lengths.
#pragma once

#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <array>
#include <numeric>

// Noise in the surface, and the facets of round ones, pretend to hold the part in directions in which it can
// slide or turn. The points have normals of their own, which know nothing of that: what both agree on is what
// the surface determines.
struct StepEquations {
    using Terms = std::array<z64f, 6>;

    void add(const Terms& facet, const Terms& point, z64f value) {
        for (size_t r = 0; r < 6; ++r) {
            for (size_t c = 0; c < 6; ++c) {
                products[r][c] += facet[r] * facet[c];
                agreed[r][c] += facet[r] * point[c];
            }
            right[r] += facet[r] * value;
        }
        squares += value * value;
        ++weight;
    }
    StepEquations& operator+=(const StepEquations& other) {
        for (size_t r = 0; r < 6; ++r) {
            for (size_t c = 0; c < 6; ++c) {
                products[r][c] += other.products[r][c];
                agreed[r][c] += other.agreed[r][c];
            }
            right[r] += other.right[r];
        }
        squares += other.squares;
        weight += other.weight;
        return *this;
    }

    static z64f dot(const Terms& a, const Terms& b) {
        return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
    }

    struct Open {
        Terms directions[6] = {}; // loose ones first
        z32s loose = 0;           // how many are: those that are open, and those that a few points hold
        z32s count = 0;           // of those that are open
    };
    // The step leaves out the directions that are open, or all loose ones.
    Open solve(Terms& step, bool leavesLoose = false) const {
        constexpr z64f loose = 5e-3;      // share of the points, up to which they may be strays
        constexpr z64f held = 1e-6;       // keeps steps small in directions that are hardly determined
        constexpr z64f leastAgreed = 0.3; // open directions have up to 0.15, others 0.45 and more
        z64f matrix[36], vectors[36];
        for (size_t i = 0; i < 36; ++i) matrix[i] = products[i / 6][i % 6] / weight;
        RvoGeomMath_JacobiEigen(matrix, vectors, 1e-15, 6, 1000);
        step = {};
        Open open;
        z32s firm = 6;
        for (size_t i = 0; i < 6; ++i) {
            const z64f whole = matrix[7 * i];
            Terms direction;
            for (size_t r = 0; r < 6; ++r) direction[r] = vectors[6 * r + i];
            z64f both = 0;
            for (size_t r = 0; r < 6; ++r) both += direction[r] * dot(agreed[r], direction) / weight;
            const bool isOpen = !(whole >= held && both >= leastAgreed * whole);
            open.directions[isOpen || whole < loose ? open.loose++ : --firm] = direction;
            open.count += isOpen;
            if (isOpen || (leavesLoose && whole < loose)) continue;
            const z64f way = dot(right, direction) / weight / (whole + held);
            for (size_t r = 0; r < 6; ++r) step[r] += way * direction[r];
        }
        return open;
    }

    Terms products[6] = {}, agreed[6] = {}, right = {};
    z64f squares = 0, weight = 0;
};

// Both terms of a pair: those of the facet's normal, or of the point's own one.
inline StepEquations::Terms stepTerms(zPoint3d64f arm, zPoint3d64f normal, z64f size) {
    const zPoint3d64f turn = 1 / size * cross(arm, normal);
    return {turn.x, turn.y, turn.z, normal.x, normal.y, normal.z};
}

// The motion of a step about a middle, which shifts with it.
inline RvoTransform3D stepMotion(const StepEquations::Terms& x, z64f size, zPoint3d64f& middle) {
    const zPoint3d64f shift = {x[3], x[4], x[5]};
    RvoTransform3D step = aboutX(x[0] / size) * aboutY(x[1] / size) * aboutZ(x[2] / size);
    const zPoint3d64f origin = middle + shift - vectorToOuter(step, middle);
    step.tx = origin.x;
    step.ty = origin.y;
    step.tz = origin.z;
    middle += shift;
    return step;
}
