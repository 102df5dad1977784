// A polynomial in x and y of total degree 0 to 8.
//
// Its terms are sorted by degree n, and within a degree by falling power of x: coefficient n(n+1)/2 + j
// belongs to x^(n-j) y^j. Files and calibration records hold coefficients in this order.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoPolynomial);

constexpr z32s polynomialTerms = 45;
constexpr z32s polynomialTermsOf(z32s order) {
    return order < 0 ? 0 : order >= 8 ? polynomialTerms : (order + 1) * (order + 2) / 2;
}
constexpr z32s polynomialTerm(z32s powerX, z32s powerY) {
    const z32s degree = powerX + powerY;
    return degree * (degree + 1) / 2 + powerY;
}

SXL_API zResult RvoPolynomial_Construct(RvoPolynomial** polynomial, zAlloc* allocator);
SXL_API zResult RvoPolynomial_Clone(RvoPolynomial* source, RvoPolynomial** polynomial);
SXL_API zResult RvoPolynomial_Assign(RvoPolynomial* polynomial, RvoPolynomial* source);

SXL_API z16s RvoPolynomial_Order(RvoPolynomial* polynomial);
SXL_API zResult RvoPolynomial_SetOrder(RvoPolynomial* polynomial,
                                       z16s order);            // coefficients stay as they are
SXL_API zResult RvoPolynomial_Zero(RvoPolynomial* polynomial); // the order stays
SXL_API zBool RvoPolynomial_IsZero(RvoPolynomial* polynomial); // of order 0 with a vanishing coefficient
SXL_API z64f RvoPolynomial_Offset(RvoPolynomial* polynomial);
SXL_API zResult RvoPolynomial_SetOffset(RvoPolynomial* polynomial, z64f value);
SXL_API z64f RvoPolynomial_CoefficientItem(RvoPolynomial* polynomial,
                                           z32s index); // 0 outside the coefficients
SXL_API zResult RvoPolynomial_AddItem(RvoPolynomial* polynomial, z32s index, z64f value);
SXL_API zResult RvoPolynomial_Add(RvoPolynomial* polynomial, RvoPolynomial* other);
SXL_API zResult RvoPolynomial_ApplyScale(RvoPolynomial* polynomial, z64f factor);

// The 45 coefficients, writable while the polynomial lives.
SXL_API z64f* RvoPolynomial_Coefficients(RvoPolynomial* polynomial);
SXL_API zResult RvoPolynomial_SetCoefficients(RvoPolynomial* polynomial, const z64f* coefficients);
// Float copies hold the coefficients of the current order; with a count, zeros behind them.
SXL_API zResult RvoPolynomial_Coefficients32f(RvoPolynomial* polynomial, z32f* coefficients);
SXL_API zResult RvoPolynomial_Coefficients32f_(RvoPolynomial* polynomial, z32f* coefficients, z32s count);
SXL_API zResult RvoPolynomial_SetCoefficients32f(RvoPolynomial* polynomial, const z32f* coefficients);
SXL_API zResult RvoPolynomial_SetCoefficients32f_(RvoPolynomial* polynomial, const z32f* coefficients,
                                                  z16s order);

// An order outside 0 to 8 evaluates to 0.
SXL_API z64f RvoPolynomial_Value(RvoPolynomial* polynomial, z64f x, z64f y);
SXL_API z64f RvoPolynomial_ValueZero(RvoPolynomial* polynomial, z64f x, z64f y); // without the constant term
SXL_API z64f RvoPolynomial_DxValue(RvoPolynomial* polynomial, z64f x, z64f y);
SXL_API z64f RvoPolynomial_DyValue(RvoPolynomial* polynomial, z64f x, z64f y);

// Order 8 with 45 coefficients, order 3 with 10.
SXL_API z32f Polynomial32f_Value8(const z32f* coefficients, z64f x, z64f y);
SXL_API z32f Polynomial32f_Value3(const z32f* coefficients, z64f x, z64f y);

SXL_API zResult RvoDebug_WritePolynomialLog(RvoPolynomial* polynomial);
