// Least squares in Chebyshev polynomials T of positions between -1 and 1.
//
// Products of two are sums of others, T[a] T[b] = (T[a+b] + T[|a-b|]) / 2, so a few sums over the samples
// give the whole system of equations. It stays well-conditioned for high orders, and far from the origin.
#pragma once

#include "Utilities/Fits/NormalEquations.h"

#include <algorithm>
#include <cmath>

constexpr z32s highestOrder = 8;

// Samples are added in blocks.
constexpr z64s blockSize = 128;
struct alignas(16) Block {
    z64f at[blockSize];

    z64f& operator[](z64s i) { return at[i]; }
    const z64f& operator[](z64s i) const { return at[i]; }
};

inline z64f sumOfProducts(const Block& a, const Block& b) {
    constexpr z64s lanes = 8;
    z64f sums[lanes] = {};
    for (z64s i = 0; i < blockSize; i += lanes)
#pragma GCC unroll 8 // keeps the sums in registers
        for (z64s l = 0; l < lanes; ++l) sums[l] += a[i + l] * b[i + l];
    return ((sums[0] + sums[4]) + (sums[1] + sums[5])) + ((sums[2] + sums[6]) + (sums[3] + sums[7]));
}

// The Chebyshev polynomials of positions.
struct ChebyshevBlock {
    Block of[2 * highestOrder + 1];

    void set(const Block& positions, z32s degree) {
        std::fill_n(of[0].at, blockSize, 1.0);
        of[1] = positions;
        for (z32s n = 2; n <= degree; ++n)
            for (z64s i = 0; i < blockSize; ++i) of[n][i] = 2 * positions[i] * of[n - 1][i] - of[n - 2][i];
    }
};
struct Chebyshev {
    z64f of[2 * highestOrder + 1];

    Chebyshev(z64f position, z32s degree) {
        of[0] = 1;
        of[1] = position;
        for (z32s n = 2; n <= degree; ++n) of[n] = 2 * position * of[n - 1] - of[n - 2];
    }
};

// Where samples lie along one axis.
struct Extent {
    z64f low = HUGE_VAL, high = -HUGE_VAL;

    void add(z64f position) {
        low = std::min(low, position);
        high = std::max(high, position);
    }
    void operator+=(const Extent& other) {
        low = std::min(low, other.low);
        high = std::max(high, other.high);
    }
};

// Maps an extent to -1 ... 1.
class UnitScale {
public:
    UnitScale() = default;
    explicit UnitScale(const Extent& extent) {
        if (!(extent.high >= extent.low)) return;
        centre_ = extent.low + (extent.high - extent.low) / 2;
        if (extent.high > extent.low) halfWidth_ = (extent.high - extent.low) / 2;
    }
    z64f operator()(z64f position) const { return (position - centre_) / halfWidth_; }
    z64f halfWidth() const { return halfWidth_; }

    // Writes the coefficients of x^0, x^1 ... in T[n](x mapped) to powers[n].
    void expand(z32s order, z64f (&powers)[highestOrder + 1][highestOrder + 1]) const {
        std::fill_n(powers[0], sizeof powers / sizeof(z64f), 0.0);
        powers[0][0] = 1;
        for (z32s n = 1; n <= order; ++n) {
            const z64f factor = n > 1 ? 2 : 1;
            for (z32s i = 0; i <= n; ++i)
                powers[n][i] =
                    factor * ((i > 0 ? powers[n - 1][i - 1] : 0) - centre_ * powers[n - 1][i]) / halfWidth_ -
                    (n > 1 ? powers[n - 2][i] : 0);
        }
    }

private:
    z64f centre_ = 0, halfWidth_ = 1;
};

// A polynomial in one position.
struct LineSums {
    z64f moments[2 * highestOrder + 1], products[highestOrder + 1]; // of T[0], T[1] ...

    void add(const Chebyshev& t, z32s order, z64f weight, z64f value) {
        for (z32s n = 0; n <= 2 * order; ++n) moments[n] += weight * t.of[n];
        for (z32s n = 0; n <= order; ++n) products[n] += weight * value * t.of[n];
    }
    // Writes the factors of T[0], T[1] ... False when the samples don't determine them all.
    bool solve(z32s order, z64f* factors) const {
        NormalEquations<highestOrder + 1> equations;
        equations.set(order + 1, moments[0],
                      [&](z32s r, z32s c) { return (moments[r + c] + moments[r - c]) / 2; });
        std::copy_n(products, order + 1, factors);
        equations.solve(factors);
        for (z32s n = 0; n <= order; ++n)
            if (!equations.isDetermined(n)) return false;
        return true;
    }
};
