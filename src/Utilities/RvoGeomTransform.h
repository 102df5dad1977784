// Poses: the transform is the form that is computed with, the coordinate record the one that is stored and
// shown.
#pragma once

#include "Platform/zBase.h"

// Maps a point p of the inner frame to R p + t of the outer one. Column j of R is the inner frame's axis j.
struct RvoTransform3D {
    z64f r00, r01, r02, tx;
    z64f r10, r11, r12, ty;
    z64f r20, r21, r22, tz;
};
static_assert(sizeof(RvoTransform3D) == 96);

constexpr zPoint3d64f originOf(const RvoTransform3D& t) { return {t.tx, t.ty, t.tz}; }
constexpr zPoint3d64f axisX(const RvoTransform3D& t) { return {t.r00, t.r10, t.r20}; }
constexpr zPoint3d64f axisY(const RvoTransform3D& t) { return {t.r01, t.r11, t.r21}; }
constexpr zPoint3d64f axisZ(const RvoTransform3D& t) { return {t.r02, t.r12, t.r22}; }
constexpr RvoTransform3D transformOf(zPoint3d64f axisX, zPoint3d64f axisY, zPoint3d64f axisZ,
                                     zPoint3d64f origin) {
    return {axisX.x, axisY.x,  axisZ.x, origin.x, axisX.y, axisY.y,
            axisZ.y, origin.y, axisX.z, axisY.z,  axisZ.z, origin.z};
}

enum RvoCoordinateMode : z32u {
    RvoCoordinateMode_Standard =
        0, // A tilts the z axis, B is the tilt's direction, C turns about the tilted axis
    RvoCoordinateMode_EulerZYX = 1, // Rz(C) Ry(B) Rx(A)
    RvoCoordinateMode_EulerXYZ = 2,
    RvoCoordinateMode_EulerZYZ = 3,
    RvoCoordinateMode_EulerZXZ = 4,
    RvoCoordinateMode_AffineYZX = 5,
    RvoCoordinateMode_Top2D = 6,
    RvoCoordinateMode_Bottom2D = 7,
    RvoCoordinateMode_EulerYZX = 8,
    RvoCoordinateMode_Translation = 9,
    RvoCoordinateMode_Tilt = 10
};

// Lengths in millimetres, angles in degrees.
struct RvoCoordinate {
    z64f X = 0, Y = 0, Z = 0;
    z64f A = 0, B = 0, C = 0;
    z32u Mode = RvoCoordinateMode_Standard;
    z32u reserved = 0;
};
static_assert(sizeof(RvoCoordinate) == 56);

SXL_API RvoTransform3D RvoGeomCommon_UnitTransformZeroMatrx();
SXL_API RvoTransform3D RvoGeomCommon_Matrix_AxB(RvoTransform3D a, RvoTransform3D b);
SXL_API RvoTransform3D RvoGeomCommon_Matrix_ATxB(RvoTransform3D a,
                                                 RvoTransform3D b); // the inverse of a, times b
SXL_API RvoTransform3D RvoGeomCommon_TiltTransform3D(z64f x, z64f y,
                                                     z64f z); // turns the z axis onto (x, y, z)

// A record's own mode isn't looked at.
SXL_API RvoTransform3D RvoGeomCommon_Transform3dUseMode(RvoCoordinate coordinate, z32u mode);
SXL_API RvoCoordinate RvoGeomCommon_SetCoordinateUseMode(RvoTransform3D transform, z32u mode);
SXL_API RvoTransform3D RvoGeomCommon_GetZYX_Trans(RvoCoordinate coordinate);
SXL_API RvoCoordinate RvoGeomCommon_GetZYX_Coord(RvoTransform3D transform);
SXL_API RvoCoordinate RvoGeomCommon_GetZYX_CoordRad(RvoTransform3D transform); // angles in radians
