// Transform items that make a frame of a reference body: a ball bar, one on a plane, or a cylinder.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/ToolLifetime.h"
#include "InfoManage/Items/TransformItem.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"
#include "Platform/Class.h"

#include <utility>

namespace {

RvoElementItem* measuredReference(const RvoElementItem* item, z64s index) {
    const Items<RvoElementItem*> references = item ? referencesOf(*item) : Items<RvoElementItem*>{};
    RvoElementItem* const reference = index < references.count ? references[index] : nullptr;
    return reference && RvoElementItem_IsMeasured(reference) ? reference : nullptr;
}

struct BallBar {
    RvoElementItem *first, *second; // null when one is missing or wasn't measured

    explicit BallBar(const RvoElementItem* group)
        : first(measuredReference(group, 0)), second(measuredReference(group, 1)) {}

    // Whether the balls are as far apart as the transform item says, if it says so.
    bool fits(const RvoElementItem* item) const {
        if (!first || !second) return false;
        const RvoElementItemParams& settings = item->block;
        const z64f nominal = transformItem::nominalDistance.in(settings),
                   tolerance = transformItem::distanceTolerance.in(settings);
        const z64f length =
            lengthOf(positionOf(second->block.Coordinate) - positionOf(first->block.Coordinate));
        if (!transformItem::usesDistance.in(settings) || nominal <= 0.01 || tolerance <= 0 ||
            std::abs(length - nominal) <= tolerance)
            return true;
        warn(item, "\"%s\" was not measured: the balls are %.2f mm apart, not %.2f +- %.2f mm.", length,
             nominal, tolerance);
        return false;
    }
    void exchange() const {
        std::swap(first->block.Coordinate, second->block.Coordinate);
        std::swap(first->block.Dimension, second->block.Dimension);
    }
};

// A direction near the x axis points to +x, one near the y axis to +y.
zPoint3d64f forward(zPoint3d64f direction) {
    const z64f x = std::abs(direction.x), y = std::abs(direction.y);
    const bool isBackward = x > y ? direction.x < 0 : x < y && direction.y < 0;
    return isBackward ? -direction : direction;
}

// The z axis stands as upright as it can on the x axis. 0 when the x axis stands itself.
zResult uprightFrame(RvoTransform3D& frame, zPoint3d64f direction, zPoint3d64f origin) {
    const zPoint3d64f x = normalized(direction);
    zPoint3d64f y;
    TRY(RvoGeomMath_N1_X_N2(&y, {0, 0, 1}, x));
    frame = transformOf(x, y, cross(x, y), origin);
    return 1;
}

// The item gets the frame as its pose and as its drawing.
zResult setFrame(RvoElement* element, RvoElementItem* item, const RvoTransform3D& frame, z64f length) {
    item->block.Coordinate = RvoGeomCommon_CoordinateParams(frame);
    TRY(RvoElement_SetDisplayCoordinateAxis(item, frame, length));
    RvoTransform3D onGrid;
    return showFrame(element, item, frame, onGrid);
}

RvoTransform3D gridOf(const RvoElementItem* item) {
    return RVOElementSurfaceData_RotationTrans(item->links.Surface);
}
zPoint3d64f centreOf(const RvoElementItem* item, const RvoTransform3D& grid) {
    return pointToOuter(grid, positionOf(item->block.Coordinate));
}
zPoint3d64f axisOf(const RvoElementItem* item, const RvoTransform3D& grid) {
    return vectorToOuter(grid, RvoGeomCommon_Normale(item->block.Coordinate));
}

}

zResult RvoElement_RunBallBarTransform(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    const BallBar bar(references.count ? references[0] : nullptr);
    if (!bar.fits(item)) return 1;
    const RvoTransform3D grid = gridOf(item);
    const zPoint3d64f a = centreOf(bar.first, grid), b = centreOf(bar.second, grid);
    if (!(lengthOf(b - a) > 0)) return RvoElementItem_SetProcessStatus(item, 1);
    const zPoint3d64f x = forward(b - a);
    // Noise decides which of two equal balls is the larger one: the x axis leads from the first to the
    // second.
    constexpr z64f equal = 0.001;
    const z64f diameter = bar.first->block.Dimension.x, other = bar.second->block.Dimension.x;
    if (dot(x, b - a) < 0 && std::abs(diameter - other) < equal * diameter) bar.exchange();
    RvoTransform3D frame;
    TRY(uprightFrame(frame, x, 0.5 * (a + b)));
    return setFrame(element, item, frame, lengthOf(b - a));
}

// The z axis is the plane's normal, the y axis leads from the ball at the origin to the other one.
zResult RvoElement_RunBallBarPlaneTransform(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    enum OriginMode { lowestY, farthestFromPlane, largest };
    const Items<RvoElementItem*> references = referencesOf(*item);
    if (references.count < 2) return 1;
    const RvoElementItem* const plane = measuredReference(item, 0);
    const BallBar bar(references[1]);
    if (!plane || !bar.fits(item)) return 1;

    const RvoTransform3D grid = gridOf(item);
    const zPoint3d64f normal = axisOf(plane, grid), foot = centreOf(plane, grid);
    zPoint3d64f origin = centreOf(bar.first, grid), end = centreOf(bar.second, grid);
    const auto heightOf = [&](zPoint3d64f centre) { return std::abs(dot(centre - foot, normal)); };
    const z32s mode = transformItem::originMode.in(item->block);
    const bool isSecond = mode == farthestFromPlane ? heightOf(origin) <= heightOf(end)
                          : mode == largest ? bar.first->block.Dimension.x <= bar.second->block.Dimension.x
                                            : end.y < origin.y;
    if (isSecond) { // the ball at the origin becomes the first one
        bar.exchange();
        std::swap(origin, end);
    }
    zPoint3d64f x;
    TRY(RvoGeomMath_N1_X_N2(&x, normalized(end - origin), normal));
    return setFrame(element, item, transformOf(x, cross(normal, x), normal, origin), lengthOf(end - origin));
}

zResult RvoElement_RunCylinderTransform(RvoElement* element, RvoElementItem* item) {
    CHECK(element, item);
    const Items<RvoElementItem*> references = referencesOf(*item);
    const RvoElementItem* const first = references.count ? references[0] : nullptr;
    const bool isGroup = first && first->block.Type == RvoItemType_Group;
    const RvoElementItem* const cylinder = measuredReference(isGroup ? first : item, 0);
    if (!cylinder || cylinder->block.Type != RvoItemType_Cylinder) return 1;
    const RvoTransform3D grid = gridOf(item);
    RvoTransform3D frame;
    TRY(uprightFrame(frame, forward(axisOf(cylinder, grid)), centreOf(cylinder, grid)));
    return setFrame(element, item, frame, 1);
}
