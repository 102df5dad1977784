#include "Utilities/Geometry/RvoGeomTransform.h"

#include "Platform/Class.h"

zPoint3d64f RvoGeomCommon_TransFormPoint64f(const RvoTransform3D& transform, zPoint3d64f point) {
    return pointToOuter(transform, point);
}
zPoint3d64f RvoGeomCommon_TransFormPoint64f_T(const RvoTransform3D& transform, zPoint3d64f point) {
    return pointToInner(transform, point);
}
zPoint3d32f RvoGeomCommon_TransFormPoint32f(const RvoTransform3D& transform, zPoint3d32f point) {
    return toFloat(pointToOuter(transform, toDouble(point)));
}
zPoint3d32f RvoGeomCommon_TransFormPoint32fT(const RvoTransform3D& transform, zPoint3d32f point) {
    return toFloat(pointToInner(transform, toDouble(point)));
}
zPoint3d64f RvoGeomCommon_TransFormVector64f(const RvoTransform3D& transform, zPoint3d64f vector) {
    return vectorToOuter(transform, vector);
}
zPoint3d64f RvoGeomCommon_TransFormVector64fT(const RvoTransform3D& transform, zPoint3d64f vector) {
    return vectorToInner(transform, vector);
}
zPoint3d32f RvoGeomCommon_TransFormVector32f(const RvoTransform3D& transform, zPoint3d32f vector) {
    return toFloat(vectorToOuter(transform, toDouble(vector)));
}
zPoint3d32f RvoGeomCommon_TransFormVector32fT(const RvoTransform3D& transform, zPoint3d32f vector) {
    return toFloat(vectorToInner(transform, toDouble(vector)));
}

// Of two largest components that are equal, y decides before x, z before y and x before z.
zPoint3d64f RvoGeomCommon_CheckVerctorDirection(zPoint3d64f vector) {
    const z64f x = std::abs(vector.x), y = std::abs(vector.y), z = std::abs(vector.z);
    const bool isReversed = (x > y && x >= z && vector.x < 0) || (y > z && y >= x && vector.y < 0) ||
                            (z > x && z >= y && vector.z < 0);
    return isReversed ? -vector : vector;
}

RvoTransform3D RvoGeomCommon_UnitTransformZeroMatrx() { return unitTransform; }
RvoTransform3D RvoGeomCommon_Matrix_AxB(const RvoTransform3D& a, const RvoTransform3D& b) { return a * b; }
RvoTransform3D RvoGeomCommon_Matrix_T(const RvoTransform3D& a) { return rigidInverse(a); }
RvoTransform3D RvoGeomCommon_Matrix_ATxB(const RvoTransform3D& a, const RvoTransform3D& b) {
    return transformOf(vectorToInner(a, axisX(b)), vectorToInner(a, axisY(b)), vectorToInner(a, axisZ(b)),
                       pointToInner(a, originOf(b))); // the difference of the origins keeps its digits
}
RvoTransform3D RvoGeomCommon_Matrix_AxBT(const RvoTransform3D& a, const RvoTransform3D& b) {
    return a * rigidInverse(b);
}
RvoTransform3D RvoGeomCommon_Matrix_ATxBT(const RvoTransform3D& a, const RvoTransform3D& b) {
    return RvoGeomCommon_Matrix_ATxB(a, rigidInverse(b));
}
RvoTransform3D RvoGeomCommon_MT_EQ_MAT_X_MBT(const RvoTransform3D& a, const RvoTransform3D& b) {
    return b * a;
}
RvoTransform3D RvoGeomCommon_MT_EQ_MA_X_MBT(const RvoTransform3D& a, const RvoTransform3D& b) {
    return b * rigidInverse(a);
}

RvoTransform3D RvoGeomCommon_Affine_T(const RvoTransform3D& a) {
    const zPoint3d64f x = axisX(a), y = axisY(a), z = axisZ(a);
    const zPoint3d64f row0 = cross(y, z), row1 = cross(z, x), row2 = cross(x, y);
    const z64f determinant = dot(x, row0);
    // Measured against the axes' lengths: axes scaled to the steps of a fine grid are not singular.
    if (!(std::abs(determinant) > 1e-8 * lengthOf(x) * lengthOf(y) * lengthOf(z))) return rigidInverse(a);
    const z64f factor = 1 / determinant;
    const zPoint3d64f t = originOf(a);
    return {factor * row0.x, factor * row0.y, factor * row0.z, -factor * dot(row0, t),
            factor * row1.x, factor * row1.y, factor * row1.z, -factor * dot(row1, t),
            factor * row2.x, factor * row2.y, factor * row2.z, -factor * dot(row2, t)};
}

