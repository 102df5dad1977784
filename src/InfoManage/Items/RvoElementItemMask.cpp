// Masks: shapes that the host draws by moving a few control points, which are the item's extra parameters.
#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <numbers>

namespace {

enum MaskShape : z32s { // SearchMode
    Mask_Circle,
    Mask_Ellipse,
    Mask_FourPoints,
    Mask_SideRectangle,   // a side from point 0 to point 1, the opposite one through point 2
    Mask_CentreRectangle, // a centre line from point 0 to point 1
    Mask_CircleRing,
    Mask_EllipseRing
};

constexpr z32s maximumControls = 4;

// The control points of a new mask, from the centre of its region: x in widths, y in half heights, and a part
// of y in widths.
struct DefaultControl {
    z64f x, y, yInWidths = 0;
};
struct DefaultShape {
    z32s count;
    DefaultControl controls[maximumControls];
};
constexpr z64f third = 1.0 / 3, sixth = 1.0 / 6;
constexpr DefaultShape shapes[] = {
    {2, {{-third, 0}, {third, 0}}},
    {3, {{-third, 0}, {third, 0}, {0, 0.2}}},
    {4, {{-third, -third}, {third, -third}, {third, third}, {-third, third}}},
    {3, {{-0.4, -0.25}, {0.4, -0.25}, {0.4, 0.5}}},
    {3, {{-third, 0}, {third, 0}, {third, 1.0 / 7}}},
    {3, {{-third, 0}, {third, 0}, {-sixth, 0, -sixth}}},
    {4, {{-third, 0}, {third, 0}, {0, third}, {-sixth, third, -sixth}}},
};

bool isShape(z32s shape) { return shape >= 0 && shape < z32s(std::size(shapes)); }

// The line from control point 0 to 1, which gives every shape its place, its length and its direction.
struct Axis {
    zPoint3d64f middle;
    zPoint3d64f along;
    z64f length;
    z64f direction; // in degrees
};

z64f directionOf(zPoint3d64f vector) { return RvoGeomMath_Atan2InDeg(vector.y, vector.x); }

zPoint3d64f flat(zPoint3d32f point) { return {point.x, point.y, 0}; }

Axis axisOf(Items<zPoint3d32f> controls) {
    const zPoint3d32f first = controls[0], second = controls[1];
    const zPoint3d64f along = flat(second) - flat(first);
    return {
        {(first.x + second.x) / 2, (first.y + second.y) / 2, 0}, along, lengthOf(along), directionOf(along)};
}

void placeAt(RvoElementItemParams& block, const Axis& axis) {
    block.Coordinate.X = axis.middle.x;
    block.Coordinate.Y = axis.middle.y;
    block.Coordinate.C = axis.direction;
    block.Dimension.x = axis.length;
}

// The angle between a point, seen from the middle, and the axis. In radians.
z64f angleTo(zPoint3d64f fromMiddle, const Axis& axis) {
    return (directionOf(fromMiddle) - axis.direction) * std::numbers::pi / 180;
}

// Gives the ellipse on the axis the width with which it passes through a point. False when none does.
bool passThrough(RvoElementItemParams& block, const Axis& axis, zPoint3d32f point) {
    const zPoint3d64f fromMiddle = flat(point) - axis.middle;
    const z64f distance = lengthOf(fromMiddle), angle = angleTo(fromMiddle, axis), a = axis.length / 2;
    block.Dimension.y = 0;
    if (std::abs(std::sin(angle)) < 0.001 || distance < 0.001 || axis.length < 0.001) return false;
    const z64f along = distance * std::cos(angle), across = distance * std::sin(angle);
    const z64f rest = a * a - along * along;
    block.Dimension.y = rest > 0.001 ? 2 * std::abs(a * across) / std::sqrt(rest) : axis.length;
    return rest > 0.001;
}

// The size of the inner ellipse as a part of the outer one's.
z64f innerPart(const RvoElementItemParams& block, const Axis& axis, zPoint3d32f point) {
    const zPoint3d64f fromMiddle = flat(point) - axis.middle;
    const z64f a = block.Dimension.x / 2, b = block.Dimension.y / 2, q = (a / b) * (a / b);
    const z64f cosine = std::cos(angleTo(fromMiddle, axis));
    return lengthOf(fromMiddle) * std::sqrt(std::abs(cosine * cosine * (1 - q) + q)) / a;
}

// A rectangle on the axis as its side or its centre line, as wide as a third point asks for.
zResult drawRectangle(RvoElementItem* item, const Axis& axis, zPoint3d64f toPoint) {
    RvoElementItemParams& block = item->block;
    const bool onSide = block.SearchMode == Mask_SideRectangle;
    item->OutputData.reset();
    placeAt(block, axis);
    if (axis.length == 0) return 1;
    const zPoint3d64f u = 1 / axis.length * axis.along, v = {-u.y, u.x, 0};
    const z64f distance = dot(v, toPoint); // positive to the left
    const zPoint3d64f centre = onSide ? axis.middle + distance / 2 * v : axis.middle;
    block.Coordinate.X = centre.x;
    block.Coordinate.Y = centre.y;
    block.Dimension.y = onSide ? std::abs(distance) : 2 * std::abs(distance);

    TRY(makeArray<zPoint3d32f>(item->OutputData, 5));
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(item->OutputData.get());
    const zPoint3d64f length = 0.5 * axis.along, width = block.Dimension.y / 2 * v;
    const zPoint3d64f corners[] = {-length - width, length - width, length + width, width - length};
    for (z64s i = 0; i < 5; ++i) points[i] = toFloat(centre + corners[i % 4]);
    block.DisplayMode = RvoDisplayMode_Polyline;
    return 1;
}

zResult drawShape(RvoElementItem* item, Items<zPoint3d32f> controls) {
    RvoElementItemParams& block = item->block;
    const Axis axis = axisOf(controls);
    switch (block.SearchMode) {
    case Mask_Circle:
        block.Coordinate.X = axis.middle.x;
        block.Coordinate.Y = axis.middle.y;
        block.Dimension.x = block.Dimension.y = axis.length;
        TRY(RvoElementItem_CreateCircleContour(item, axis.length / 2, 1));
        block.DisplayMode = RvoDisplayMode_Polyline;
        return 1;
    case Mask_Ellipse:
        placeAt(block, axis);
        passThrough(block, axis, controls[2]);
        TRY(RvoElementItem_CreateEllipseContour(item));
        block.DisplayMode = RvoDisplayMode_Polyline;
        return 1;
    case Mask_CircleRing: {
        const z64f other = 2 * lengthOf(flat(controls[2]) - axis.middle);
        block.Coordinate.X = axis.middle.x;
        block.Coordinate.Y = axis.middle.y;
        block.Dimension.x = std::max(axis.length, other);
        block.Dimension.y = std::min(axis.length, other);
        return RvoElementItem_CreateCircleRingContour(item);
    }
    case Mask_EllipseRing:
        placeAt(block, axis);
        block.Dimension.z = 0;
        if (passThrough(block, axis, controls[2])) block.Dimension.z = innerPart(block, axis, controls[3]);
        return RvoElementItem_CreateEllipseRingContour(item);
    default:
        return drawRectangle(item, axis, flat(controls[2]) - flat(controls[1]));
    }
}

}

