/*
 * Builds the vertices and planes of a regular column with a ball from the job's settings, then
 * corrects them with a measurement of the real body if there is one.
 * RvoPolygonSphere_CreateCalibTarget builds the nominal target first, because the correction looks
 * for each measured face near its nominal one. The corrected planes are then intersected to get
 * new vertices, and the ball goes back into the settings. If the ball or a face isn't found, the
 * nominal target is built again. The parameters must be set before anything is built.
 */
#include "Calibration/Bodies/RvoPolygonSphere.h"

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Calibration/Bodies/RvoCmmImport.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/JobMessages.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/Names/RvoCommand.h"

#include <numbers>

// The planes refer to the vertices by index, so the two lists must be rebuilt together. Both are
// in the outer frame of the pose.
struct RvoPolygonSphere : zObject {
    RvoGlobalParams* params = nullptr;
    RvoCoordinate pose;
    zText256 path = "";  // of the measured points
    z32s isMeasured = 0; // there is a file; then, the target is that of the file
    Owned<zArray1> Vertex;
    Owned<zArrayList> CmmPlanes;
};

DEFINE_CLASS(RvoPolygonSphere)

zResult RvoPolygonSphere_Construct(RvoPolygonSphere** target, zAlloc* allocator) {
    return construct(target, allocator, [](RvoPolygonSphere&) { return zResult(1); });
}

// Keeps the pointer without owning it, so the parameters must live as long as the target uses
// them. Null is accepted here, but then RvoPolygonSphere_CreateCalibTarget fails.
zResult RvoPolygonSphere_SetGlobalParams(RvoPolygonSphere* target, RvoGlobalParams* params) {
    CHECK(target);
    target->params = params;
    if (params && RvoGlobalParams_ProfileRecordingMode(params) == RvoCommand_AlignRingCube) {
        target->pose.A = target->pose.B = 90;
        target->pose.Mode = 0;
    }
    return 1;
}

// Replaces the pose, including the angles that RvoPolygonSphere_SetGlobalParams may have put
// there, so the order of the two calls matters.
DEFINE_SETTER(RvoPolygonSphere, ModelCoordinate, const RvoCoordinate*, pose);
DEFINE_GETTER(RvoPolygonSphere, UseCmmCorrection, z32s, isMeasured);
DEFINE_GETTER(RvoPolygonSphere, Vertex, zArray1*, Vertex);
DEFINE_GETTER(RvoPolygonSphere, CmmPlanes, zArrayList*, CmmPlanes);

// ---- the nominal target

