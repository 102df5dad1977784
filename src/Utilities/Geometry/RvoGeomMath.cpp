#include "Utilities/Geometry/RvoGeomMath.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Fits/PolynomialFit.h"

#include <algorithm>
#include <limits>
#include <numbers>

// ---- angles

z64f RvoGeomMath_Atan2(z64f y, z64f x) {
    if (std::abs(x) > 0) return std::atan2(y, x);
    if (std::abs(y) > std::numeric_limits<z64f>::min()) return std::copysign(std::numbers::pi / 2, y);
    return 0;
}
z64f RvoGeomMath_Acos(z64f x) { return std::acos(x > 1 ? 1 : x < -1 ? -1 : x); }
z64f RvoGeomMath_Asin(z64f x) { return std::asin(x > 1 ? 1 : x < -1 ? -1 : x); }

z64f RvoGeomMath_Atan2InDeg(z64f y, z64f x) { return RvoGeomMath_Atan2(y, x) * 180 / std::numbers::pi; }
z64f RvoGeomMath_AcosInDeg(z64f x) { return RvoGeomMath_Acos(x) * 180 / std::numbers::pi; }
z64f RvoGeomMath_AsinInDeg(z64f x) { return RvoGeomMath_Asin(x) * 180 / std::numbers::pi; }

z64f angleOf(z64f y, z64f x) {
    const z64f angle = RvoGeomMath_Atan2(y + 0.0, x); // the sum is never -0
    return angle > -std::numbers::pi ? angle : std::numbers::pi;
}

// ---- polynomials

z64f RvoGeomCommon_PolynomialValue(const z64f* coefficients, z64f x, z32u order) {
    if (!coefficients) return 0;
    z32u i = std::min(order, 15u);
    z64f value = coefficients[i];
    while (i > 0) value = value * x + coefficients[--i];
    return value;
}

z64f RvoGeomCommon_MaxPosition3(z64f a, z64f b, z64f c) {
    const z64f curvature = 2 * b - a - c;
    if (!(std::abs(curvature) > 0)) return 0;
    const z64f position = (c - a) / curvature / 2;
    return position > -1 ? std::min(position, 1.0) : -1;
}
z64f RvoGeomCommon_MaxValue3(z64f a, z64f b, z64f c) {
    const z64f position = RvoGeomCommon_MaxPosition3(a, b, c);
    return b + ((c + a - 2 * b) * position + (c - a)) * position / 2;
}

namespace {

zResult fitInverseFunction(z64f* coefficients, const z32f* values, z64f x0, z64f x1, z32s count,
                           z32s degree) {
    if (!coefficients || !values) return zFailure_BadArgument;
    PolynomialFit<1> fit;
    if (!fit.run(
            count, degree, [&](z32s i) { return z64f(values[i]); },
            [&](z32s i, z32s) { return x0 + i * (x1 - x0) / count; }))
        return 0;
    fit.coefficients(0, coefficients);
    return 1;
}

}

zResult RvoGeomMath_ReversPolyn4Function(z64f* coefficients, const z32f* values, z64f x0, z64f x1,
                                         z32s count) {
    return fitInverseFunction(coefficients, values, x0, x1, count, 4);
}
zResult RvoGeomMath_ReversPolyn5Function(z64f* coefficients, const z32f* values, z64f x0, z64f x1,
                                         z32s count) {
    return fitInverseFunction(coefficients, values, x0, x1, count, 5);
}

// ---- systems of equations

namespace {

constexpr z32u smallSize = 32; // larger matrices need an allocation

// Replaces a matrix by its lower and upper factors. `result` becomes the unit matrix with its rows exchanged
// like the matrix's. `scales` holds n values. False for a row of zeros.
bool factorise(z64f* a, z64f* result, z64f* scales, z64s n) {
    for (z64s i = 0; i < n; ++i) {
        z64f largest = 0;
        for (z64s j = 0; j < n; ++j) largest = std::max(largest, std::abs(a[i * n + j]));
        if (largest == 0) return false;
        scales[i] = 1 / largest;
        for (z64s j = 0; j < n; ++j) result[i * n + j] = i == j;
    }
    for (z64s j = 0; j < n; ++j) {
        for (z64s i = 1; i < n; ++i) {
            z64f sum = a[i * n + j];
            for (z64s m = 0; m < std::min(i, j); ++m) sum -= a[i * n + m] * a[m * n + j];
            a[i * n + j] = sum;
        }
        z64s pivot = j;
        z64f largest = 0;
        for (z64s i = j; i < n; ++i) {
            const z64f size = scales[i] * std::abs(a[i * n + j]);
            if (size >= largest) largest = size, pivot = i;
        }
        if (pivot != j) {
            std::swap_ranges(a + j * n, a + (j + 1) * n, a + pivot * n);
            std::swap_ranges(result + j * n, result + (j + 1) * n, result + pivot * n);
            scales[pivot] = scales[j];
        }
        z64f& diagonal = a[j * n + j];
        if (diagonal == 0) diagonal = 1e-20;
        for (z64s i = j + 1; i < n; ++i) a[i * n + j] /= diagonal;
    }
    return true;
}

// Solves for all columns of the result at once, row by row.
void substitute(const z64f* a, z64f* result, z64s n) {
    const auto subtract = [&](z64s i, z64s m) {
        const z64f factor = a[i * n + m];
        for (z64s j = 0; j < n; ++j) result[i * n + j] -= factor * result[m * n + j];
    };
    for (z64s i = 1; i < n; ++i)
        for (z64s m = 0; m < i; ++m) subtract(i, m);
    for (z64s i = n - 1; i >= 0; --i) {
        for (z64s m = i + 1; m < n; ++m) subtract(i, m);
        for (z64s j = 0; j < n; ++j) result[i * n + j] /= a[i * n + i];
    }
}

// `work` holds n (n + 1) values.
zResult invert(const z64f* matrix, z64f* inverse, z64f* work, z64s n) {
    const z64u size = z64u(n * n) * sizeof(z64f);
    TRY(zMemCopy(inverse, matrix, size));
    if (!factorise(inverse, work, work + n * n, n)) return 0;
    substitute(inverse, work, n);
    return zMemCopy(inverse, work, size);
}

}

