// A sphere plate as sensors see it: which of its faces and spheres they have measured, and where it lies.
#include "Calibration/Bodies/RvoSphereArrayPlate.x.h"

#include "Utilities/Drawing/RvoGeomDraw.h"
#include "Utilities/Drawing/RvoGeomFacet.h"

zResult RvoSphereArrayPlate_TransformLocalPlane(RvoSphereArrayPlate* body, const RvoTransform3D* frame,
                                                const RvoTransform3D* sensor) {
    CHECK(body);
    if (!frame || !sensor) return zFailure_BadArgument;
    TRY(RvoSphereArrayPlate_CreateCalibrationPlanes(body));
    return body->seen.place(body->geometry.CalibrationPlanes, RvoSphereArrayPlate_VertexElemPoints(body),
                            *frame, *sensor);
}

zResult RvoSphereArrayPlate_OrderPlaneIndex(RvoSphereArrayPlate* body, zArrayList* measured, z32s, z32s,
                                            const RvoTransform3D* frame, const RvoTransform3D* sensor) {
    CHECK(body, measured);
    TRY(RvoSphereArrayPlate_TransformLocalPlane(body, frame, sensor));
    body->measured = measured;
    const Items<RvoCalibPlane> records = itemsOf<RvoCalibPlane>(measured);
    PlaneOrder order = {body->seen, records, body->geometry.settings.Parameter.SphereRadius / 3,
                        body->seenOffset};
    const z32s count = order.run();
    // Three of them place the body.
    if (count < 3) {
        for (RvoCalibPlane& record : records) record.planeIndex = -1;
        return 0;
    }
    body->seenOffset = order.offset;

    const Items<RvoCalibPlane> seen = itemsOf<RvoCalibPlane>(body->seen.planes.get());
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(body->geometry.CalibrationPlanes.get());
    for (RvoCalibPlane& record : records)
        if (record.planeIndex < 0 && record.mode != RvoPlaneMode_Sphere) record.mode = -1;
    for (z64s i = 0; i < std::min(seen.count, planes.count); ++i) {
        planes[i].matchIndex = seen[i].matchIndex;
        if (seen[i].mode == RvoPlaneMode_Sphere && seen[i].matchIndex >= 0)
            planes[i].normal = records[seen[i].matchIndex].point; // where hosts look for it
    }
    return 1;
}

zPoint3d64f RvoSphereArrayPlate_CalibPlaneWithFixedSideOffset(RvoSphereArrayPlate*, z32s, z32s) { return {}; }

// ---- where the spheres lie

namespace {

// Calls use(measured centre, expected centre) for each sphere that was measured, and returns their number.
template <class Use> z32s forEachSphere(RvoSphereArrayPlate* body, Use&& use) {
    const Items<RvoCalibPlane> seen = itemsOf<RvoCalibPlane>(body->seen.planes.get());
    z32s count = 0;
    for (const RvoCalibPlane& record : itemsOf<RvoCalibPlane>(body->measured)) {
        if (record.mode != RvoPlaneMode_Sphere || record.planeIndex < 0 || record.planeIndex >= seen.count)
            continue;
        use(record.point, seen[record.planeIndex].point);
        ++count;
    }
    return count;
}

}

zPoint3d64f RvoSphereArrayPlate_CenterOffset(RvoSphereArrayPlate* body) {
    CHECK(body);
    zPoint3d64f sum = {};
    const z32s count =
        forEachSphere(body, [&](zPoint3d64f measured, zPoint3d64f expected) { sum += expected - measured; });
    return count >= 3 ? 1. / count * sum : zPoint3d64f{};
}

zResult RvoSphereArrayPlate_Transform(RvoSphereArrayPlate* body, RvoTransform3D* transform) {
    CHECK(body);
    if (!transform) return zFailure_BadArgument;
    Owned<zArrayList> measured, expected;
    TRY(makeList<zPoint3d64f>(measured));
    TRY(makeList<zPoint3d64f>(expected));
    const z32s count = forEachSphere(body, [&](zPoint3d64f from, zPoint3d64f to) {
        zArrayList_Add(measured, &from);
        zArrayList_Add(expected, &to);
    });
    if (count < 3 || zArrayList_Count(expected) != count) return 0;
    return RvoGeomCommon_TransformMatrixFromPoints(transform, expected, measured);
}

// ---- the picture

zResult RvoSphereArrayPlate_DrawLocalHeightMap(RvoSphereArrayPlate* body, z32s sizeX, z32s sizeY,
                                               const z64f* scale, z32s invalidValue, z32s,
                                               z32s keepHeightMap) {
    CHECK(body);
    if (!body->seen.planes) return 1;
    if (!scale || sizeX < 1 || sizeY < 1 || !(scale[0] > 0) || !(scale[1] > 0) || !(scale[2] > 0))
        return zFailure_BadArgument;
    TRY(makeMap<z32s>(body->LocalHeightMap, sizeY, sizeX));
    TRY(makeMap<z16s>(body->LocalMaskMap, sizeY, sizeX));
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(body->seen.planes.get());
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(body->seen.vertices.get());
    for (z32s i = 0; i < planes.count; ++i) {
        const RvoCalibPlane& plane = planes[i];
        const z16s label = z16s(i + 1);
        if (plane.mode == RvoPlaneMode_Sphere) {
            const zPoint3d64f centre = plane.point + body->seenOffset, steps = {scale[0], scale[1], scale[2]};
            TRY(RvoGeomCommon_DrawHeightSphereSurface(body->LocalHeightMap, body->LocalMaskMap, &centre,
                                                      plane.radius, &steps, label));
            continue;
        }
        zPoint3d32f corners[4];
        for (z32s k = 0; k < 4; ++k) {
            const z32s vertex = plane.vertexIndex[k];
            if (vertex < 0 || vertex >= vertices.count) return zFailure_BadArgument;
            const zPoint3d64f place = toDouble(vertices[vertex]) + body->seenOffset;
            corners[k] =
                toFloat({place.x / scale[0] + sizeX / 2, place.y / scale[1] + sizeY / 2, place.z / scale[2]});
        }
        TRY(RvoGeomCommon_DrawHeightRect(body->LocalHeightMap, body->LocalMaskMap, corners, label));
    }

    const Items<z32s> heights = itemsOf<z32s>(body->LocalHeightMap.get());
    const Items<z16s> labels = itemsOf<z16s>(body->LocalMaskMap.get());
    for (z64s i = 0; i < labels.count; ++i) {
        if (labels[i] < 1) heights[i] = invalidValue;
        labels[i] = z16s(std::max<z16s>(labels[i], 0) - 1);
    }
    if (!keepHeightMap) body->LocalHeightMap.reset();
    return 1;
}

DEFINE_GETTER(RvoSphereArrayPlate, LocalHeightMap, zArray2*, LocalHeightMap);

zArray2* RvoSphereArrayPlate_LocalMaskMap(RvoSphereArrayPlate* body, z32s take) {
    CHECK(body);
    return take ? body->LocalMaskMap.release() : body->LocalMaskMap.get();
}
