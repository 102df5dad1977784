// Elementary mathematics: angles, polynomials, small systems of equations, fits.
//
// Matrices lie row by row.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/YCbCr.h"

// ---- angles. Arguments that rounding has pushed outside a function's domain give its end values.

SXL_API z64f RvoGeomMath_Atan2(z64f y, z64f x); // 0 for a zero vector
SXL_API z64f RvoGeomMath_Acos(z64f x);
SXL_API z64f RvoGeomMath_Asin(z64f x);
SXL_API z64f RvoGeomMath_Atan2InDeg(z64f y, z64f x);
SXL_API z64f RvoGeomMath_AcosInDeg(z64f x);
SXL_API z64f RvoGeomMath_AsinInDeg(z64f x);
// The direction of (x, y) above -pi and up to pi: rounding and signed zeros never turn half a turn into its
// negative.
z64f angleOf(z64f y, z64f x);

// ---- polynomials

SXL_API z64f RvoGeomCommon_PolynomialValue(const z64f* coefficients, z64f x, z32u order); // order 15 at most
// The extremum of the parabola through (-1, a), (0, b) and (1, c), within -1 to 1.
SXL_API z64f RvoGeomCommon_MaxPosition3(z64f a, z64f b, z64f c);
SXL_API z64f RvoGeomCommon_MaxValue3(z64f a, z64f b, z64f c);
// Fits a polynomial of degree 4 or 5 to the inverse of a sampled function: x = sum of coefficient i times
// value^i. Sample s lies at x0 + s (x1 - x0) / count. 0 when there is none.
SXL_API zResult RvoGeomMath_ReversPolyn4Function(z64f* coefficients, const z32f* values, z64f x0, z64f x1,
                                                 z32s count);
SXL_API zResult RvoGeomMath_ReversPolyn5Function(z64f* coefficients, const z32f* values, z64f x0, z64f x1,
                                                 z32s count);

// ---- systems of equations

// Writes the inverse of an n x n matrix, which may take the matrix's place. 0 when a row is zero; other
// singular matrices give huge elements.
SXL_API zResult RvoGeomMath_Inverse(const z64f* matrix, z64f* inverse, z32u n);
SXL_API zResult RvoGeomMath_Inverse3(const z64f* matrix, z64f* inverse); // 0 for a determinant below 1e-8
// Solves a cyclic tridiagonal system of n equations. `system` has n + 2 columns, of which the first and the
// last aren't used, and 8 rows of z64f: solution, lower diagonal, diagonal, upper diagonal, right-hand side;
// then three for the work, zero at the start.
SXL_API zResult RvoGeomMath_SolveTridiagonalMatrix(zArray2* system);

// ---- points

SXL_API zPoint3d32f RvoGeomMath_Point3d64fTo32f(zPoint3d64f point);
SXL_API zPoint3d64f RvoGeomMath_Point3d32fTo64f(zPoint3d32f point);
SXL_API z64f RvoGeomMath_PointsDistance32f(const zPoint3d32f* a, const zPoint3d32f* b);
// A point of a cylinder about the z axis as (angle, z, radius). A full turn has 4 * quarterTurn steps.
// `angles` holds angleCount + 1 angles in steps: number i is that of the direction (1, i / angleCount).
SXL_API zPoint3d32f RvoGeomMath_ConvertToCylinderCoordPoint3d32f(const z32f* angles, zPoint3d32f point,
                                                                 z32s angleCount, z32u quarterTurn);

// ---- bytes in reverse order

SXL_API z32u RvoGeomMath_SwapHighLow32u(z32u value);
SXL_API z16u RvoGeomMath_SwapHighLow16u(z16u value);

// ---- fits

// The plane through the first `count` points, an array of zPoint3d32f; points with a component of -FLT_MAX
// are left out. Writes no centroid for fewer than three points, and no normal when they lie on a line.
SXL_API zResult RvoGeomMath_CalculatePlane(const zArray1* points, z32s count, zPoint3d64f* normal,
                                           zPoint3d64f* centroid);

