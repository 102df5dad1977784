// Polynomials along the rows of a map: with y fixed, they are polynomials in x alone.
#pragma once

#include "Utilities/Fits/RvoPolynomial.h"

#include <algorithm>

class PolynomialRow {
public:
    PolynomialRow() = default;
    PolynomialRow(RvoPolynomial* polynomial, z64f y) { add(polynomial, y, 1); }
    PolynomialRow(const z64f* factors, z32s order) { std::copy_n(factors, order + 1, factors_); }

    // Rows can be sums: that of two blended surfaces costs no more than one.
    void add(RvoPolynomial* polynomial, z64f y, z64f factor) {
        const z64f* c = RvoPolynomial_Coefficients(polynomial);
        const z32s order = RvoPolynomial_Order(polynomial);
        if (!c || order < 0 || order > highestPower) return;
        for (z32s i = 0; i <= order; ++i) {
            z64f sum = 0;
            for (z32s j = order - i; j >= 0; --j) sum = sum * y + c[polynomialTerm(i, j)];
            factors_[i] += factor * sum;
        }
    }

    z64f operator()(z64f x) const { // always of the highest degree, so that loops over pixels are vectorised
        z64f value = factors_[highestPower];
#pragma GCC unroll 8
        for (z32s i = highestPower - 1; i >= 0; --i) value = value * x + factors_[i];
        return value;
    }

private:
    static constexpr z32s highestPower = 8;
    z64f factors_[highestPower + 1] = {};
};