zResult RvoGeomMath_Inverse(const z64f* matrix, z64f* inverse, z32u n) {
    if (!matrix || !inverse || n == 0) return zFailure_BadArgument;
    if (n <= smallSize) {
        z64f work[smallSize * (smallSize + 1)];
        return invert(matrix, inverse, work, n);
    }
    Buffer<z64f> work;
    TRY(work.allocate(z64s(n) * (z64s(n) + 1)));
    return invert(matrix, inverse, work.data(), n);
}

zResult RvoGeomMath_Inverse3(const z64f* matrix, z64f* inverse) {
    if (!matrix || !inverse) return zFailure_BadArgument;
    const zPoint3d64f x = {matrix[0], matrix[1], matrix[2]}, y = {matrix[3], matrix[4], matrix[5]},
                      z = {matrix[6], matrix[7], matrix[8]};
    const zPoint3d64f column0 = cross(y, z), column1 = cross(z, x), column2 = cross(x, y);
    const z64f determinant = dot(x, column0);
    if (!(std::abs(determinant) >= 1e-8)) return 0;
    const z64f elements[] = {column0.x, column1.x, column2.x, column0.y, column1.y,
                             column2.y, column0.z, column1.z, column2.z};
    for (z32s i = 0; i < 9; ++i) inverse[i] = elements[i] / determinant;
    return 1;
}

// Unknown 1 stands in the first and in the last equation as well. The others are solved as x[i] = p[i] + q[i]
// x[1], by plain elimination; the first equation then gives x[1].
zResult RvoGeomMath_SolveTridiagonalMatrix(zArray2* system) {
    if (!system || zArray_ItemType(system) != xxz64f_type) return 0;
    const Map<z64f> rows = mapOf<z64f>(system);
    if (rows.rows < 8 || rows.columns < 4) return 0;
    z64f *x = rows.row(0), *b = rows.row(2), *d = rows.row(4), *u = rows.row(5), *p = rows.row(6),
         *q = rows.row(7);
    const z64f *a = rows.row(1), *c = rows.row(3);
    const z64s n = rows.columns - 2;

    u[2] = -a[2];
    u[n] = (n == 2 ? u[n] : 0) - c[n]; // of two unknowns, the first is on both sides of the second
    p[2] = 0;
    q[2] = 1;
    for (z64s i = 3; i <= n; ++i) {
        if (!(std::abs(b[i - 1]) > 0)) continue;
        const z64f factor = a[i] / b[i - 1];
        b[i] -= factor * c[i - 1];
        d[i] -= factor * d[i - 1];
        u[i] -= factor * u[i - 1];
    }
    if (std::abs(b[n]) > 0) p[n] = d[n] / b[n], q[n] = u[n] / b[n];
    for (z64s i = n - 1; i >= 2; --i) {
        if (!(std::abs(b[i]) > 0)) continue;
        p[i] = (d[i] - c[i] * p[i + 1]) / b[i];
        q[i] = (u[i] - c[i] * q[i + 1]) / b[i];
    }
    const z64f denominator = b[1] + a[1] * q[n] + c[1] * q[2];
    if (denominator != 0) x[1] = (d[1] - a[1] * p[n] - c[1] * p[2]) / denominator;
    for (z64s i = 2; i <= n; ++i) x[i] = p[i] + x[1] * q[i];
    return 1;
}

// ---- points

zPoint3d32f RvoGeomMath_Point3d64fTo32f(zPoint3d64f point) { return toFloat(point); }
zPoint3d64f RvoGeomMath_Point3d32fTo64f(zPoint3d32f point) { return toDouble(point); }

z64f RvoGeomMath_PointsDistance32f(const zPoint3d32f* a, const zPoint3d32f* b) {
    if (!a || !b) return 0;
    return lengthOf(toDouble({a->x - b->x, a->y - b->y, a->z - b->z}));
}

zPoint3d32f RvoGeomMath_ConvertToCylinderCoordPoint3d32f(const z32f* angles, zPoint3d32f point,
                                                         z32s angleCount, z32u quarterTurn) {
    const z32f x = std::abs(point.x), y = std::abs(point.y), quarter = z32f(quarterTurn);
    const z32f radius = std::sqrt(x * x + y * y);
    if (!angles || !(x + y > 0)) return {0, point.z, radius};

    const bool isSteep = y > x;
    const z64f index = (isSteep ? x / y : y / x) * z32f(angleCount);
    const z32s i = std::clamp(toInt32(index), 0, std::max(angleCount, 0)); // of two infinite coordinates too
    const z64f first = angles[i];
    const z32f octant = z32f(i < angleCount ? first + (angles[i + 1] - first) * (index - i) : first);
    const z32f fromX = isSteep ? quarter - octant : octant;
    const z32f angle = point.x >= 0 ? (point.y >= 0 ? fromX : 4 * quarter - fromX)
                                    : (point.y >= 0 ? 2 * quarter - fromX : 2 * quarter + fromX);
    return {angle, point.z, radius};
}

// ---- bytes

z32u RvoGeomMath_SwapHighLow32u(z32u value) { return __builtin_bswap32(value); }
z16u RvoGeomMath_SwapHighLow16u(z16u value) { return __builtin_bswap16(value); }
