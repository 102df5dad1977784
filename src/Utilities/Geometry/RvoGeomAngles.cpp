// Directions and rotations as angles.
//
// Two things keep the conversions exact everywhere. Angles come from atan2 of two lengths, never from acos or
// asin, which lose half their digits near the ends of their range. And each rotation is taken off before the
// next angle is read, so that the last angle makes up for whatever the first one, undefined at a pole, was
// taken to be.
#include "Utilities/Geometry/RvoGeomMath.h"

#include "Platform/Class.h"

namespace {

// The first angle of a rotation. (x, y) vanishes where it is undefined.
z64f firstAngle(z64f y, z64f x) { return x * x + y * y < 1e-24 ? 0 : angleOf(y, x); }

void setRotation(RvoTransform3D& transform, const RvoTransform3D& rotation) {
    transform = transformOf(axisX(rotation), axisY(rotation), axisZ(rotation), originOf(transform));
}

template <class Extract>
zResult inDegrees(Extract extract, z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    TRY(extract(a, b, c, transform));
    for (z64f* angle : {a, b, c}) *angle *= degreesPerRadian;
    return 1;
}

// Turns z onto the direction with this tilt, given by its cosine and sine, towards (x, y), a unit vector.
// Lower directions are reached from the turned-over frame diag(-1, 1, -1), on the shortest way from there.
RvoTransform3D tilted(z64f cosine, z64f sine, z64f x, z64f y, bool isLower) {
    const zPoint3d64f axis = {x * sine, y * sine, cosine};
    if (!isLower)
        return transformOf({1 - x * x * (1 - cosine), x * y * (cosine - 1), -x * sine},
                           {x * y * (cosine - 1), 1 - y * y * (1 - cosine), -y * sine}, axis);
    const zPoint3d64f first = {x * x * (1 + cosine) - 1, x * y * (1 + cosine), -x * sine};
    return transformOf(first, cross(axis, first), axis);
}

// A direction as its tilt from z and the tilt's direction.
struct Direction {
    z64f length, cosine = 1, sine = 0, x = 1, y = 0;

    explicit Direction(zPoint3d64f v) : length(lengthOf(v)) {
        const z64f across = std::sqrt(v.x * v.x + v.y * v.y);
        if (length > 0) cosine = v.z / length, sine = across / length;
        if (across > 0) x = v.x / across, y = v.y / across;
    }
    RvoTransform3D tilt(bool isLower) const { return tilted(cosine, sine, x, y, isLower); }
};

}

// ---- directions

zPoint3d64f RvoGeomCommon_Normal_FromAB(z64f a, z64f b) {
    a *= radiansPerDegree;
    b *= radiansPerDegree;
    return {std::sin(a) * std::cos(b), std::sin(a) * std::sin(b), std::cos(a)};
}
zPoint3d64f RvoGeomCommon_CoordinateAxisZ(RvoCoordinate record) {
    return RvoGeomCommon_Normal_FromAB(record.A, record.B);
}
zPoint3d64f RvoGeomCommon_Normale(RvoCoordinate record) {
    return RvoGeomCommon_Normal_FromAB(record.A, record.B);
}
zResult RvoGeomCommon_VectorFromAB(z64f* vector, z64f a, z64f b) {
    if (!vector) return zFailure_BadArgument;
    const zPoint3d64f v = RvoGeomCommon_Normal_FromAB(a, b);
    vector[0] = v.x, vector[1] = v.y, vector[2] = v.z;
    return 1;
}

zResult RvoGeomCommon_AngleFromNormal(z64f* a, z64f* b, zPoint3d64f vector) {
    if (!a || !b) return zFailure_BadArgument;
    *a = angleOf(std::sqrt(vector.x * vector.x + vector.y * vector.y), vector.z) * degreesPerRadian;
    *b = angleOf(vector.y, vector.x) * degreesPerRadian;
    return 1;
}
zResult RvoGeomCommon_AngleFromNormal32f(z64f* a, z64f* b, zPoint3d32f vector) {
    TRY(RvoGeomCommon_AngleFromNormal(a, b, toDouble(vector)));
    if (*b < 0) *b += 360;
    if (*b >= 360) *b = 0; // a tiny negative angle
    return 1;
}

