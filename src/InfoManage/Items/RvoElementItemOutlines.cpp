// The outlines that the host draws for an item. They are computed in double precision and kept as floats.
#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoMark.h"

#include <limits>
#include <numbers>

namespace {

using Points = Items<zPoint3d32f>;

constexpr z64f radian = std::numbers::pi / 180;
constexpr z32s stepDegrees = 2;
constexpr z64s loopSize = 360 / stepDegrees + 1; // ends on its start
constexpr z32f lowest = std::numeric_limits<z32f>::lowest();
constexpr zPoint3d32f breakPoint = {lowest, lowest, lowest}; // between two polylines

zResult makeOutline(RvoElementItem* item, z64s count, Points& points) {
    TRY(makeArray<zPoint3d32f>(item->OutputData, count));
    points = itemsOf<zPoint3d32f>(item->OutputData.get());
    return 1;
}

// Stores pointAt(angle) for the steps first, first + 1, ... or first - 1, ..., and gives the place behind
// them.
template <class PointAt>
zPoint3d32f* drawArc(zPoint3d32f* to, z64s first, z64s count, z32s direction, const PointAt& pointAt) {
    for (z64s i = 0; i < count; ++i)
        *to++ = toFloat(pointAt(z64f((first + direction * i) * stepDegrees) * radian));
    return to;
}
template <class PointAt> zPoint3d32f* drawLoop(zPoint3d32f* to, const PointAt& pointAt) {
    return drawArc(to, 0, loopSize, 1, pointAt);
}

// A circle in the plane of two axes of length 1.
struct Circle {
    zPoint3d64f centre;
    z64f radius;
    zPoint3d64f u = {1, 0, 0}, v = {0, 1, 0};

    zPoint3d64f operator()(z64f angle) const {
        return centre + radius * std::cos(angle) * u + radius * std::sin(angle) * v;
    }
};

// A level ellipse. Angles are measured from its first axis, whose direction is `turn`.
struct Ellipse {
    zPoint3d64f centre;
    z64f a, b;
    z64f turn;
    z64f scale = 1;

    zPoint3d64f operator()(z64f angle) const {
        const z64f q = (a / b) * (a / b), cosine = std::cos(angle);
        const z64f radius = scale * a / std::sqrt(std::abs(q + (1 - q) * cosine * cosine));
        return centre + zPoint3d64f{radius * std::cos(angle + turn), radius * std::sin(angle + turn), 0};
    }
};

Ellipse ellipseOf(const RvoElementItemParams& block) {
    return {positionOf(block.Coordinate), block.Dimension.x / 2, block.Dimension.y / 2,
            block.Coordinate.C * radian};
}
bool isCollapsed(const Ellipse& ellipse) { return !(ellipse.a >= 0.00001 && ellipse.b >= 0.00001); }

// The first axis of a collapsed ellipse lies between its first two control points.
zResult drawFirstAxis(RvoElementItem* item) {
    const Points controls = itemsOf<zPoint3d32f>(item->ExtraParams.get());
    item->OutputData.reset();
    if (controls.count < 2) return 1;
    Points points;
    TRY(makeOutline(item, 2, points));
    points[0] = controls[0];
    points[1] = controls[1];
    return 1;
}

// The part of a ring that the item's angles leave, in whole steps.
struct Sector {
    z64s degrees, first, last;
};
Sector sectorOf(const RvoElementItemParams& block) {
    const z64s from = toInt32(std::round(maskItem::begin.in(block))),
               to = toInt32(std::round(maskItem::end.in(block)));
    return {to - from, from / stepDegrees, to / stepDegrees};
}

// Corners of a rectangle around the origin, in order.
zPoint3d64f corner(z64s i, zPoint3d64f halfSize, z64f z) {
    return {i == 0 || i == 3 ? -halfSize.x : halfSize.x, i < 2 ? -halfSize.y : halfSize.y, z};
}

}

// ---- rectangles and lines