zResult RvoElementItem_SetDefaultMaskValue(RvoElementItem* item, const RvoRegion3d* region) {
    CHECK(item);
    if (!region) return zFailure_BadArgument;
    RvoElementItemParams& block = item->block;
    const z64f width = region->size.x, halfHeight = region->size.y / 2;
    const z64f x = region->corner.x + width / 2, y = region->corner.y + halfHeight;
    block.Coordinate = {x, y, 0, 0, 0, region->C, block.Coordinate.Mode, block.Coordinate.reserved};
    block.Dimension = {width, halfHeight, 0};
    maskItem::begin.in(block) = 0;
    maskItem::end.in(block) = 360;
    if (!isShape(block.SearchMode)) block.SearchMode = Mask_SideRectangle;
    const DefaultShape& shape = shapes[block.SearchMode];
    block.MaxCount = shape.count;
    TRY(RvoElementItem_CreateExtraType(item, RvoItemDataType_zPoint3d32f, 0));
    for (z32s i = 0; i < shape.count; ++i) {
        const DefaultControl& control = shape.controls[i];
        const zPoint3d32f point = {z32f(x + control.x * width),
                                   z32f(y + control.y * halfHeight + control.yInWidths * width), 0};
        TRY(zArrayList_Add(item->ExtraParams, &point));
    }
    return 1;
}

zResult RvoElementItem_UpdateMaskContour(RvoElementItem* item) {
    CHECK(item);
    const RvoElementItemParams& block = item->block;
    const bool isMask = block.Type == RvoItemType_Mask && block.DescribeMode & RvoItemDescribe_Used;
    if (!isMask || !item->ExtraParams) return 1;
    if (!isShape(block.SearchMode) || block.SearchMode == Mask_FourPoints) {
        item->OutputData.reset();
        return 1;
    }
    const Items<zPoint3d32f> controls = itemsOf<zPoint3d32f>(item->ExtraParams.get());
    if (controls.count < shapes[block.SearchMode].count) return 1;
    TRY(drawShape(item, controls));
    return item->OutputData ? RvoElementItem_SetMeasureStatus(item, 1) : 1;
}
