// Ellipses through points, from sums over these.
//
//     ConicSums sums;
//     sums.add(x, y, weight);
//     FittedConic ellipse;
//     if (!sums.solve(&ellipse)) ...
//
// The conic is  (1 + a) x^2 + 2 b x y + (1 - a) y^2 + d x + e y + f = 0,  which holds for ellipses in any
// direction, and turns with the points.
#pragma once

#include "Utilities/Fits/NormalEquations.h"

struct FittedConic {
    z64f centreX = 0, centreY = 0;
    z64f major = 0, minor = 0; // semi-axes
    z64f angle = 0;            // of the major one, radians, above -pi/2 and up to pi/2
};

// Points count from a place near them, such as the middle of the outline: far from zero, sums lose digits.
class ConicSums {
public:
    void add(z64f x, z64f y, z64f weight = 1) {
        fit_.add({x * x - y * y, 2 * x * y, x, y, 1}, -(x * x + y * y), weight);
    }
    ConicSums& operator+=(const ConicSums& other) {
        fit_ += other.fit_;
        return *this;
    }
    z64f weight() const { return fit_.weight(); }

    // False for points on a line, on another conic than an ellipse, and for fewer than five.
    bool solve(FittedConic* ellipse) const {
        LinearFit<5> fit = fit_;
        z64f conic[5];
        if (!fit.solve(conic)) return false;
        const auto [a, b, d, e, f] = conic;
        const z64f bend = std::hypot(a, b), determinant = 1 - bend * bend;
        if (!(determinant > 1e-9)) return false;
        const z64f x = -((1 - a) * d - b * e) / (2 * determinant);
        const z64f y = -((1 + a) * e - b * d) / (2 * determinant);
        const z64f square = -(f + (d * x + e * y) / 2);
        if (!(square > 0)) return false;
        *ellipse = {x, y, std::sqrt(square / (1 - bend)), std::sqrt(square / (1 + bend)),
                    bend > 1e-12 ? std::atan2(-b, -a) / 2 : 0};
        return true;
    }

private:
    LinearFit<5> fit_;
};