struct RvoFittedEllipse {
    z64f centerX = 0, centerY = 0;
    z64f centerU = 0, centerV = 0; // in the ellipse's own axes, before they are put in order
    z64f angle = 0;                // of the larger semi-axis, radians, -pi/2 to pi/2
    z64f radiusA = 0, radiusB = 0; // the larger one first
    z64f axisRatio = 0;            // of the quadratic coefficients
    z64f residualMean = 0, residualMaximum = 0;
    z32s isValid = 0;
};
// The ellipse through an array of zPoint3d32f that hold x, y and a weight. Between passes, points far off get
// weight 0, also in the caller's array.
SXL_API RvoFittedEllipse RvoGeomMath_BestFitEllipse(zArray1* points, z32s passes, z32f rejectionFactor);

// ---- statistics and smoothing

// Appends 21 percentiles (0.1, 5, 10 ... 95, 99.9 percent) to a list of z32f. The curve is an array of
// zPoint3d32f: x is a value, z the percentage of samples up to it.
SXL_API zResult RvoGeomMath_SetHistogram21(const zArray1* curve, zArrayList* list);
// RvoGeomCommon_SmoothMap32f under another name.
SXL_API zResult RvoGeomMath_SmoothMap32F(zArray2* map, zArray2* work, z32u weight, z32s passes);

// ---- iterative fits of a transform

// One estimated transform. The owner writes the improvements that it has solved for and calls an update.
struct RvoDerivation {
    RvoTransform3D transform;
    RvoCoordinate coordinate; // the estimate; its mode is the parameterisation
    z64f angles[3];           // A, B and C in radians
    z64f angleScale;          // applied to C
    z64f dA, dB, dC;          // the improvements: radians,
    z64f dX, dY, dZ;          // millimetres
    z64f dScale;
    z64f reserved[2];
    z64f sinA, cosA, sinB, cosB, sinC, cosC; // C with its scale
    // Of the rotation's elements, row by row, with respect to A, B and C; for Rotation the last is with
    // respect to the angle scale. For YZX and Affine, those of r02 with respect to B and C are 0.
    z64f derivatives[3][9];
    z32s isUsed; // for the owner
    z32s isUsed2;
};
static_assert(sizeof(RvoDerivation) == 528);

// Takes the coordinate as the start.
SXL_API zResult RvoGeomMath_SetupDerivationBase(RvoDerivation* derivation);
SXL_API zResult RvoGeomMath_SetDerivationSinCos(RvoDerivation* derivation);
SXL_API zResult RvoGeomMath_AddDerivationImprovement(RvoDerivation* derivation);
SXL_API zResult RvoGeomMath_UpdateDerivationNormalized(RvoDerivation* derivation); // the translation alone

// Setup; the transform from the angles; the derivatives; an improvement with all that follows from it.
#define RVO_DERIVATION(Kind)                                                                                 \
    SXL_API zResult RvoGeomMath_SetupDerivation##Kind(RvoDerivation* derivation);                            \
    SXL_API zResult RvoGeomMath_SetDerivation##Kind##Trans(RvoDerivation* derivation);                       \
    SXL_API zResult RvoGeomMath_CalculateDerivation##Kind(RvoDerivation* derivation);                        \
    SXL_API zResult RvoGeomMath_UpdateDerivation##Kind(RvoDerivation* derivation)
RVO_DERIVATION(ZYX);      // Rz(C) Ry(B) Rx(A)
RVO_DERIVATION(YZX);      // Ry(B) Rz(-C) Rx(-A)
RVO_DERIVATION(Rotation); // Rz(scale * C)
RVO_DERIVATION(AB);       // the z axis tilted by A towards B
RVO_DERIVATION(Affine);   // as YZX, but the y axis stays where it is
#undef RVO_DERIVATION
