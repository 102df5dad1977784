// Where coordinate systems lie by the elements that they follow.
#include "InfoManage/Items/SystemItem.h"

#include "Utilities/CodeRange.h"

#include <algorithm>

namespace systemItem {

// These items have no nominal values of their own.
Laid laidBefore(const RvoElementItem& item) {
    const RvoElementItemParams& block = item.block;
    const z64f state = block.NominalDim.y;
    return {RvoGeomCommon_Transform3d(block.NominalCoord), block.NominalDim.x, state > 0, state > 1};
}
void keep(RvoElementItem* item, const Laid& laid) {
    item->block.NominalCoord = RvoGeomCommon_CoordinateParams(laid.move);
    item->block.NominalDim = {laid.value, laid.isFixed ? 2. : 1., 0};
}

bool isSystem(const RvoElementItem* item) {
    if (!item || item->block.Type != RvoItemType_Coordinate) return false;
    const z32s command = item->block.Command;
    if (!range(RvoCommand_SystemOriginal, RvoCommand_SystemMoveAxis).has(command)) return false;
    return laidBefore(*item).exists ||
           (!item->ParentItem && (elementCount(command) == 0 || referencesOf(*item).count > 0));
}

z32s elementCount(z32s command) {
    if (isAlignment(command)) return 3;
    if (command == RvoCommand_SystemBetween) return 2;
    const bool followsOne =
        command == RvoCommand_SystemOfElement ||
        range(RvoCommand_SystemNormalToZ, RvoCommand_SystemCenterOfElement).has(command) ||
        command == RvoCommand_SystemTurnAxis || command == RvoCommand_SystemMoveAxis;
    return followsOne;
}

namespace {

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

// ---- three elements

struct Element {
    zPoint3d64f point, axis; // of a line its direction, of a plane its normal
};

// The elements by their kind, each in the order in which the user has chosen them.
struct Chosen {
    Element planes[3], lines[3], points[3];
    z32s planeCount = 0, lineCount = 0, pointCount = 0;

