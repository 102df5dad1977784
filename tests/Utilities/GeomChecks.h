// Comparisons of points and transforms.
#pragma once

#include "Library.h"

#include "Utilities/Geometry/RvoGeomMath.h"

inline void expectNear(zPoint3d64f actual, zPoint3d64f expected, z64f tolerance = 1e-12) {
    EXPECT_NEAR(actual.x, expected.x, tolerance);
    EXPECT_NEAR(actual.y, expected.y, tolerance);
    EXPECT_NEAR(actual.z, expected.z, tolerance);
}

// Axes and origin share one tolerance, though the axes have no unit and the origin is a length. A
// pose far from zero may need a wider one than the default.
inline void expectNear(const RvoTransform3D& actual, const RvoTransform3D& expected, z64f tolerance = 1e-12) {
    expectNear(axisX(actual), axisX(expected), tolerance);
    expectNear(axisY(actual), axisY(expected), tolerance);
    expectNear(axisZ(actual), axisZ(expected), tolerance);
    expectNear(originOf(actual), originOf(expected), tolerance);
}

// Angles are compared as plain numbers: 180 and -180 count as different, even though they turn a
// body alike.
inline void expectAngles(const RvoCoordinate& actual, z64f a, z64f b, z64f c, z64f tolerance = 1e-10) {
    EXPECT_NEAR(actual.A, a, tolerance);
    EXPECT_NEAR(actual.B, b, tolerance);
    EXPECT_NEAR(actual.C, c, tolerance);
}

// An asymmetric pose.
inline const RvoTransform3D somePose =
    RvoGeomCommon_GetZYX_Trans({.X = 5, .Y = -3, .Z = 2, .A = 10, .B = 20, .C = 30});
