// Fits cylinders and cones to measured points with normals.
//
// A first axis comes from the normals; Gauss-Newton steps improve the element then. They are taken in
// the element's own frame, whose z axis is the element's: angles from there never degenerate.
#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Calibration/Bodies/RvoCmmImport.x.h"
#include "InfoManage/Items/ConeItem.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

namespace {

constexpr z32s steps = 20; // enough to end at rounding errors

bool haveNormals(Items<RvoCmmVertex> points) {
    return points.count > 0 &&
           std::all_of(points.begin(), points.end(), [](const auto& point) { return point.hasNormal != 0; });
}

struct Range {
    z64f low = INFINITY, high = -INFINITY;
    void add(z64f value) { low = std::min(low, value), high = std::max(high, value); }
    z64f middle() const { return (low + high) / 2; }
    z64f length() const { return high - low; }
};

// An axis after a step by small angles about the frame's other axes.
zPoint3d64f tilted(const RvoTransform3D& frame, z64f towardsX, z64f towardsY) {
    return normalized(vectorToOuter(frame, {towardsX, towardsY, 1}));
}

}

// ---- cylinders

zResult RvoCmmImport_EstimateCylinder(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    const Items<RvoCmmVertex> points = pointsOf(*item);
    if (!haveNormals(points)) return 1;
    item->valid = 0;
    zPoint3d64f axis, centre;
    z64f radius;
    Buffer<zPoint3d64f> normals;
    TRY(normals.reserve(points.count));
    for (const RvoCmmVertex& point : points) normals.appendReserved(toDouble(point.normal));
    if (!fitNormal({normals.data(), size_t(normals.size())}, &axis)) return 1; // they all are parallel
    RvoTransform3D frame = framedBy(axis, centreOf(points));
    if (!fitCircle(points, frame, &centre, &radius)) return 1;
    frame = movedInside(frame, centre);

    Range along;
    item->rmsDev = Deviations(points, [&](const RvoCmmVertex& point) {
                       const zPoint3d64f p = pointToInner(frame, toDouble(point.pos));
                       along.add(p.z);
                       return std::hypot(p.x, p.y) - radius;
                   }).rms;
    if (!(item->rmsDev < radius / 8)) return 1; // the normals may be inexact: the refined one is tested
    item->coord = RvoGeomCommon_CoordinateParams(movedInside(frame, {0, 0, along.middle()}));
    item->dim = {2 * radius, 2 * radius, along.length()};
    item->direction = axis;
    item->itemType = RvoItemType_Cylinder;
    item->valid = 1;
    return 1;
}

// The distance of a point (x, y, z) from the axis is r. It changes by -x/r and -y/r with the axis's place,
// and by z times as much with its tilt.
zResult RvoCmmImport_RefineCylinder(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    const RvoTransform3D frame = framedBy(item->direction, positionOf(item->coord));
    const z64f radius = item->dim.x / 2;
    LinearFit<5> fit;
    const Deviations deviations(pointsOf(*item), [&](const RvoCmmVertex& point) -> z64f {
        const zPoint3d64f p = pointToInner(frame, toDouble(point.pos));
        const z64f distance = std::hypot(p.x, p.y);
        if (!(distance > 0)) return 0;
        const z64f x = p.x / distance, y = p.y / distance;
        fit.add({x, y, p.z * x, p.z * y, 1}, distance - radius);
        return distance - radius;
    });
    z64f change[5];
    item->valid = fit.solve(change);
    if (!item->valid) return 1;
    item->rmsDev = deviations.rms;
    item->direction = tilted(frame, change[2], change[3]);
    const zPoint3d64f place = pointToOuter(frame, {change[0], change[1], 0});
    item->coord = RvoGeomCommon_CoordinateParams(framedBy(item->direction, place));
    item->dim.x = item->dim.y = 2 * (radius + change[4]);
    return 1;
}

zResult RvoCmmImport_FitCylinderToPoints(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    if (!haveNormals(pointsOf(*item))) return 1;
    TRY(RvoCmmImport_EstimateCylinder(item));
    for (z32s step = 0; step < steps && item->valid; ++step) TRY(RvoCmmImport_RefineCylinder(item));
    item->valid = item->valid && item->rmsDev < item->dim.x / std::max(item->fitFactor, 20);
    if (!item->valid) item->itemType = RvoItemType_None;
    return 1;
}

// ---- cones

namespace {

// All normals n of a cone make the same angle with its axis a: n a + s = 0. With one component of the axis
// set to 1 the others follow; the largest one is the one to set.
bool findConeAxis(Items<RvoCmmVertex> points, zPoint3d64f* axis) {
    z64f shortest = INFINITY, sine = 0;
    for (const z32s fixed : {1, 0, 2}) {
        PointSums sums;
        for (const RvoCmmVertex& point : points) {
            const z32f n[] = {point.normal.x, point.normal.y, point.normal.z};
            sums.add({n[(fixed + 1) % 3], n[(fixed + 2) % 3], 1}, -n[fixed]);
        }
        zPoint3d64f found;
        if (!sums.solve(&found) || !(std::abs(found.x) <= 1 && std::abs(found.y) <= 1)) continue;
        const z64f length = std::hypot(found.x, found.y, 1);
        if (length >= shortest) continue;
        shortest = length;
        sine = -found.z / length;
        z64f a[3];
        a[fixed] = 1 / length, a[(fixed + 1) % 3] = found.x / length, a[(fixed + 2) % 3] = found.y / length;
        *axis = {a[0], a[1], a[2]};
    }
    if (sine < 0) *axis = -*axis;
    constexpr z64f leastSine = 0.002; // of half the opening angle: less is a cylinder with inexact normals
    return std::abs(sine) > leastSine;
}

}