zResult RvoElementItem_CreateRegionRectangle(RvoElementItem* item) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, 5, points));
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(item->block.Coordinate);
    for (z64s i = 0; i < 5; ++i) {
        points[i] = toFloat(pointToOuter(pose, corner(i % 4, 0.5 * item->block.Dimension, 0)));
        points[i].z = 0;
    }
    return 1;
}

zResult RvoElementItem_CreateRegionBox(RvoElementItem* item) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, 10, points));
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(item->block.Coordinate);
    const zPoint3d64f half = 0.5 * item->block.Dimension;
    for (z64s i = 0; i < 10; ++i)
        points[i] = toFloat(pointToOuter(pose, corner(i % 5 % 4, half, i < 5 ? -half.z : half.z)));
    return 1;
}

zResult RvoElementItem_CreateEdgeLine(RvoElementItem* item) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, 2, points));
    const RvoCoordinate& coordinate = item->block.Coordinate;
    const z64f length = item->block.Dimension.x / 2, angle = coordinate.C * radian;
    const zPoint3d64f half = {length * std::cos(angle), length * std::sin(angle),
                              length * std::tan(coordinate.B * radian)};
    points[0] = toFloat(positionOf(coordinate) + half);
    points[1] = toFloat(positionOf(coordinate) - half);
    return 1;
}

// ---- circles and ellipses

zResult RvoElementItem_CreateCircleContour(RvoElementItem* item, z64f radius, z32s flat) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, loopSize, points));
    Circle circle = {positionOf(item->block.Coordinate), radius};
    if (!flat) {
        const RvoTransform3D pose = RvoGeomCommon_Transform3d(item->block.Coordinate);
        circle.u = axisX(pose);
        circle.v = axisY(pose);
    }
    drawLoop(points.data, circle);
    return 1;
}

zResult RvoElementItem_CreateCircleRingContour(RvoElementItem* item) {
    CHECK(item);
    RvoElementItemParams& block = item->block;
    const Circle outer = {positionOf(block.Coordinate), block.Dimension.x / 2};
    const Circle inner = {outer.centre, block.Dimension.y / 2};
    const Sector sector = sectorOf(block);
    const bool hasHole = inner.radius > 0.001;
    Points points;
    if (hasHole && sector.degrees >= 2 && sector.degrees <= 358) {
        const z64s steps = sector.last - sector.first;
        TRY(makeOutline(item, 2 * steps + 1, points));
        zPoint3d32f* next = drawArc(points.data, sector.first, steps, 1, outer);
        next = drawArc(next, sector.last - 1, steps, -1, inner);
        drawArc(next, sector.first, 1, 1, outer);
        block.DisplayMode = RvoDisplayMode_Polyline;
        return 1;
    }
    TRY(makeOutline(item, hasHole ? 2 * loopSize + 1 : loopSize, points));
    zPoint3d32f* next = drawLoop(points.data, outer);
    if (hasHole) {
        *next++ = breakPoint;
        drawLoop(next, inner);
    }
    block.DisplayMode = hasHole ? RvoDisplayMode_TwoPolylines : RvoDisplayMode_Polyline;
    return 1;
}

zResult RvoElementItem_CreateEllipseContour(RvoElementItem* item) {
    CHECK(item);
    const Ellipse ellipse = ellipseOf(item->block);
    if (isCollapsed(ellipse)) return drawFirstAxis(item);
    Points points;
    TRY(makeOutline(item, loopSize, points));
    drawLoop(points.data, ellipse);
    return 1;
}

zResult RvoElementItem_CreateEllipseRingContour(RvoElementItem* item) {
    CHECK(item);
    RvoElementItemParams& block = item->block;
    const Ellipse outer = ellipseOf(block);
    if (isCollapsed(outer)) return drawFirstAxis(item);
    Ellipse inner = outer;
    inner.scale = block.Dimension.z;
    const Sector sector = sectorOf(block);
    const bool hasHole = inner.scale > 0.001;
    Points points;
    if (hasHole && sector.degrees >= 2 && sector.degrees <= 358) {
        const z64s count = sector.last - sector.first + 1;
        TRY(makeOutline(item, 2 * count + 1, points));
        zPoint3d32f* next = drawArc(points.data, sector.first, count, 1, outer);
        next = drawArc(next, sector.last, count, -1, inner);
        *next = points[0];
        block.DisplayMode = RvoDisplayMode_Polyline;
        return 1;
    }
    TRY(makeOutline(item, hasHole ? 2 * loopSize + 2 : loopSize, points));
    zPoint3d32f* next = drawLoop(points.data, outer);
    if (hasHole) {
        *next++ = breakPoint;
        *drawLoop(next, inner) = breakPoint;
    }
    block.DisplayMode = hasHole ? RvoDisplayMode_TwoPolylines : RvoDisplayMode_Polyline;
    return 1;
}

