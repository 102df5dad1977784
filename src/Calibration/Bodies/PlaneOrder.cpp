// Each measured record is given the nearest face that looks the same way. What then remains between them
// tells where the body really lies; after some rounds both agree.
#include "Calibration/Bodies/PlaneOrder.x.h"

#include "Utilities/Fits/NormalEquations.h"

zResult PlacedBody::place(const zArrayList* bodyPlanes, const zArrayList* bodyVertices,
                          const RvoTransform3D& first, const RvoTransform3D& second) {
    const RvoTransform3D pose = RvoGeomCommon_Matrix_AxB(second, first);
    TRY(makeList<RvoCalibPlane>(planes));
    TRY(makeList<zPoint3d32f>(vertices));
    for (RvoCalibPlane plane : itemsOf<RvoCalibPlane>(bodyPlanes)) {
        plane.point = pointToOuter(pose, plane.point);
        plane.normal = plane.mode == RvoPlaneMode_Sphere ? zPoint3d64f{} : vectorToOuter(pose, plane.normal);
        TRY(zArrayList_Add(planes, &plane));
    }
    for (const zPoint3d32f& vertex : itemsOf<zPoint3d32f>(bodyVertices))
        TRY(addPoint(vertices, pointToOuter(pose, toDouble(vertex))));
    return 1;
}

// From a face with its edges: a sensor may see any part of it.
z64f PlaneOrder::distanceTo(const RvoCalibPlane& face, zPoint3d64f point) const {
    const zPoint3d64f away = point - face.point;
    if (face.mode == RvoPlaneMode_Sphere) return lengthOf(away);
    const z64f above = dot(away, face.normal);
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(body.vertices.get());
    z64f beside = 0;
    for (z32s i = 0; i < 4; ++i) {
        const z32s a = face.vertexIndex[i], b = face.vertexIndex[(i + 1) % 4];
        if (std::min(a, b) < 0 || std::max(a, b) >= vertices.count) return lengthOf(away);
        const zPoint3d64f from = toDouble(vertices[a]);
        const zPoint3d64f outwards = normalized(cross(toDouble(vertices[b]) - from, face.normal));
        beside = std::max(beside, dot(point - from, outwards));
    }
    return std::hypot(above, beside);
}

namespace {

void moveTo(RvoTransform3D& transform, zPoint3d64f origin) {
    transform.tx = origin.x;
    transform.ty = origin.y;
    transform.tz = origin.z;
}

}

PlaneOrder::Match PlaneOrder::find(const RvoCalibPlane& record, z64f limit) const {
    constexpr z64f leastCosine = 0.97; // 14 degrees: by how much the measured body may be turned at first
    const Items<RvoCalibPlane> faces = itemsOf<RvoCalibPlane>(body.planes.get());
    const bool isSphere = record.mode == RvoPlaneMode_Sphere;
    const zPoint3d64f point = pointToInner(motion, record.point),
                      normal = vectorToInner(motion, record.normal);
    Match best = {-1, limit};
    for (z32s i = 0; i < faces.count; ++i) {
        if ((faces[i].mode == RvoPlaneMode_Sphere) != isSphere) continue;
        if (!isSphere && !(dot(faces[i].normal, normal) > leastCosine)) continue;
        const z64f distance = distanceTo(faces[i], point);
        if (distance < best.distance) best = {i, distance};
    }
    return best;
}

// A small step towards the measured body: a shift, and a turn about its middle.
void PlaneOrder::improve(zPoint3d64f middle, z64f limit, bool withTurn) {
    const Items<RvoCalibPlane> faces = itemsOf<RvoCalibPlane>(body.planes.get());
    const zPoint3d64f centre = pointToOuter(motion, middle);
    LinearFit<6> fit(withTurn ? 6 : 3);
    for (const RvoCalibPlane& record : measured) {
        const Match match = record.mode < 0 ? Match{} : find(record, limit);
        if (match.face < 0) continue;
        const zPoint3d64f arm = record.point - centre;
        const zPoint3d64f away = record.point - pointToOuter(motion, faces[match.face].point);
        const z64f weight =
            1 / (1 + match.distance * match.distance / (reach * reach)); // some belong to no face
        const auto addAlong = [&](zPoint3d64f way) {
            const zPoint3d64f turn = cross(arm, way);
            fit.add({way.x, way.y, way.z, turn.x, turn.y, turn.z}, dot(way, away), weight);
        };
        if (record.mode == RvoPlaneMode_Sphere)
            for (const zPoint3d64f& axis : {zPoint3d64f{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) addAlong(axis);
        else
            addAlong(vectorToOuter(motion, faces[match.face].normal));
    }
    z64f step[6] = {};
    fit.solve(step, 1e-6); // what no record tells about stays as it is
    const zPoint3d64f shift = {step[0], step[1], step[2]}, turn = {step[3], step[4], step[5]};
    const z64f angle = std::min(lengthOf(turn), 0.05);
    if (!std::isfinite(lengthOf(shift) + lengthOf(turn))) return;
    const RvoTransform3D rotation =
        angle > 0 ? RvoGeomCommon_RotationAroundAxis(normalized(turn), angle) : unitTransform;
    motion = rotation * motion;
    moveTo(motion, centre + shift - vectorToOuter(motion, middle));
}

z32s PlaneOrder::run() {
    const Items<RvoCalibPlane> faces = itemsOf<RvoCalibPlane>(body.planes.get());
    if (faces.count == 0) return 0;
    zPoint3d64f middle = {};
    for (const RvoCalibPlane& face : faces) middle += 1. / z64f(faces.count) * face.point;
    motion = unitTransform;
    moveTo(motion, offset);
    constexpr z32s rounds = 30, leastForTurn = 8; // few records fit any turn
    for (z32s round = 0; round < rounds; ++round)
        improve(middle, round < rounds / 2 ? 1e9 : 4 * reach,
                measured.count >= leastForTurn && round >= rounds / 5);
    offset = pointToOuter(motion, middle) - middle;

    for (RvoCalibPlane& face : faces) face.matchIndex = -1;
    z32s count = 0;
    for (z32s i = 0; i < measured.count; ++i) {
        RvoCalibPlane& record = measured[i];
        const Match match = record.mode >= 0 ? find(record, reach) : Match{};
        record.planeIndex = record.matchIndex = z16s(match.face);
        record.matchWeight = match.distance;
        if (match.face < 0) continue;
        ++count;
        // The largest piece stands for a face that was measured in several.
        RvoCalibPlane& face = faces[match.face];
        if (face.matchIndex < 0 || measured[face.matchIndex].regionSize < record.regionSize)
            face.matchIndex = z16s(i);
    }
    return count;
}
