#include "InfoManage/Items/ConstructedPlane.h"

#include "Platform/Class.h"

namespace {

// Sine of 2 degrees. Where elements lie closer, noise alone would tell a direction across both.
constexpr z64f parallel = 0.035;

struct Element {
    zPoint3d64f point, axis;
    z64f radius;
};

// The elements by their kind. Whatever isn't a plane, a line or a sphere counts with its centre.
struct Elements {
    Element planes[2], lines[2], points[2], sphere;
    z32s planeCount = 0, lineCount = 0, pointCount = 0, sphereCount = 0;
    bool isTooMany = false;

    Elements(const PlaneSource* sources, z64s count) {
        const auto keep = [this](Element(&list)[2], z32s& number, const Element& element) {
            if (number < 2)
                list[number++] = element;
            else
                isTooMany = true;
        };
        for (z64s i = 0; i < count; ++i) {
            const RvoTransform3D frame = RvoGeomCommon_Transform3d(sources[i].place);
            const Element element = {originOf(frame), axisZ(frame), sources[i].diameter / 2};
            if (sources[i].type == RvoItemType_Plane)
                keep(planes, planeCount, element);
            else if (sources[i].type == RvoItemType_Line || sources[i].type == RvoItemType_Cylinder)
                keep(lines, lineCount, element);
            else if (sources[i].type == RvoItemType_Sphere && sphereCount++ == 0)
                sphere = element;
            else
                keep(points, pointCount, element);
        }
    }
    bool are(z32s planesWanted, z32s linesWanted, z32s pointsWanted, z32s spheresWanted = 0) const {
        return !isTooMany && planeCount == planesWanted && lineCount == linesWanted &&
               pointCount == pointsWanted && sphereCount == spheresWanted;
    }
};

// Of the two planes that lie between both, the one that shows them as each other's mirror images. Between
// parallel planes there is only one: noise alone would tell the other.
Element planeBetween(const Element& a, const Element& b) {
    const bool isParallel = lengthOf(cross(a.axis, b.axis)) < parallel;
    const bool isAlike = dot(a.axis, b.axis) > 0;
    const zPoint3d64f middle = 0.5 * (a.point + b.point);
    Element best = {};
    z64f least = HUGE_VAL;
    for (const z64f sign : {1., -1.}) {
        const zPoint3d64f sum = a.axis + sign * b.axis;
        const z64f length = lengthOf(sum), distance = dot(a.axis, a.point) + sign * dot(b.axis, b.point);
        if (!(length > 0) || (isParallel && isAlike != (sign > 0))) continue;
        const zPoint3d64f normal = 1 / length * sum;
        const auto above = [&](zPoint3d64f p) { return dot(normal, p) - distance / length; };
        const z64f off = lengthOf(a.point - 2 * above(a.point) * normal - b.point);
        if (off < least) least = off, best = {middle - above(middle) * normal, normal, 0};
    }
    return best;
}

}

bool constructPlane(z32s command, const PlaneSource* sources, z64s count, RvoCoordinate& plane) {
    const Elements e(sources, count);
    const zPoint3d64f between = e.points[1].point - e.points[0].point;
    Element found = e.points[0];
    switch (command) {
    case RvoCommand_PlaneTangentToSphere: // where the point, or the plane's normal, meets the sphere
        if (!e.are(0, 0, 1, 1) && !e.are(1, 0, 0, 1)) return false;
        found.axis = e.planeCount ? e.planes[0].axis : e.points[0].point - e.sphere.point;
        if (!(lengthOf(found.axis) > 0)) return false;
        found.point = e.sphere.point + e.sphere.radius * normalized(found.axis);
        break;
    case RvoCommand_PlanePointParallelToPlane:
        if (!e.are(1, 0, 1)) return false;
        found.axis = e.planes[0].axis;
        break;
    case RvoCommand_PlanePointNormalToPlane: // and through another point, or along a line
        if (!e.are(1, 0, 2) && !e.are(1, 1, 1)) return false;
        found.axis = cross(e.planes[0].axis, e.lineCount ? e.lines[0].axis : normalized(between));
        break;
    case RvoCommand_PlanePointParallelToLine: // and through another point, or the line itself
        if (!e.are(0, 1, 2) && !e.are(0, 1, 1)) return false;
        found.axis = cross(e.lines[0].axis, e.pointCount == 2 ? normalized(between)
                                                              : normalized(e.lines[0].point - found.point));
        break;
    case RvoCommand_PlaneSymmetry:
        if (!e.are(2, 0, 0)) return false;
        found = planeBetween(e.planes[0], e.planes[1]);
        break;
    case RvoCommand_PlaneLineParallelToLine:
        if (!e.are(0, 2, 0)) return false;
        found = {e.lines[0].point, cross(e.lines[0].axis, e.lines[1].axis), 0};
        break;
    default:
        return false;
    }
    if (!(lengthOf(found.axis) > parallel)) return false;
    const zPoint3d64f normal = normalized(found.axis);
    plane = {.X = found.point.x, .Y = found.point.y, .Z = found.point.z};
    RvoGeomCommon_AngleFromNormal(&plane.A, &plane.B, normal);
    return true;
}
