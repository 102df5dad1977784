/*
 * Stores and evaluates a polynomial in x and y whose order is chosen at run time. The object keeps
 * a full array of coefficients beside its order, and the order alone decides how many of them
 * count in evaluation and in the float copies. Evaluation picks, by that order, a function from a
 * table of templates compiled for one order each. Coefficients beyond the order stay stored and
 * come into effect when the order is raised, so the order has to fit before floats are read in or
 * values are asked for.
 */
#include "Utilities/Fits/RvoPolynomial.h"

#include "Platform/Class.h"
#include "Utilities/Files/RvoDebug.h"

#include <algorithm>
#include <cmath>

struct RvoPolynomial : zObject {
    z64f coefficients[polynomialTerms] = {};
    z16s order = 0;
};
DEFINE_CLASS(RvoPolynomial)

namespace {

constexpr auto term = polynomialTerm;

// Gives 6 for order 2 and 10 for order 3, and 0 for a negative order, so loops up to it do nothing
// then.
z32s usedTerms(const RvoPolynomial* polynomial) { return polynomialTermsOf(polynomial->order); }

// The evaluators are nested Horner forms: in y, of polynomials in x. Their loops have constant bounds and
// unroll completely, so a map can be evaluated pixel by pixel.

template <z32s order, class Coefficient> z64f valueOf(const Coefficient* c, z64f x, z64f y) {
    z64f pureY = c[term(0, order)];
#pragma GCC unroll 8
    for (z32s j = order - 1; j >= 0; --j) pureY = pureY * y + c[term(0, j)];
    z64f withX = 0;
#pragma GCC unroll 8
    for (z32s j = order - 1; j >= 0; --j) {
        z64f row = c[term(order - j, j)];
#pragma GCC unroll 8
        for (z32s i = order - j - 1; i >= 1; --i) row = row * x + c[term(i, j)];
        withX = withX * y + row;
    }
    return withX * x + pureY;
}

// Each row holds the terms of one power of y, with the factor i that differentiation brings down.
// Order 2 gives c[4] * y + (2 * c[3] * x + c[1]); order 0 skips the loop and gives 0.
template <z32s order> z64f derivativeX(const z64f* c, z64f x, z64f y) {
    z64f sum = 0;
#pragma GCC unroll 8
    for (z32s j = order - 1; j >= 0; --j) {
        z64f row = 0;
#pragma GCC unroll 8
        for (z32s i = order - j; i >= 1; --i) row = row * x + z64f(i) * c[term(i, j)];
        sum = sum * y + row;
    }
    return sum;
}

// Here the factor j applies to a whole row, as all its terms share the power of y. Order 2 gives 2
// * c[5] * y + (c[4] * x + c[2]).
template <z32s order> z64f derivativeY(const z64f* c, z64f x, z64f y) {
    z64f sum = 0;
#pragma GCC unroll 8
    for (z32s j = order; j >= 1; --j) {
        z64f row = 0;
#pragma GCC unroll 9
        for (z32s i = order - j; i >= 0; --i) row = row * x + c[term(i, j)];
        sum = sum * y + z64f(j) * row;
    }
    return sum;
}

using Evaluator = z64f (*)(const z64f* coefficients, z64f x, z64f y);
// The place in the table is the order, so the entries have to stay in rising order without gaps.
#define EACH_ORDER(evaluator)                                                                                \
    {                                                                                                        \
        evaluator<0>, evaluator<1>, evaluator<2>, evaluator<3>, evaluator<4>, evaluator<5>, evaluator<6>,    \
            evaluator<7>, evaluator<8>                                                                       \
    }
constexpr Evaluator values[] = EACH_ORDER(valueOf);
constexpr Evaluator derivativesX[] = EACH_ORDER(derivativeX);
constexpr Evaluator derivativesY[] = EACH_ORDER(derivativeY);

z64f evaluate(const Evaluator (&evaluators)[9], const RvoPolynomial* polynomial, z64f x, z64f y) {
    const z16s order = polynomial->order;
    // The order can be any 16-bit number, since RvoPolynomial_SetCoefficients32f_ stores it
    // unchecked; this test keeps the index inside the table.
    return order >= 0 && order <= 8 ? evaluators[order](polynomial->coefficients, x, y) : 0.0;
}

}

zResult RvoPolynomial_Construct(RvoPolynomial** polynomial, zAlloc* allocator) {
    return construct(polynomial, allocator);
}

zResult RvoPolynomial_Clone(RvoPolynomial* source, RvoPolynomial** polynomial) {
    CHECK(source);
    return construct(polynomial, nullptr,
                     [&](RvoPolynomial& made) { return RvoPolynomial_Assign(&made, source); });
}

// Copies the coefficients beyond the order too, so raising the order later gives the same
// polynomial for both.
zResult RvoPolynomial_Assign(RvoPolynomial* polynomial, RvoPolynomial* source) {
    CHECK(polynomial, source);
    polynomial->order = source->order;
    return RvoPolynomial_SetCoefficients(polynomial, source->coefficients);
}

DEFINE_GETTER(RvoPolynomial, Order, z16s, order);
DEFINE_SETTER(RvoPolynomial, Order, z16s, order);

zResult RvoPolynomial_Zero(RvoPolynomial* polynomial) {
    CHECK(polynomial);
    return zMemSet(polynomial->coefficients, 0, sizeof polynomial->coefficients);
}

zBool RvoPolynomial_IsZero(RvoPolynomial* polynomial) {
    CHECK(polynomial);
    // A higher order answers no even if all its coefficients are 0.
    return polynomial->order == 0 && std::abs(polynomial->coefficients[0]) < 1e-24;
}