RvoTransform3D RvoGeomCommon_TiltTransform3D(z64f x, z64f y, z64f z) {
    const Direction direction({x, y, z});
    return direction.tilt(direction.cosine < 0);
}
RvoTransform3D RvoGeomCommon_TiltTransform3D_X(z64f x, z64f y, z64f z) {
    const Direction direction({x, y, z});
    if (!(direction.length > 0)) return unitTransform;
    const RvoTransform3D tilt = direction.tilt(direction.cosine < 0);
    return transformOf(axisZ(tilt), axisX(tilt), axisY(tilt));
}
RvoTransform3D RvoGeomCommon_TiltTransform3D_Y(z64f x, z64f y, z64f z) {
    const Direction direction({x, y, z});
    if (!(direction.length > 0)) return unitTransform;
    const RvoTransform3D tilt = direction.tilt(y < 0);
    return transformOf(cross(axisZ(tilt), axisX(tilt)), axisZ(tilt), axisX(tilt));
}
RvoTransform3D RvoGeomCommon_TiltTransformFromAB(z64f a, z64f b) {
    const z64f cosine = std::cos(a);
    return tilted(cosine, std::sin(a), std::cos(b), std::sin(b), cosine < 0);
}
RvoTransform3D RvoGeomCommon_TiltTransformFromAB_InDeg(z64f a, z64f b) {
    return RvoGeomCommon_TiltTransformFromAB(a * radiansPerDegree, b * radiansPerDegree);
}
RvoTransform3D RvoGeomCommon_TiltTransform3DFromABInDeg(z64f a, z64f b, z32u axis) {
    const zPoint3d64f n = RvoGeomCommon_Normal_FromAB(a, b);
    switch (axis) {
    case 0:
        return RvoGeomCommon_TiltTransform3D_X(n.x, n.y, n.z);
    case 1:
        return RvoGeomCommon_TiltTransform3D_Y(n.x, n.y, n.z);
    case 2:
        return RvoGeomCommon_TiltTransform3D(n.x, n.y, n.z);
    default:
        return unitTransform;
    }
}

RvoTransform3D RvoGeomCommon_DirectionTransform3D(z64f x, z64f y, z64f z) {
    const z64f sizeX = std::abs(x), sizeY = std::abs(y), sizeZ = std::abs(z);
    if (sizeX > sizeY && sizeX > sizeZ) {
        // The tilt in the axes (y, z, x), its result renamed to (x, y, z).
        const RvoTransform3D t = Direction({y, z, x}).tilt(false);
        return {t.r20, t.r21, t.r22, 0, t.r00, t.r01, t.r02, 0, t.r10, t.r11, t.r12, 0};
    }
    if (sizeY > sizeZ && sizeY > sizeX) {
        // The same in (z, x, y), with its arguments renamed too.
        const RvoTransform3D t = Direction({z, x, y}).tilt(false);
        return {t.r11, t.r12, t.r10, 0, t.r21, t.r22, t.r20, 0, t.r01, t.r02, t.r00, 0};
    }
    return Direction({x, y, z}).tilt(false);
}

// ---- Euler angles from rotations. The rotation that remains after the first one is taken off is a product
// of two, whose zeros and single sines and cosines give the other angles.

zResult RvoGeomCommon_ZYX_EulerAnglesFromTrans(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *a = firstAngle(transform.r10, transform.r00);
    const RvoTransform3D rest = aboutZ(-*a) * transform; // Ry(b) Rx(c)
    *b = angleOf(-rest.r20, rest.r00);
    *c = angleOf(-rest.r12, rest.r11);
    return 1;
}

zResult RvoGeomCommon_XYZ_EulerAnglesFromTrans(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *a = firstAngle(-transform.r12, transform.r22);
    const RvoTransform3D rest = aboutX(-*a) * transform; // Ry(b) Rz(c)
    *b = angleOf(rest.r02, rest.r22);
    *c = angleOf(rest.r10, rest.r11);
    return 1;
}

zResult RvoGeomCommon_YZX_EulerAnglesFromTrans(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *a = firstAngle(-transform.r20, transform.r00);
    const RvoTransform3D rest = aboutY(-*a) * transform; // Rz(-b) Rx(-c)
    *b = angleOf(-rest.r10, rest.r00);
    *c = angleOf(-rest.r21, rest.r22);
    return 1;
}

zResult RvoGeomCommon_ZYZ_EulerAnglesFromTrans(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *a = firstAngle(transform.r12, transform.r02);
    const RvoTransform3D rest = aboutZ(-*a) * transform; // Ry(b) Rz(c)
    *b = angleOf(rest.r02, rest.r22);
    *c = angleOf(rest.r10, rest.r11);
    return 1;
}

zResult RvoGeomCommon_ZXZ_EulerAnglesFromTrans(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *a = firstAngle(transform.r02, -transform.r12);
    const RvoTransform3D rest = aboutZ(-*a) * transform; // Rx(b) Rz(c)
    *b = angleOf(-rest.r12, rest.r22);
    *c = angleOf(-rest.r01, rest.r00);
    return 1;
}

