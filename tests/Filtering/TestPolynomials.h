// Polynomials for the tests of their fits.
#pragma once

#include "Filtering/TestMaps.h"

#include "Filtering/RvoPolynomMap.h"

#include <cmath>

inline Owned<RvoPolynomial> makePolynomial(z32s order = 0, const std::vector<z64f>& coefficients = {}) {
    Owned<RvoPolynomial> polynomial;
    EXPECT_EQ(RvoPolynomial_Construct(polynomial.out(), nullptr), 1);
    RvoPolynomial_SetOrder(polynomial, z16s(order));
    for (z64u t = 0; t < coefficients.size(); ++t)
        RvoPolynomial_AddItem(polynomial, z32s(t), coefficients[t]);
    return polynomial;
}

// Every term moves the surface by up to 1 at the border of a map of this half width and height.
inline Owned<RvoPolynomial> makeForm(z32s order, z64f halfWidth, z64f halfHeight) {
    Owned<RvoPolynomial> form = makePolynomial(order);
    for (z32s i = 0; i <= order; ++i)
        for (z32s j = 0; i + j <= order; ++j) {
            const z32s term = polynomialTerm(i, j);
            RvoPolynomial_AddItem(
                form, term, std::sin(3.7 * term + 1) / std::pow(halfWidth, i) / std::pow(halfHeight, j));
        }
    return form;
}

inline std::vector<z64f> coefficientsOf(RvoPolynomial* polynomial) {
    const z64f* const first = RvoPolynomial_Coefficients(polynomial);
    return {first, first + polynomialTerms};
}

class PolynomMapTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoPolynomMap_Construct(map.out(), nullptr), 1); }

    Owned<RvoPolynomMap> map;
    Owned<RvoPolynomial> fitted = makePolynomial();
};
