// Each measured record is given the nearest face that looks the same way. What then remains between them
// tells where the body really lies; after some rounds both agree.
#include "Calibration/PlaneOrder.x.h"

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

PlaneOrder::Match PlaneOrder::find(const RvoCalibPlane& record, z64f limit) const {
    constexpr z64f leastCosine = 0.97;
    const Items<RvoCalibPlane> faces = itemsOf<RvoCalibPlane>(body.planes.get());
    const bool isSphere = record.mode == RvoPlaneMode_Sphere;
    Match best = {-1, limit};
    for (z32s i = 0; i < faces.count; ++i) {
        if ((faces[i].mode == RvoPlaneMode_Sphere) != isSphere) continue;
        if (!isSphere && !(dot(faces[i].normal, record.normal) > leastCosine)) continue;
        const z64f distance = distanceTo(faces[i], record.point - offset);
        if (distance < best.distance) best = {i, distance};
    }
    return best;
}

z32s PlaneOrder::run() {
    const Items<RvoCalibPlane> faces = itemsOf<RvoCalibPlane>(body.planes.get());
    constexpr z32s rounds = 20;
    const zPoint3d64f start = offset, axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (z32s round = 0; round < rounds; ++round) {
        PointSums sums;
        // Directions that no record tells about stay as they are.
        for (const zPoint3d64f& axis : axes) sums.add(1e-3 * axis, 1e-3 * dot(axis, offset));
        for (const RvoCalibPlane& record : measured) {
            if (record.mode < 0) continue;
            const Match match = find(record, round < rounds / 2 ? 1e9 : 4 * reach);
            if (match.face < 0) continue;
            const zPoint3d64f away = record.point - faces[match.face].point;
            if (record.mode == RvoPlaneMode_Sphere)
                for (const zPoint3d64f& axis : axes) sums.add(axis, dot(axis, away));
            else
                sums.add(faces[match.face].normal, dot(faces[match.face].normal, away));
        }
        if (!sums.solve(&offset)) break;
    }

    z32s count = 0;
    for (const RvoCalibPlane& record : measured) count += record.mode >= 0 && find(record, reach).face >= 0;
    if (count == 0) {
        offset = start;
        return 0;
    }
    for (RvoCalibPlane& face : faces) face.matchIndex = -1;
    for (z32s i = 0; i < measured.count; ++i) {
        RvoCalibPlane& record = measured[i];
        const Match match = record.mode >= 0 ? find(record, reach) : Match{};
        record.planeIndex = record.matchIndex = z16s(match.face);
        record.matchWeight = match.distance;
        if (match.face < 0) continue;
        // The largest piece stands for a face that was measured in several.
        RvoCalibPlane& face = faces[match.face];
        if (face.matchIndex < 0 || measured[face.matchIndex].regionSize < record.regionSize)
            face.matchIndex = z16s(i);
    }
    return count;
}