zResult RvoGeomCommon_XZY_EulerToAnglesRad(const RvoTransform3D& transform, z64f* a, z64f* c, z64f* b) {
    if (!a || !b || !c) return zFailure_BadArgument;
    *b = firstAngle(-transform.r01, transform.r11);
    const RvoTransform3D rest = aboutZ(-*b) * transform; // Rx(a) Ry(c)
    *a = angleOf(rest.r21, rest.r11);
    *c = angleOf(rest.r02, rest.r00);
    return 1;
}

zResult RvoGeomCommon_PitchRollYawFromTrans(z64f* pitch, z64f* roll, z64f* yaw,
                                            const RvoTransform3D& transform) {
    if (!pitch || !roll || !yaw) return zFailure_BadArgument;
    *pitch = firstAngle(-transform.r21, transform.r11);
    const RvoTransform3D rest = aboutX(*pitch) * transform; // Rz(-roll) Ry(-yaw)
    *roll = angleOf(rest.r01, rest.r11);
    *yaw = angleOf(rest.r20, rest.r22);
    return 1;
}

#define IN_DEGREES(Name)                                                                                     \
    zResult Name##Degree(z64f* a, z64f* b, z64f* c, const RvoTransform3D& transform) {                       \
        return inDegrees(Name, a, b, c, transform);                                                          \
    }
IN_DEGREES(RvoGeomCommon_ZYX_EulerAnglesFromTrans)
IN_DEGREES(RvoGeomCommon_XYZ_EulerAnglesFromTrans)
IN_DEGREES(RvoGeomCommon_YZX_EulerAnglesFromTrans)
IN_DEGREES(RvoGeomCommon_ZYZ_EulerAnglesFromTrans)
IN_DEGREES(RvoGeomCommon_ZXZ_EulerAnglesFromTrans)
IN_DEGREES(RvoGeomCommon_PitchRollYawFromTrans)
zResult RvoGeomCommon_XZY_EulerToAngles(const RvoTransform3D& transform, z64f* a, z64f* c, z64f* b) {
    const auto extract = [](z64f* a, z64f* c, z64f* b, const RvoTransform3D& transform) {
        return RvoGeomCommon_XZY_EulerToAnglesRad(transform, a, c, b);
    };
    return inDegrees(extract, a, c, b, transform);
}

// ---- rotations from Euler angles

#define FROM_ANGLES(Name, rotation)                                                                          \
    zResult Name(RvoTransform3D* transform, z64f a, z64f b, z64f c) {                                        \
        if (!transform) return zFailure_BadArgument;                                                         \
        setRotation(*transform, rotation);                                                                   \
        return 1;                                                                                            \
    }
#define FROM_DEGREES(Name, Radians)                                                                          \
    zResult Name(RvoTransform3D* transform, z64f a, z64f b, z64f c) {                                        \
        return Radians(transform, a * radiansPerDegree, b * radiansPerDegree, c * radiansPerDegree);         \
    }
namespace {
FROM_ANGLES(fromXYZ, aboutX(a) * aboutY(b) * aboutZ(c))
FROM_ANGLES(fromZYZ, aboutZ(a) * aboutY(b) * aboutZ(c))
FROM_ANGLES(fromZXZ, aboutZ(a) * aboutX(b) * aboutZ(c))
FROM_ANGLES(fromYZX, aboutY(a) * aboutZ(-b) * aboutX(-c))
}
FROM_ANGLES(RvoGeomCommon_TransToZYX_EulerAnglesRad, aboutZ(a) * aboutY(b) * aboutX(c))
FROM_ANGLES(RvoGeomCommon_TransToXZY_EulerAnglesRad, aboutZ(b) * aboutX(a) * aboutY(c))
FROM_DEGREES(RvoGeomCommon_TransToZYX_EulerAngles, RvoGeomCommon_TransToZYX_EulerAnglesRad)
FROM_DEGREES(RvoGeomCommon_TransToXZY_EulerAngles, RvoGeomCommon_TransToXZY_EulerAnglesRad)
FROM_DEGREES(RvoGeomCommon_TransToXYZ_EulerAngles, fromXYZ)
FROM_DEGREES(RvoGeomCommon_TransToZYZ_EulerAngles, fromZYZ)
FROM_DEGREES(RvoGeomCommon_TransToZXZ_EulerAngles, fromZXZ)
FROM_DEGREES(RvoGeomCommon_TransToYZX_EulerAngles, fromYZX)