// Marks are placed by their pixels' corners; half a unit leads to the middle.
zResult RvoElementItem_CreateEllipseContourArray(RvoElementItem* item) {
    CHECK(item);
    if (!item->ExtraParams) return 1;
    const Items<RvoMark> marks = itemsOf<RvoMark>(item->ExtraParams.get());
    Points points;
    TRY(makeOutline(item, marks.count * loopSize, points));
    zPoint3d32f* next = points.data;
    for (const RvoMark& mark : marks)
        next = drawLoop(next, Ellipse{{mark.markX + 0.5, mark.markY + 0.5, mark.markZ},
                                      mark.axisA,
                                      mark.axisB,
                                      mark.angleDegrees * radian});
    return 1;
}

// ---- bodies

zResult RvoElementItem_CreateSphereContour(RvoElementItem* item, z64f radius) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, 3 * loopSize, points));
    constexpr zPoint3d64f x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1};
    const zPoint3d64f centre = positionOf(item->block.Coordinate);
    zPoint3d32f* next = drawLoop(points.data, Circle{centre, radius, x, y});
    next = drawLoop(next, Circle{centre, radius, x, z});
    drawLoop(next, Circle{centre, radius, y, z});
    return 1;
}

zResult RvoElementItem_CreateCylinderContour(RvoElementItem* item, z64f radius) {
    CHECK(item);
    Points points;
    TRY(makeOutline(item, 3 * loopSize + 10, points));
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(item->block.Coordinate);
    const zPoint3d64f centre = originOf(pose), end = item->block.Dimension.z / 2 * axisZ(pose);
    zPoint3d32f* next = points.data;
    for (const zPoint3d64f middle : {centre, centre + end, centre - end})
        next = drawLoop(next, Circle{middle, radius, axisX(pose), axisY(pose)});
    for (const zPoint3d64f side : {radius * axisX(pose), radius * axisY(pose)})
        for (const zPoint3d64f point : {side - end, -side - end, end - side, end + side, side - end})
            *next++ = toFloat(centre + point);
    return 1;
}

// ---- profiles

zResult RvoElementItem_CreateContourFromProfile(RvoElementItem* item, const zPoint3d64f* scale,
                                                const zPoint3d64f* offset, z32s n) {
    CHECK(item);
    if (!scale || !offset) return zFailure_BadArgument;
    item->OutputData.reset();
    const ContainerItems profile = itemsInside(item->ProfileData);
    if (profile.count < 1 || profile.itemSize != sizeof(zPoint3d32f)) return 1; // nothing to draw
    const auto* pixels = static_cast<const zPoint3d32f*>(profile.data);
    const z64s step = std::max(n, 1), count = profile.count / step;
    Points points;
    TRY(makeOutline(item, count + 1, points));
    for (z64s i = 0; i <= count; ++i) { // the last point closes the contour
        const zPoint3d32f pixel = pixels[i < count ? i * step : 0];
        points[i] = {z32f(pixel.x * scale->x + offset->x), z32f(pixel.y * scale->y + offset->y), 0};
    }
    return 1;
}

zResult RvoElementItem_CreateRegion3dProfile(RvoElementItem* item) {
    CHECK(item);
    item->OutputData.reset();
    Owned<zArray1> corners;
    TRY(makeArray<zPoint3d64f>(corners, 8));
    TRY(RvoElementItem_SetProfileData(item, corners.release(), RvoItemDataType_zPoint3d64f));
    return makeArray<zPoint3d64f>(item->OutputData, 16);
}
