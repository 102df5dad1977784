/*
 * Checks a polynomial in x and y of order 0 to 8 against a plain sum of its terms. The
 * coefficients are stored apart from the order, so changing the order only changes how many of
 * them count. Single-precision copies are compared with the same sum through functions of their
 * own.
 */
#include "Library.h"

#include "Utilities/Fits/RvoPolynomial.h"

#include <cmath>

namespace {

class PolynomialTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoPolynomial_Construct(polynomial.out(), nullptr), 1); }

    Owned<RvoPolynomial> polynomial;
};

// The sum over the terms, written down as it is defined.
struct Sums {
    z64f value = 0, dx = 0, dy = 0;
};
// Coefficients come by rising total power, and within one by rising power of y: 1, x, y, x*x, x*y,
// y*y. Order n has (n + 1)(n + 2) / 2 of them, 45 for order 8, and `c` steps through them.
Sums termByTerm(const z64f* c, int order, z64f x, z64f y) {
    Sums sums;
    for (int n = 0; n <= order; ++n)
        for (int j = 0; j <= n; ++j, ++c) {
            const int i = n - j;
            sums.value += *c * std::pow(x, i) * std::pow(y, j);
            // Without the check, a term free of x would need pow(x, -1), and at x = 0 zero times
            // infinity would spoil the sum.
            if (i > 0) sums.dx += *c * i * std::pow(x, i - 1) * std::pow(y, j);
            if (j > 0) sums.dy += *c * j * std::pow(x, i) * std::pow(y, j - 1);
        }
    return sums;
}

TEST_F(PolynomialTest, EvaluatesEveryOrderLikeTheSumOfItsTerms) {
    z64f* c = RvoPolynomial_Coefficients(polynomial);
    // All 45 get uneven values, so a swapped term or one used beyond the order changes the result.
    for (int t = 0; t < 45; ++t) c[t] = std::sin(3.7 * t + 1);
    z32f floats[45];
    for (int order = 0; order <= 8; ++order) {
        RvoPolynomial_SetOrder(polynomial, z16s(order));
        const Sums expected = termByTerm(c, order, 1.3, -0.7);
        EXPECT_NEAR(RvoPolynomial_Value(polynomial, 1.3, -0.7), expected.value, 1e-12) << order;
        EXPECT_NEAR(RvoPolynomial_ValueZero(polynomial, 1.3, -0.7), order ? expected.value - c[0] : 0, 1e-12);
        EXPECT_NEAR(RvoPolynomial_DxValue(polynomial, 1.3, -0.7), expected.dx, 1e-12) << order;
        EXPECT_NEAR(RvoPolynomial_DyValue(polynomial, 1.3, -0.7), expected.dy, 1e-12) << order;

        // Value8 isn't told the order, so the conversion must write zeros for the terms above it.
        RvoPolynomial_Coefficients32f_(polynomial, floats, 45);
        EXPECT_NEAR(Polynomial32f_Value8(floats, 1.3, -0.7), expected.value, 1e-5) << order;
        if (order > 3) continue;
        EXPECT_NEAR(Polynomial32f_Value3(floats, 1.3, -0.7), expected.value, 1e-5) << order;
    }
}

TEST_F(PolynomialTest, AnOrderBeyondTheTermsEvaluatesToZeroAndKeepsTheCoefficients) {
    RvoPolynomial_SetOffset(polynomial, 5);
    for (const z16s order : {z16s(-1), z16s(9)}) {
        RvoPolynomial_SetOrder(polynomial, order);
        EXPECT_EQ(RvoPolynomial_Value(polynomial, 1, 1), 0);
        EXPECT_EQ(RvoPolynomial_ValueZero(polynomial, 1, 1), 0);
        EXPECT_EQ(RvoPolynomial_DxValue(polynomial, 1, 1), 0);
    }
    RvoPolynomial_SetOrder(polynomial, 0);
    EXPECT_EQ(RvoPolynomial_Value(polynomial, 1, 1), 5);
}

TEST_F(PolynomialTest, IndexesOutsideTheCoefficientsAreHarmless) {
    // The indexes next to the valid 0 to 44. AddItem reports 1 although it changes nothing.
    for (const z32s index : {-1, 45}) {
        EXPECT_EQ(RvoPolynomial_AddItem(polynomial, index, 3), 1);
        EXPECT_EQ(RvoPolynomial_CoefficientItem(polynomial, index), 0);
    }
    EXPECT_TRUE(RvoPolynomial_IsZero(polynomial));
}

TEST_F(PolynomialTest, FloatsReplaceAllCoefficients) {
    RvoPolynomial_AddItem(polynomial, 44, 9);
    z32f floats[45];
    std::fill_n(floats, 45, 2.0f);
    // The last argument is an order here, not a count: order 3 takes floats 0 to 9, and the other
    // coefficients become 0.
    RvoPolynomial_SetCoefficients32f_(polynomial, floats, 3);
    EXPECT_EQ(RvoPolynomial_CoefficientItem(polynomial, 9), 2);
    EXPECT_EQ(RvoPolynomial_CoefficientItem(polynomial, 10), 0);
    EXPECT_EQ(RvoPolynomial_CoefficientItem(polynomial, 44), 0);
}

TEST_F(PolynomialTest, ACloneIsIndependent) {
    RvoPolynomial_SetOrder(polynomial, 4);
    RvoPolynomial_SetOffset(polynomial, 7);
    Owned<RvoPolynomial> copy;
    ASSERT_EQ(RvoPolynomial_Clone(polynomial, copy.out()), 1);
    // Changing the source after the copy shows that the two share no coefficients.
    RvoPolynomial_SetOffset(polynomial, 1);
    EXPECT_EQ(RvoPolynomial_Order(copy), 4);
    EXPECT_EQ(RvoPolynomial_Offset(copy), 7);
}

}
