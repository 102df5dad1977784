// A frame turned in its own x-y plane by a direction (a, b) gets the x axis a X + b Y.
#include "InfoManage/Features/RvoToolFeatureIO.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <limits>

namespace {

constexpr z64f negligible = 1e-12; // what rounding leaves of a vanishing component

struct Direction {
    z64f a, b;
    z64f length() const { return std::hypot(a, b); }
};

// A vanishing direction leaves the frame as it is.
RvoTransform3D turned(const RvoTransform3D& frame, Direction direction) {
    const z64f length = direction.length();
    if (length < negligible) return frame;
    const z64f a = direction.a / length, b = direction.b / length;
    const zPoint3d64f x = axisX(frame), y = axisY(frame);
    return transformOf(a * x + b * y, -b * x + a * y, axisZ(frame), originOf(frame));
}
Direction along(const RvoTransform3D& frame, zPoint3d64f vector) {
    return {dot(axisX(frame), vector), dot(axisY(frame), vector)};
}
// Turns the x axis into the world's x-z plane.
Direction alongWorldX(const RvoTransform3D& frame) { return {frame.r11, -frame.r10}; }

RvoTransform3D tiltedTo(zPoint3d64f normal) {
    return RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
}

void moveTo(RvoTransform3D& frame, zPoint3d64f origin) {
    frame.tx = origin.x;
    frame.ty = origin.y;
    frame.tz = origin.z;
}

// ---- the first element of each kind, as far as the host has given it completely

bool isKnown(z64f value) { return value != std::numeric_limits<z64f>::lowest(); }
bool isKnown(zPoint3d64f p) { return isKnown(p.x) && isKnown(p.y) && isKnown(p.z); }

struct Line {
    zPoint3d64f point = {}, direction = {0, 0, 1};
    zPoint3d64f footOf(zPoint3d64f p) const { return point + dot(p - point, direction) * direction; }
};
struct Plane {
    zPoint3d64f normal = {0, 0, 1};
    z64f offset = 0;
    zPoint3d64f footOf(zPoint3d64f p) const { return p - (dot(p, normal) - offset) * normal; }
};

struct HostElements {
    bool hasPoint = false, hasLine = false, hasPlane = false;
    bool namesPlane = false; // valid or not
    zPoint3d64f point = {};
    Line line;
    Plane plane;

    explicit HostElements(RvoElement* element) {
        enum Kind { pointKind = 0, lineKind = 1, planeKind = 3 };
        RvoGlobalParams* params = RvoElement_GlobalParams(element);
        const auto first = [&](Kind kind) {
            z32s cursor = 0;
            return RvoGlobalParams_getNextFeature(params, kind, &cursor);
        };
        if (const RvoInputFeatureRecord* record = first(pointKind); record && isKnown(record->position)) {
            hasPoint = true;
            point = record->position;
        }
        if (const RvoInputFeatureRecord* record = first(lineKind);
            record && isKnown(record->position) && isKnown(record->direction)) {
            hasLine = true;
            line = {record->position, record->direction};
        }
        const RvoInputFeatureRecord* record = first(planeKind);
        namesPlane = record != nullptr;
        if (record && isKnown(record->direction) && isKnown(record->planeOffset) &&
            record->direction.z != 0) {
            hasPlane = true;
            const z64f sign = record->direction.z > 0 ? 1 : -1; // the other way round it is the same plane
            plane = {sign * record->direction, sign * record->planeOffset};
        }
    }
};

// The x axis lies along the line, the z axis as close to the world's as it can.
void alignToLine(RvoTransform3D& frame, const HostElements& given) {
    const zPoint3d64f u = given.line.direction;
    const zPoint3d64f z = {-u.x * u.z, -u.y * u.z, u.x * u.x + u.y * u.y};
    if (lengthOf(z) < negligible) return;
    const RvoTransform3D tilted = tiltedTo(normalized(z));
    frame = turned(tilted, along(tilted, u));
    moveTo(frame, given.line.footOf(given.point));
}

void alignToPlane(RvoTransform3D& frame, const HostElements& given) {
    const Plane& plane = given.plane;
    const RvoTransform3D tilted = tiltedTo(plane.normal);
    const Direction direction = given.hasLine ? along(tilted, given.line.direction) : alongWorldX(tilted);
    if (direction.length() < negligible) return;
    frame = turned(tilted, direction);
    zPoint3d64f origin = plane.footOf(given.point);
    if (given.hasLine) {
        const zPoint3d64f inPlane = cross(plane.normal, cross(given.line.direction, plane.normal));
        origin = Line{plane.footOf(given.line.point), normalized(inPlane)}.footOf(given.point);
    }
    moveTo(frame, origin);
}

}

zResult RvoElement_TransformUsingFeatures(RvoElement* element, RvoTransform3D* transform) {
    CHECK(element);
    if (!transform) return zFailure_BadArgument;
    const HostElements given(element);
    *transform = unitTransform;
    moveTo(*transform, given.point);
    if (given.hasLine && !given.namesPlane) alignToLine(*transform, given);
    if (given.hasPlane) alignToPlane(*transform, given);
    return 1;
}

zResult RvoElement_TransformUsingFeaturesNew(RvoElement* element, RvoTransform3D* transform, z32s reverseLine,
                                             z32s reversePlane) {
    CHECK(element);
    if (!transform) return zFailure_BadArgument;
    HostElements given(element);
    if (given.hasLine && reverseLine) given.line.direction = -given.line.direction;
    if (given.hasPlane && reversePlane) given.plane = {-given.plane.normal, -given.plane.offset};

    RvoTransform3D frame = given.hasPlane ? tiltedTo(given.plane.normal) : unitTransform;
    Direction direction = {1, 0};
    if (given.hasLine) {
        direction = along(frame, given.line.direction);
    } else if (given.hasPlane) {
        direction = alongWorldX(frame);
        if (!given.hasPoint && frame.r22 < 0) direction = {-direction.a, -direction.b};
    }
    *transform = turned(frame, direction);
    moveTo(*transform, given.hasPoint ? given.point : given.plane.offset * given.plane.normal);
    return 1;
}