namespace {

constexpr z32s ballCentreKey = 29, sidesKey = 56; // of the settings
constexpr z32s lowerEnd = 0, side = 1, upperEnd = 3;

// Corners lie at odd multiples of 180 / sides degrees: with 4 sides at 45, 135, 225 and 315. For
// the upper end the angle runs on past a full turn, which puts vertex i + sides straight above
// vertex i. The faces rely on that.
zResult buildVertices(RvoPolygonSphere* target, const RvoTransform3D& pose, z32s sides) {
    const auto [ball, radius, height] =
        RvoGlobalParams_CalibrationBody(target->params, RvoCalibrationBodyType_PolygonSphere);
    TRY(makeArray<zPoint3d64f>(target->Vertex, 2 * sides));
    const Items<zPoint3d64f> vertices = itemsOf<zPoint3d64f>(target->Vertex.get());
    for (z32s i = 0; i < 2 * sides; ++i) {
        const z64f angle = std::numbers::pi * (2 * i + 1) / sides;
        vertices[i] = pointToOuter(
            pose, {radius * std::cos(angle), radius * std::sin(angle), i < sides ? -height / 2 : height / 2});
    }
    return 1;
}

// The order of the corners decides the normal: counterclockwise as seen from outside makes it
// point outward. At least three corners are needed, and the vertices must exist already.
zResult addFace(RvoPolygonSphere* target, z32s mode, std::initializer_list<z32s> corners) {
    const Items<zPoint3d64f> vertices = itemsOf<zPoint3d64f>(target->Vertex.get());
    RvoCalibPlane face;
    face.mode = mode;
    face.planeIndex = z16s(zArrayList_Count(target->CmmPlanes));
    face.vertexCount = z16s(corners.size());
    std::copy(corners.begin(), corners.end(), face.vertexIndex);
    for (const z32s corner : corners) face.point += 1. / z64f(corners.size()) * vertices[corner];
    const z32s* const c = corners.begin();
    face.normal = normalized(cross(vertices[c[1]] - vertices[c[0]], vertices[c[2]] - vertices[c[0]]));
    return zArrayList_Add(target->CmmPlanes, &face);
}

// The order is fixed: both ends, the sides, then the ball, which correct expects to be last. Four
// sides give seven planes, with the ball at index 6.
zResult buildFaces(RvoPolygonSphere* target, const RvoTransform3D& pose, z32s sides) {
    TRY(makeList<RvoCalibPlane>(target->CmmPlanes));
    if (sides == 4) {
        // The lower end lists its corners backwards so that its normal points away from the
        // column.
        TRY(addFace(target, lowerEnd, {3, 2, 1, 0}));
        TRY(addFace(target, upperEnd, {4, 5, 6, 7}));
    } else if (sides == 5) {
        TRY(addFace(target, lowerEnd, {4, 3, 2, 1, 0}));
        TRY(addFace(target, upperEnd, {5, 6, 7, 8, 9}));
    } else {
        // Only six sides get here, since RvoPolygonSphere_CreateCalibTarget turns other numbers
        // away.
        TRY(addFace(target, lowerEnd, {5, 4, 3, 2, 1, 0}));
        TRY(addFace(target, upperEnd, {6, 7, 8, 9, 10, 11}));
    }
    for (z32s i = 0; i < sides; ++i) {
        const z32s next = (i + 1) % sides;
        // The last side wraps around: with 4 sides, side 3 has the corners 3, 0, 4 and 7.
        TRY(addFace(target, side, {i, next, next + sides, i + sides}));
    }
    RvoCalibPlane ball;
    ball.mode = RvoPlaneMode_Sphere;
    ball.planeIndex = z16s(zArrayList_Count(target->CmmPlanes));
    ball.point = pointToOuter(pose, RvoGlobalParams_CalibrationBody(target->params, ballCentreKey));
    ball.radius = RvoGlobalParams_CalibrationBody(target->params, RvoCalibrationBodyType_PolygonSphere).x;
    return zArrayList_Add(target->CmmPlanes, &ball);
}

// ---- the measured one

// Faces that were probed at a few points may pass for circles or ellipses.
bool isFlat(const RvoCmmItem& item) {
    return item.itemType == RvoItemType_Plane || item.itemType == RvoItemType_Circle ||
           item.itemType == RvoItemType_Ellipse;
}

// Of the flat items that are nearly parallel to the face and nearly in its plane, takes the one
// whose centre is closest. The limits scale with the ball: a radius of 10 allows an offset of 1
// from the plane and a distance of 100 between the centres. Null if none fits.
const RvoCmmItem* findFace(const RvoCalibPlane& face, Items<RvoCmmItem> items, z64f ballRadius) {
    const RvoCmmItem* found = nullptr;
    z64f closest = 10 * ballRadius;
    for (const RvoCmmItem& item : items) {
        const zPoint3d64f away = face.point - zPoint3d64f{item.coord.X, item.coord.Y, item.coord.Z};
        // 0.995 is the cosine of about 5.7 degrees. The sign is ignored, as a measured direction
        // may point into the body.
        if (!isFlat(item) || !(std::abs(dot(item.direction, face.normal)) > 0.995)) continue;
        if (std::abs(dot(away, item.direction)) >= ballRadius / 10 || lengthOf(away) >= closest) continue;
        found = &item;
        closest = lengthOf(away);
    }
    return found;
}

// All faces and the ball, or nothing.
bool correctFaces(Items<RvoCalibPlane> planes, Items<RvoCmmItem> items, z64f ballRadius) {
    const RvoCmmItem* ball = nullptr;
    // If there are several spheres, the last one counts.
    for (const RvoCmmItem& item : items)
        if (item.itemType == RvoItemType_Sphere) ball = &item;
    if (!ball) return false;
    for (RvoCalibPlane& plane : planes) {
        if (plane.mode == RvoPlaneMode_Sphere) {
            plane.point = {ball->coord.X, ball->coord.Y, ball->coord.Z};
            plane.radius = ball->dim.x / 2;
            continue;
        }
        const RvoCmmItem* const face = findFace(plane, items, ballRadius);
        if (!face) return false;
        // Turned to the side of the nominal normal, so that corrected normals still point outward.
        const zPoint3d64f normal =
            dot(face->direction, plane.normal) < 0 ? -face->direction : face->direction;
        const zPoint3d64f away = plane.point - zPoint3d64f{face->coord.X, face->coord.Y, face->coord.Z};
        // Moves the point only along the normal, onto the measured plane. With a normal along z, a
        // nominal height of 20 and a measured one of 20.3, it rises by 0.3 and keeps its x and y.
        plane.point += -dot(away, normal) * normal;
        plane.normal = normal;
    }
    return true;
}

// Where the faces around each vertex meet.
bool correctVertices(Items<zPoint3d64f> vertices, Items<RvoCalibPlane> planes) {
    for (z32s i = 0; i < vertices.count; ++i) {
        PointSums sums;
        for (const RvoCalibPlane& plane : planes)
            if (std::count(plane.vertexIndex, plane.vertexIndex + plane.vertexCount, i))
                sums.add(plane.normal, dot(plane.normal, plane.point));
        if (!sums.solve(&vertices[i])) return false;
    }
    return true;
}

// Expects the nominal vertices and planes in place and changes them there.
zResult correct(RvoPolygonSphere* target, const RvoTransform3D& pose, z32s sides) {
    // Cleared first and set again only at the end, so a target whose correction failed counts as
    // nominal, and later builds don't read the file again.
    target->isMeasured = 0;
    Owned<RvoCmmImport> import;
    TRY(RvoCmmImport_Construct(import.out(), nullptr));
    TRY(RvoCmmImport_SetGlobalParams(import, target->params));
    const RvoCoordinate machine; // the points lie in the frame of the pose
    TRY(RvoCmmImport_SetCmmCoordinate(import, &machine));
    TRY(RvoCmmImport_Run(import, target->path));
    const zArrayList* const items = RvoCmmImport_InputItems(import);
    if (!items)
        return RvoGlobalParams_SetErrorMessage(target->params, RvoMessageKind_Error, jobMessage::fewPlanes,
                                               10);

    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(target->CmmPlanes.get());
    RvoCalibPlane& ball = planes[planes.count - 1];
    // The vertices come second because they are computed from the corrected planes. The search
    // limits use the nominal radius, passed by value before the ball's plane changes.
    if (!correctFaces(planes, itemsOf<RvoCmmItem>(items), ball.radius) ||
        !correctVertices(itemsOf<zPoint3d64f>(target->Vertex.get()), planes)) {
        // Some planes may have been moved before the search failed, so both lists are rebuilt.
        // That isn't an error: the result is that of the nominal build.
        TRY(buildVertices(target, pose, sides));
        return buildFaces(target, pose, sides);
    }
    const zPoint3d64f centre = pointToInner(pose, ball.point); // the settings have it in the target's frame
    TRY(RvoGlobalParams_SetCalibrationBody(target->params, &centre, ballCentreKey));
    // This is the radius that buildFaces reads, so the next nominal build starts with the measured
    // ball.
    TRY(RvoGlobalParams_SetCalibrationBodyX(target->params, ball.radius,
                                            RvoCalibrationBodyType_PolygonSphere));
    target->isMeasured = 1;
    return RvoGlobalParams_SetUpdated(target->params, 1);
}

}

zResult RvoPolygonSphere_CreateCalibTarget(RvoPolygonSphere* target) {
    CHECK(target);
    if (!target->params) return zFailure_BadArgument;
    const z32s sides = RvoGlobalParams_CalibrationBodyInt(target->params, sidesKey);
    if (sides < 4 || sides > 6) return 0;
    // One transform serves the vertices, the ball and the correction, which keeps them in the same
    // frame.
    const RvoTransform3D pose = RvoGeomCommon_Transform3dWithMode(target->pose, z32u(target->pose.Mode));
    TRY(buildVertices(target, pose, sides));
    TRY(buildFaces(target, pose, sides));
    return target->isMeasured ? correct(target, pose, sides) : 1;
}

// A path without a file isn't an error by itself: the nominal target is built instead.
zResult voPolygonSphere_ImportCmmPoints(RvoPolygonSphere* target, const char* path) {
    CHECK(target);
    TRY(zStrCopy(target->path, sizeof target->path, path));
    target->isMeasured = zFile_Exists(target->path);
    return RvoPolygonSphere_CreateCalibTarget(target);
}
