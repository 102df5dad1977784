// Where coordinate systems lie by the elements that they follow.
#include "InfoManage/Items/SystemItem.h"

#include "Utilities/CodeRange.h"

#include <algorithm>

namespace systemItem {

// These items have no nominal values of their own.
Laid laidBefore(const RvoElementItem& item) {
    const RvoElementItemParams& block = item.block;
    return {RvoGeomCommon_Transform3d(block.NominalCoord), block.NominalDim.x, block.NominalDim.y > 0};
}
void keep(RvoElementItem* item, const Laid& laid) {
    item->block.NominalCoord = RvoGeomCommon_CoordinateParams(laid.move);
    item->block.NominalDim = {laid.value, laid.exists ? 1. : 0., 0};
}

bool isSystem(const RvoElementItem* item) {
    if (!item || item->block.Type != RvoItemType_Coordinate) return false;
    const z32s command = item->block.Command;
    if (!range(RvoCommand_SystemOriginal, RvoCommand_SystemMoveAxis).has(command) || isAlignment(command))
        return false;
    return laidBefore(*item).exists || elementCount(command) == 0 || referencesOf(*item).count > 0;
}

z32s elementCount(z32s command) {
    if (command == RvoCommand_SystemBetween) return 2;
    const bool followsOne =
        command == RvoCommand_SystemOfElement ||
        range(RvoCommand_SystemNormalToZ, RvoCommand_SystemCenterOfElement).has(command) ||
        command == RvoCommand_SystemTurnAxis || command == RvoCommand_SystemMoveAxis;
    return followsOne;
}

namespace {

// Then noise alone would tell what is perpendicular to both.
bool areParallel(const RvoCoordinate& first, const RvoCoordinate& second) {
    constexpr z64f leastSine = 0.035; // 2 degrees
    return lengthOf(cross(axisZ(RvoGeomCommon_Transform3d(first)),
                          axisZ(RvoGeomCommon_Transform3d(second)))) < leastSine;
}

// Half way between two elements: z is the middle of their normals, y is perpendicular to both.
RvoCoordinate frameBetween(const RvoCoordinate& first, const RvoCoordinate& second) {
    const RvoTransform3D a = RvoGeomCommon_Transform3d(first), b = RvoGeomCommon_Transform3d(second);
    RvoTransform3D frame = transformOf({1, 0, 0}, cross(axisZ(a), axisZ(b)), axisZ(a) + axisZ(b));
    RvoGeomCommon_RectifyTransForm(&frame, 0);
    const zPoint3d64f middle = 0.5 * (originOf(a) + originOf(b));
    const zPoint3d64f origin = middle - vectorToInner(frame, middle);
    return RvoGeomCommon_CoordinateParams(transformOf(axisX(frame), axisY(frame), axisZ(frame), origin));
}

RvoCoordinate rotationAbout(const RvoTransform3D& frame, z64f angle) {
    const RvoTransform3D turn = RvoGeomCommon_Transform3d({.C = angle});
    return RvoGeomCommon_CoordinateParams(
        RvoGeomCommon_Matrix_AxB(RvoGeomCommon_Matrix_AxB(frame, turn), RvoGeomCommon_Matrix_T(frame)));
}

RvoCoordinate aligned(RvoCoordinate record, z32u axis) {
    RvoGeomCommon_AlignSystemCoordinate(&record, axis);
    return record;
}

RvoCoordinate placeByOne(const RvoCoordinate& element, z32s command, z64f value) {
    switch (command) {
    case RvoCommand_SystemNormalToZ:
        return aligned(element, 2);
    case RvoCommand_SystemNormalToX:
        return aligned(element, 0);
    case RvoCommand_SystemNormalToY:
        return aligned(element, 1);
    case RvoCommand_SystemCenterOfElement:
        return {.X = element.X, .Y = element.Y, .Z = element.Z, .Mode = element.Mode};
    case RvoCommand_SystemTurnAxis:
        return rotationAbout(RvoGeomCommon_Transform3d(element), -value);
    case RvoCommand_SystemMoveAxis: {
        const zPoint3d64f move = -value * axisZ(RvoGeomCommon_Transform3d(element));
        return {.X = move.x, .Y = move.y, .Z = move.z};
    }
    default:
        return element;
    }
}

}

static z64f distanceOf(const RvoTransform3D& a, const RvoTransform3D& b) {
    return lengthOf(originOf(a) - originOf(b)) + lengthOf(axisX(a) - axisX(b)) +
           lengthOf(axisY(a) - axisY(b)) + lengthOf(axisZ(a) - axisZ(b));
}

bool findPlace(const RvoElementItem& item, const Laid& last, RvoCoordinate& place) {
    const z32s command = item.block.Command, count = elementCount(command);
    const Items<RvoElementItem*> elements = referencesOf(item);
    if (count == 0 || elements.count < count || !elements[0] || !elements[count - 1]) return false;
    const bool needsValue = command == RvoCommand_SystemTurnAxis || command == RvoCommand_SystemMoveAxis;
    if (needsValue && last.value == 0) return false; // older files don't hold it
    const RvoCoordinate first = elements[0]->block.Coordinate;
    place = count == 1 ? placeByOne(first, command, last.value)
                       : frameBetween(first, elements[1]->block.Coordinate);
    if (!last.exists) return true;
    if (count > 1) return !areParallel(first, elements[1]->block.Coordinate);
    z64f least = distanceOf(RvoGeomCommon_Transform3d(place), last.move);
    for (const z64f flip : {0., 180.})
        for (const z64f turn : {0., 90., 180., 270.}) {
            const RvoTransform3D element = RvoGeomCommon_Transform3d(first) *
                                           aboutX(flip * radiansPerDegree) * aboutZ(turn * radiansPerDegree);
            const RvoCoordinate other =
                placeByOne(RvoGeomCommon_CoordinateParams(element), command, last.value);
            constexpr z64f clear = 1e-6;
            const z64f distance = distanceOf(RvoGeomCommon_Transform3d(other), last.move);
            if (distance < least - clear) least = distance, place = other;
        }
    return true;
}

}