    Chosen(const RvoElementItem& item, const RvoCoordinate RvoElementItemParams::*record) {
        for (const RvoElementItem* source : referencesOf(item)) {
            if (!source || planeCount + lineCount + pointCount == 3) continue;
            const z32s type = source->block.Type;
            const RvoTransform3D frame = RvoGeomCommon_Transform3d(source->block.*record);
            const Element element = {originOf(frame), axisZ(frame)};
            if (type == RvoItemType_Plane)
                planes[planeCount++] = element;
            else if (type == RvoItemType_Line || type == RvoItemType_Cylinder)
                lines[lineCount++] = element;
            else
                points[pointCount++] = element;
        }
    }
    bool have(z32s planesWanted, z32s linesWanted, z32s pointsWanted) const {
        return planeCount == planesWanted && lineCount == linesWanted && pointCount == pointsWanted;
    }
};

// The origin is where the three planes meet that the directions are perpendicular to.
bool cutPlanes(const Element (&planes)[3], zPoint3d64f& origin) {
    const zPoint3d64f a = planes[0].axis, b = planes[1].axis, c = planes[2].axis;
    constexpr z64f flattest = 0.02;
    const z64f volume = dot(a, cross(b, c));
    if (!(std::abs(volume) > flattest)) return false;
    origin = 1 / volume *
             (dot(a, planes[0].point) * cross(b, c) + dot(b, planes[1].point) * cross(c, a) +
              dot(c, planes[2].point) * cross(a, b));
    return true;
}

// The first element gives the x-y plane, the second one the x axis, and the third one the origin on it.
bool alignThree(const Chosen& e, z32s command, RvoTransform3D& frame) {
    Element ground = e.planes[0], side = {}, end = {}; // the latter two are planes across the ground
    zPoint3d64f x;
    const auto along = [&](const Element& line) { // the side that runs along a line
        x = line.axis - dot(line.axis, ground.axis) * ground.axis;
        return Element{line.point, cross(ground.axis, x)};
    };
    switch (command) {
    case RvoCommand_SystemPlaneLineLineNominal:
        if (!e.have(1, 2, 0)) return false;
        end = along(e.lines[1]);
        side = along(e.lines[0]);
        break;
    case RvoCommand_SystemPlaneLinePointNominal:
        if (!e.have(1, 1, 1)) return false;
        side = along(e.lines[0]);
        end = {e.points[0].point, x};
        break;
    case RvoCommand_SystemPlanePointPointNominal:
        if (!e.have(1, 0, 2)) return false;
        side = along({e.points[0].point, e.points[1].point - e.points[0].point});
        end = {e.points[0].point, x};
        break;
    case RvoCommand_SystemPlanePlanePlaneNominal:
        if (!e.have(3, 0, 0)) return false;
        side = e.planes[1], end = e.planes[2];
        x = cross(ground.axis, side.axis);
        break;
    case RvoCommand_SystemPointPointPointNominal: {
        if (!e.have(0, 0, 3)) return false;
        const zPoint3d64f first = e.points[0].point, toSecond = e.points[1].point - first;
        ground = {first, normalized(cross(toSecond, e.points[2].point - first))};
        side = along({first, toSecond});
        end = {first, x};
        break;
    }
    default:
        return false;
    }
    constexpr z64f leastSine = 0.02;
    const z64f length = lengthOf(x);
    const bool isPoint = command == RvoCommand_SystemPlanePointPointNominal ||
                         command == RvoCommand_SystemPointPointPointNominal;
    if (!(length > (isPoint ? 1e-6 : leastSine))) return false;
    side.axis = normalized(side.axis), end.axis = normalized(end.axis), x = normalized(x);
    zPoint3d64f origin;
    if (!cutPlanes({ground, side, end}, origin)) return false;
    frame = transformOf(x, cross(ground.axis, x), ground.axis, origin);
    return true;
}

}

static bool isPaired(const Items<RvoElementItem*>& elements) {
    return std::all_of(elements.begin(), elements.end(), [](const RvoElementItem* element) {
        return element && element->block.Status & RvoItemStatus_Reference;
    });
}

bool findPlace(const RvoElementItem& item, const Laid& last, RvoCoordinate& place) {
    const z32s command = item.block.Command, count = elementCount(command);
    const Items<RvoElementItem*> elements = referencesOf(item);
    if (count == 0 || elements.count < count ||
        std::any_of(elements.begin(), elements.end(), [](const auto* element) { return !element; }))
        return false;
    if (count == 1) place = placeByOne(elements[0]->block.Coordinate, command, last.value);
    if (count == 2) place = frameBetween(elements[0]->block.Coordinate, elements[1]->block.Coordinate);
    if (count < 3) return true;

    RvoTransform3D frame, target = unitTransform;
    const bool hasTemplate = usesTemplate(command);
    const z32s method = hasTemplate ? command + 1 : command;
    const auto align = [&](const RvoCoordinate RvoElementItemParams::*record, RvoTransform3D& result) {
        return alignThree({item, record}, method, result);
    };
    if (!align(&RvoElementItemParams::Coordinate, frame)) return false;
    if (hasTemplate && (!isPaired(elements) || !align(&RvoElementItemParams::ReferenceCoord, target)))
        return false;
    const bool hasLine =
        method == RvoCommand_SystemPlaneLineLineNominal || method == RvoCommand_SystemPlaneLinePointNominal;
    const RvoTransform3D known = hasTemplate ? target : last.move;
    if (hasLine && (last.exists || hasTemplate) && dot(axisX(frame), axisX(known)) < 0)
        frame = frame * aboutZ(180 * radiansPerDegree);
    place = RvoGeomCommon_CoordinateParams(frame * rigidInverse(target));
    return true;
}

}