zResult RvoCmmImport_EstimateCone(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    const Items<RvoCmmVertex> points = pointsOf(*item);
    if (!haveNormals(points)) return 1;
    item->valid = 0;
    zPoint3d64f axis, apex;
    if (!findConeAxis(points, &axis)) return 1;
    const zPoint3d64f centre = centreOf(points);
    PointSums sums; // the apex lies in the tangent planes of all points
    for (const RvoCmmVertex& point : points) {
        const zPoint3d64f normal = toDouble(point.normal);
        sums.add(normal, dot(normal, toDouble(point.pos) - centre));
    }
    if (!sums.solve(&apex)) return 1;
    item->apex = centre + apex;
    item->direction = axis;
    item->valid = 1;
    return RvoCmmImport_BuildConeFrame(item);
}

zResult RvoCmmImport_BuildConeFrame(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    const Items<RvoCmmVertex> points = pointsOf(*item);
    if (points.count == 0) return 1;
    const RvoTransform3D frame = framedBy(-item->direction, item->apex);
    Range radius, along;
    for (const RvoCmmVertex& point : points) {
        const zPoint3d64f p = pointToInner(frame, toDouble(point.pos));
        radius.add(std::hypot(p.x, p.y));
        along.add(p.z);
    }
    const bool isAbove = along.middle() > 0; // the points may lie on either side of the apex
    const zPoint3d64f towardsApex = isAbove ? item->direction : -item->direction;
    const zPoint3d64f middle = pointToOuter(frame, {0, 0, along.middle()});
    item->dim = ConeShape{radius.high, radius.low, along.length()}.dimension();
    item->coord = RvoGeomCommon_CoordinateParams(framedBy(towardsApex, middle));
    const z64f cosine = std::cos(std::atan2(radius.length(), along.length()));
    item->coneCos = isAbove ? -cosine : cosine;
    return 1;
}

// On the cone, a point at (x, y, z) from the apex and L away from it has z = L cos.
zResult RvoCmmImport_RefineCone(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    const RvoTransform3D frame = framedBy(item->direction, item->apex);
    const z64f cosine = item->coneCos;
    LinearFit<6> fit;
    const Deviations deviations(pointsOf(*item), [&](RvoCmmVertex& point) -> z64f {
        const zPoint3d64f p = pointToInner(frame, toDouble(point.pos));
        const z64f length = lengthOf(p);
        if (!(length > 0)) return 0;
        const zPoint3d64f towards = cosine / length * p;
        point.dev = p.z - length * cosine;
        fit.add({towards.x, towards.y, towards.z - 1, p.x, p.y, -length}, -point.dev);
        return point.dev;
    });
    z64f change[6];
    item->valid = fit.solve(change);
    if (!item->valid) return 1;
    item->rmsDev = deviations.rms;
    item->apex = pointToOuter(frame, {change[0], change[1], change[2]});
    item->direction = tilted(frame, change[3], change[4]);
    item->coneCos += change[5];
    return 1;
}

namespace {

// Distances from the surface. What the steps make small is less than that for slender cones, and nothing for
// one whose apex has run away.
Deviations distancesFromCone(const RvoCmmItem& item) {
    const RvoTransform3D frame = framedBy(item.direction, item.apex);
    const z64f cosine = item.coneCos, sine = std::sqrt(1 - cosine * cosine);
    return Deviations(pointsOf(item), [&](RvoCmmVertex& point) {
        const zPoint3d64f p = pointToInner(frame, toDouble(point.pos));
        return point.dev = std::hypot(p.x, p.y) * std::abs(cosine) - (cosine > 0 ? p.z : -p.z) * sine;
    });
}

}

zResult RvoCmmImport_FitConeToPoints(RvoCmmItem* item) {
    if (!item) return zFailure_BadArgument;
    if (!haveNormals(pointsOf(*item))) return 1;
    TRY(RvoCmmImport_EstimateCone(item));
    for (z32s step = 0; step < steps && item->valid; ++step) TRY(RvoCmmImport_RefineCone(item));
    if (!item->valid) return 1;
    distancesFromCone(*item).store(*item);
    const z64f cosine = item->coneCos;
    TRY(RvoCmmImport_BuildConeFrame(item)); // of the better axis
    item->coneCos = cosine;
    item->valid = item->rmsDev < item->dim.x / std::max(item->fitFactor, 20);
    if (item->valid) item->itemType = RvoItemType_Cone;
    return 1;
}