z64f RvoPolynomial_Offset(RvoPolynomial* polynomial) {
    CHECK(polynomial);
    return polynomial->coefficients[0];
}

zResult RvoPolynomial_SetOffset(RvoPolynomial* polynomial, z64f value) {
    CHECK(polynomial);
    polynomial->coefficients[0] = value;
    return 1;
}

z64f RvoPolynomial_CoefficientItem(RvoPolynomial* polynomial, z32s index) {
    CHECK(polynomial);
    return index >= 0 && index < polynomialTerms ? polynomial->coefficients[index] : 0.0;
}

zResult RvoPolynomial_AddItem(RvoPolynomial* polynomial, z32s index, z64f value) {
    CHECK(polynomial);
    // An index outside the array is ignored, and the call still reports success.
    if (index >= 0 && index < polynomialTerms) polynomial->coefficients[index] += value;
    return 1;
}

zResult RvoPolynomial_Add(RvoPolynomial* polynomial, RvoPolynomial* other) {
    CHECK(polynomial, other);
    // Adds the whole arrays and leaves the order alone. If an order 3 polynomial is added to one
    // of order 1, the sum still evaluates only its first three terms.
    for (z32s t = 0; t < polynomialTerms; ++t) polynomial->coefficients[t] += other->coefficients[t];
    return 1;
}

zResult RvoPolynomial_ApplyScale(RvoPolynomial* polynomial, z64f factor) {
    CHECK(polynomial);
    for (z64f& coefficient : polynomial->coefficients) coefficient *= factor;
    return 1;
}

DEFINE_GETTER(RvoPolynomial, Coefficients, z64f*, coefficients);

// Reads all 45 values whatever the order, so a shorter array won't do.
zResult RvoPolynomial_SetCoefficients(RvoPolynomial* polynomial, const z64f* coefficients) {
    CHECK(polynomial);
    return zMemCopy(polynomial->coefficients, coefficients, sizeof polynomial->coefficients);
}

zResult RvoPolynomial_Coefficients32f(RvoPolynomial* polynomial, z32f* coefficients) {
    CHECK(polynomial);
    return RvoPolynomial_Coefficients32f_(polynomial, coefficients, usedTerms(polynomial));
}

zResult RvoPolynomial_Coefficients32f_(RvoPolynomial* polynomial, z32f* coefficients, z32s count) {
    CHECK(polynomial);
    if (!coefficients) return zFailure_BadArgument;
    const z32s used = usedTerms(polynomial);
    // With order 2 and a count of 10, six coefficients and four zeros are written; a count of 4
    // cuts the copy short.
    for (z32s t = 0; t < count; ++t) coefficients[t] = t < used ? z32f(polynomial->coefficients[t]) : 0.0f;
    return 1;
}

zResult RvoPolynomial_SetCoefficients32f(RvoPolynomial* polynomial, const z32f* coefficients) {
    CHECK(polynomial);
    if (!coefficients) return zFailure_BadArgument;
    // Clears what lies beyond the order, as the copy fills only the terms in use: with order 3,
    // ten floats are read and the other 35 coefficients become 0.
    TRY(RvoPolynomial_Zero(polynomial));
    std::copy_n(coefficients, usedTerms(polynomial), polynomial->coefficients);
    return 1;
}

zResult RvoPolynomial_SetCoefficients32f_(RvoPolynomial* polynomial, const z32f* coefficients, z16s order) {
    CHECK(polynomial);
    // The order comes first because it decides how many floats the next call reads.
    polynomial->order = order;
    return RvoPolynomial_SetCoefficients32f(polynomial, coefficients);
}

z64f RvoPolynomial_Value(RvoPolynomial* polynomial, z64f x, z64f y) {
    CHECK(polynomial);
    return evaluate(values, polynomial, x, y);
}

z64f RvoPolynomial_ValueZero(RvoPolynomial* polynomial, z64f x, z64f y) {
    CHECK(polynomial);
    const z16s order = polynomial->order;
    // The range is tested here as well, because evaluate gives 0 for an unknown order and the
    // subtraction would turn that into minus the constant term.
    return order >= 1 && order <= 8 ? evaluate(values, polynomial, x, y) - polynomial->coefficients[0] : 0.0;
}

z64f RvoPolynomial_DxValue(RvoPolynomial* polynomial, z64f x, z64f y) {
    CHECK(polynomial);
    return evaluate(derivativesX, polynomial, x, y);
}

z64f RvoPolynomial_DyValue(RvoPolynomial* polynomial, z64f x, z64f y) {
    CHECK(polynomial);
    return evaluate(derivativesY, polynomial, x, y);
}

// Sums in double and rounds to float only once, at the end.
z32f Polynomial32f_Value8(const z32f* coefficients, z64f x, z64f y) {
    return coefficients ? z32f(valueOf<8>(coefficients, x, y)) : 0.0f;
}

z32f Polynomial32f_Value3(const z32f* coefficients, z64f x, z64f y) {
    return coefficients ? z32f(valueOf<3>(coefficients, x, y)) : 0.0f;
}

zResult RvoDebug_WritePolynomialLog(RvoPolynomial* polynomial) {
    CHECK(polynomial);
    TRY(RvoDebug_WriteLog(1, "Polynomial coefficient"));
    for (z32s t = 0; t < usedTerms(polynomial); ++t)
        TRY(RvoDebug_WriteLog(0, "%d\t%e", t, polynomial->coefficients[t]));
    return 1;
}