zResult RvoGeomCommon_AddTransMatrix(RvoTransform3D* transform, const RvoTransform3D& outer) {
    if (!transform) return zFailure_BadArgument;
    *transform = outer * *transform;
    return 1;
}

zResult RvoGeomCommon_LogTransformInfo(RvoTransform3D* sum, const RvoTransform3D& transform) {
    if (!sum) return zFailure_BadArgument;
    *sum = *sum * transform;
    RvoTransform3D& s = *sum;
    const zPoint3d64f row0 = {s.r00, s.r01, s.r02}, row2 = {s.r20, s.r21, s.r22};
    if (!(lengthOf(row2) > 0)) return 0;
    const zPoint3d64f third = normalized(row2);
    const zPoint3d64f second = normalized(cross(third, row0));
    const zPoint3d64f first = lengthOf(second) > 0 ? cross(second, third) : row0;
    s = {first.x,  first.y, first.z, s.tx,    second.x, second.y,
         second.z, s.ty,    third.x, third.y, third.z,  s.tz};
    return 1;
}

zBool RvoGeomCommon_CheckTransformNotZero(const RvoTransform3D& transform, z32u rotationOnly) {
    constexpr z64f smallest = 1e-7; // mm or degrees
    const auto isLarge = [](z64f value) { return std::abs(value) >= smallest; };
    if (dot(cross(axisX(transform), axisY(transform)), axisZ(transform)) < 0) return 1; // a mirror
    if (!rotationOnly && (isLarge(transform.tx) || isLarge(transform.ty) || isLarge(transform.tz))) return 1;
    RvoTransform3D copy = transform;
    z64f a = 0, b = 0, c = 0; // the direction b of a tilt that is too small to count says nothing
    return RvoGeomCommon_ABCfromTransform3D(&a, &b, &c, &copy) == 1 && (isLarge(a) || isLarge(c));
}

zResult RvoGeomCommon_RectifyTransForm(RvoTransform3D* transform, z32u axis) {
    if (!transform) return zFailure_BadArgument;
    if (axis > 2) return 1;
    zPoint3d64f axes[] = {axisX(*transform), axisY(*transform), axisZ(*transform)};
    zPoint3d64f &next = axes[(axis + 1) % 3], &last = axes[(axis + 2) % 3];
    next = normalized(next);
    last = normalized(last);
    axes[axis] = normalized(cross(next, last));
    *transform = transformOf(axes[0], axes[1], axes[2], originOf(*transform));
    return 1;
}

zResult RvoGeomCommon_RectifyTransFormT(RvoTransform3D* transform, z32u axis) {
    if (!transform) return zFailure_BadArgument;
    if (axis > 2) return 1;
    RvoTransform3D& t = *transform;
    zPoint3d64f rows[] = {{t.r00, t.r01, t.r02}, {t.r10, t.r11, t.r12}, {t.r20, t.r21, t.r22}};
    rows[axis] = normalized(cross(rows[(axis + 1) % 3], rows[(axis + 2) % 3]));
    t = {rows[0].x, rows[0].y, rows[0].z, t.tx,      rows[1].x, rows[1].y,
         rows[1].z, t.ty,      rows[2].x, rows[2].y, rows[2].z, t.tz};
    return 1;
}

RvoTransform3D RvoGeomCommon_AxisMove(const RvoTransform3D& transform, z64f distance) {
    return transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, distance * axisZ(transform));
}

RvoTransform3D RvoGeomCommon_AxisRotation(const RvoTransform3D& transform, z64f angle, z64f lift) {
    RvoTransform3D motion = aboutZ(angle * radiansPerDegree);
    motion.tz = lift;
    return transform * (motion * rigidInverse(transform));
}

RvoTransform3D RvoGeomCommon_RotationAroundAxis(zPoint3d64f axis, z64f angle) {
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(axis.x, axis.y, axis.z);
    return tilt * (aboutZ(angle) * rigidInverse(tilt));
}

RvoTransform3D RvoGeomCommon_MirrorY(const RvoTransform3D& transform) {
    const zPoint3d64f x = -axisX(transform), z = -axisZ(transform);
    return transformOf(x, normalized(cross(z, x)), z, originOf(transform));
}
