#include "Display/ContourView/ContourElements.h"

#include "Display/ContourView/ContourFits.h"
#include "InfoManage/Items/SectionItem.h"
#include "Utilities/Geometry/RvoGeomMath.h"

void ElementValues::write(RvoElementItem* item) const {
    RvoElementItemParams& block = item->block;
    block.Coordinate = coordinate;
    if (block.Type == RvoItemType_Point) return;
    block.Dimension = dimension;
    block.Deviation = deviation;
    block.VerifyIndicator = spread;
}

namespace {

RvoCoordinate placed(zPoint3d64f at, zPoint3d64f direction) {
    RvoCoordinate result = {.X = at.x, .Y = at.y, .Z = at.z};
    RvoGeomCommon_AngleFromNormal(&result.A, &result.B, direction);
    return result;
}

zResult collect(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                ContourPoints& points) {
    for (const ContourStretch& stretch : stretches) TRY(points.add(contour, stretch));
    return 1;
}

ElementValues valuesOf(const ContourCircle& circle, const RvoTransform3D& plane) {
    const z64f diameter = 2 * circle.radius;
    return {placed(pointToOuter(plane, {circle.centre.x, circle.centre.y, 0}), axisZ(plane)),
            {diameter, diameter, 0},
            circle.roundness,
            circle.spread};
}

}

ElementValues pointInPlane(const RvoTransform3D& plane, zPoint64f place, zPoint64f direction) {
    return {.coordinate = placed(pointToOuter(plane, {place.x, place.y, 0}),
                                 vectorToOuter(plane, {direction.x, direction.y, 0}))};
}

zResult measureLine(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                    ElementValues* values) {
    ContourPoints points;
    TRY(collect(contour, stretches, points));
    ContourLine line;
    TRY(fitLine(points, &line));
    *values = pointInPlane(contour.plane(), line.centre, line.direction);
    values->dimension = {0, 0, line.length};
    values->deviation = line.straightness;
    values->spread = line.spread;
    return 1;
}

zResult measureCircle(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                      ElementValues* values) {
    ContourPoints points;
    TRY(collect(contour, stretches, points));
    ContourCircle circle;
    TRY(fitCircle(points, &circle));
    *values = valuesOf(circle, contour.plane());
    return 1;
}

zResult measureArea(const PlaneContour& contour, std::span<const ContourStretch> stretches,
                    ElementValues* values) {
    ContourPoints points;
    TRY(collect(contour, stretches, points));
    ContourArea area;
    if (!measureArea(points, &area)) return 0;
    const zPoint3d64f centroid = pointToOuter(contour.plane(), {area.centroid.x, area.centroid.y, 0});
    *values = {.coordinate = contour.item->block.Coordinate,
               .dimension = {area.size.x, area.size.y, area.area}};
    values->coordinate.X = centroid.x;
    values->coordinate.Y = centroid.y;
    values->coordinate.Z = centroid.z;
    return 1;
}

zResult measureCircleThrough(Items<RvoElementItem*> items, const RvoTransform3D& plane,
                             ElementValues* values) {
    Buffer<zPoint64f> points;
    for (const RvoElementItem* item : items) {
        if (!item || item->block.Type != RvoItemType_Point) continue;
        const zPoint3d64f inner = pointToInner(plane, positionOf(item->block.Coordinate));
        TRY(points.append({inner.x, inner.y}));
    }
    ContourCircle circle;
    if (!fitCircleThrough({points.data(), z64u(points.size())}, &circle)) return 0;
    *values = valuesOf(circle, plane);
    return 1;
}

zResult measureLineThrough(const RvoElementItem& from, const RvoElementItem& to, ElementValues* values) {
    *values = {};
    return RvoGeomMath_LineFromTwoPoints(&values->coordinate, &values->dimension,
                                         positionOf(from.block.Coordinate), positionOf(to.block.Coordinate));
}

zResult measurePerpendicular(const RvoElementItem& line, const RvoElementItem& point, ElementValues* values) {
    *values = {};
    return RvoGeomMath_LotLineFromLinePoint(&values->coordinate, &values->dimension, lineOf(line).coordinate,
                                            positionOf(point.block.Coordinate));
}

// ---- touch points

TouchPlace TouchPlace::of(RvoElementItem* point, const RvoTransform3D& plane) {
    const RvoElementItemParams& block = point->block;
    const z64f x = touchPoint::x.in(block), y = touchPoint::y.in(block);
    if (x != 0 || y != 0) {
        const z64f angle = touchPoint::direction.in(block)*radiansPerDegree;
        return {{x, y}, {std::cos(angle), std::sin(angle)}};
    }
    const zPoint3d64f place = pointToInner(plane, positionOf(block.Coordinate));
    const zPoint3d64f direction = vectorToInner(plane, RvoGeomCommon_Normale(block.Coordinate));
    const TouchPlace result = {{place.x, place.y}, {direction.x, direction.y}};
    result.keep(point);
    return result;
}

void TouchPlace::keep(RvoElementItem* point) const {
    touchPoint::x.in(point->block) = place.x;
    touchPoint::y.in(point->block) = place.y;
    touchPoint::direction.in(point->block) = RvoGeomMath_Atan2InDeg(direction.y, direction.x);
}

static const RvoElementItem* findContourPoint(const RvoElementItem& item, z32s depth) {
    if (contourPoint::contourOf(item).count > 0) return &item;
    for (const RvoElementItem* source : referencesOf(item))
        if (const auto* found = source && depth > 0 ? findContourPoint(*source, depth - 1) : nullptr)
            return found;
    return nullptr;
}
z64f partTurnSince(const RvoElementItem& drawn) {
    constexpr z32s deepest = 4; // the foot of a perpendicular, from an intersection of lines from picks
    const RvoElementItem* const point = findContourPoint(drawn, deepest);
    return point ? contourPoint::turn.in(point->block) : 0;
}
