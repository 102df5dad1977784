// Lines, planes and boxes in space.
#include "Utilities/Geometry/RvoGeomTransform.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

void setLine(RvoCoordinate& record, zPoint3d64f point, zPoint3d64f direction) {
    record.X = point.x;
    record.Y = point.y;
    record.Z = point.z;
    RvoGeomCommon_AngleFromNormal(&record.A, &record.B, direction);
    record.C = 0;
}

// The line between two points. 0 when they coincide.
zResult connect(RvoCoordinate* line, zPoint3d64f* size, zPoint3d64f from, zPoint3d64f to) {
    if (!line || !size) return zFailure_BadArgument;
    const z64f length = lengthOf(to - from);
    if (!(length > 1e-7)) return 0;
    setLine(*line, 0.5 * (from + to), to - from);
    *size = {0, 0, length};
    return 1;
}

}

zPoint3d64f RvoGeomCommon_Vector_N_X_M(zPoint3d64f n, zPoint3d64f m) { return cross(n, m); }

zResult RvoGeomMath_N1_X_N2(zPoint3d64f* product, zPoint3d64f n1, zPoint3d64f n2) {
    if (!product) return zFailure_BadArgument;
    *product = cross(n1, n2);
    if (!(lengthOf(*product) > std::sqrt(lengthOf(n1) * lengthOf(n2)) / 20)) return 0;
    *product = normalized(*product);
    return 1;
}

// The nearest points p1 + s d1 and p2 + u d2 solve a system of two equations, s - k u = d1 (p2 - p1) and
// u - k s = -d2 (p2 - p1), with k = d1 d2. Its determinant is the square of the sine between the lines.
zResult RvoGeomMath_SectionPoint_LineLine(RvoCoordinate* point, RvoCoordinate line1, RvoCoordinate line2) {
    if (!point) return zFailure_BadArgument;
    const zPoint3d64f d1 = RvoGeomCommon_Normale(line1), d2 = RvoGeomCommon_Normale(line2);
    zPoint3d64f normal;
    if (RvoGeomMath_N1_X_N2(&normal, d1, d2) != 1) return 0;
    const zPoint3d64f p1 = positionOf(line1), p2 = positionOf(line2);
    const z64f k = dot(d1, d2), v1 = dot(d1, p2 - p1), v2 = -dot(d2, p2 - p1);
    const zPoint3d64f across = cross(d1, d2);
    const z64f determinant = dot(across, across);
    const z64f s = (v1 + k * v2) / determinant, u = (v2 + k * v1) / determinant;
    setLine(*point, 0.5 * ((p1 + s * d1) + (p2 + u * d2)), normal);
    return 1;
}

zResult RvoGeomMath_LineFromTwoPoints(RvoCoordinate* line, zPoint3d64f* size, zPoint3d64f point1,
                                      zPoint3d64f point2) {
    return connect(line, size, point1, point2);
}

zResult RvoGeomMath_LotLineFromLinePoint(RvoCoordinate* perpendicular, zPoint3d64f* size, RvoCoordinate line,
                                         zPoint3d64f point) {
    const zPoint3d64f direction = RvoGeomCommon_Normale(line), onLine = positionOf(line);
    return connect(perpendicular, size, point, onLine + dot(point - onLine, direction) * direction);
}

zResult RvoGeomCommon_SetPlaneParameter(z64f* c, z64f* a, z64f* b, RvoCoordinate plane) {
    if (!c || !a || !b) return zFailure_BadArgument;
    const z64f slope = -std::tan(plane.A * radiansPerDegree), direction = plane.B * radiansPerDegree;
    *a = slope * std::cos(direction);
    *b = slope * std::sin(direction);
    *c = plane.Z - (*a * plane.X + *b * plane.Y);
    return 1;
}

z64f RvoGeomCommon_PlaneNormalDistance(zPoint3d64f* normal, RvoCoordinate plane) {
    const zPoint3d64f n = RvoGeomCommon_Normale(plane);
    if (normal) *normal = n;
    return dot(n, positionOf(plane));
}

zResult RvoGeomCommon_SetNewRange(const RvoTransform3D& transform, zPoint3d64f* minimum, zPoint3d64f* maximum,
                                  zPoint3d64f boxLow, zPoint3d64f boxHigh) {
    if (!minimum || !maximum) return zFailure_BadArgument;
    for (const z64f y : {boxLow.y, boxHigh.y})
        for (const z64f x : {boxLow.x, boxHigh.x})
            for (const z64f z : {boxLow.z, boxHigh.z}) {
                const zPoint3d64f p = pointToOuter(transform, {x, y, z});
                *minimum = {std::min(minimum->x, p.x), std::min(minimum->y, p.y), std::min(minimum->z, p.z)};
                *maximum = {std::max(maximum->x, p.x), std::max(maximum->y, p.y), std::max(maximum->z, p.z)};
            }
    return 1;
}

zResult RvoGeomMath_CompairRange(const RvoTransform3D& transform, zPoint3d64f halfSizes,
                                 zPoint3d64f* halfExtents) {
    if (!halfExtents) return zFailure_BadArgument;
    const auto along = [&](zPoint3d64f axis) {
        return std::abs(axis.x * halfSizes.x) + std::abs(axis.y * halfSizes.y) +
               std::abs(axis.z * halfSizes.z);
    };
    *halfExtents = {along(axisX(transform)), along(axisY(transform)), along(axisZ(transform))};
    return 1;
}

z32f RvoGeomCommon_CheckPhaseLimit(z32f value, z32f reference, z32f period) {
    const z64f difference = z64f(value) - reference, half = period / 2.0;
    z64f folded = difference - std::trunc(difference / period) * period;
    if (folded > half)
        folded -= period;
    else if (folded < -half)
        folded += period;
    return z32f(reference + folded);
}
