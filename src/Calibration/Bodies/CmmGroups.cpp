#include "Calibration/Bodies/CmmGroups.x.h"

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Platform/Class.h"

zResult readCmmPoints(zTextFile* file, const RvoTransform3D& body, Buffer<CmmPoint>& points) {
    points.clear();
    zPoint3d32f read = {};
    z32s number = 0;
    while (zTextFile_Scanf(file, "%d,%f,%f,%f\n", &number, &read.x, &read.y, &read.z) >= 1)
        TRY(points.append({toFloat(pointToInner(body, toDouble(read))), number}));
    return 1;
}

zResult printCorner(zTextFile* file, z32s number, zPoint3d32f place, Items<zPoint3d32f> nominal,
                    zPoint3d64f offset) {
    const zPoint3d64f p = toDouble(place);
    if (number < 0) return zTextFile_Printf(file, "-;%9.4f;%9.4f;%9.4f;-;-;-;-;-;-\n", p.x, p.y, p.z);
    const zPoint3d64f n = toDouble(nominal[number]), rest = p - n - offset;
    return zTextFile_Printf(
        file, "%d;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f;%9.4f\n", number, p.x,
        p.y, p.z, n.x, n.y, n.z, rest.x, rest.y, rest.z, offset.x, offset.y, offset.z);
}

zResult keepPlaces(Owned<zArrayList>& places, const Buffer<CmmPoint>& points) {
    TRY(makeList<zPoint3d32f>(places, points.size()));
    for (const CmmPoint& point : points) TRY(zArrayList_Add(places, &point.place));
    return 1;
}

zResult fitFace(std::span<const CmmPoint> points, CmmFace& face, z64f expectedRadius) {
    face = {};
    if (points.size() < 3) return 1;
    CmmFace plane;
    for (const CmmPoint& point : points) plane.centre += 1 / z64f(points.size()) * toDouble(point.place);
    Buffer<zPoint3d64f> around;
    TRY(around.reserve(z64s(points.size())));
    for (const CmmPoint& point : points) around.appendReserved(toDouble(point.place) - plane.centre);
    const std::span<const zPoint3d64f> offsets(around.data(), points.size());

    CmmFace sphere = plane;
    zPoint3d64f toCentre;
    if (expectedRadius > 0 && fitSphere(offsets, &toCentre, &sphere.radius) &&
        std::abs(sphere.radius - expectedRadius) < 0.1 * expectedRadius) {
        sphere.kind = CmmFace::Sphere;
        sphere.centre += toCentre;
        face = sphere;
        return 1;
    }
    if (!fitNormal(offsets, &plane.normal)) return 1;
    if (dot(plane.normal, plane.centre) < 0) plane.normal = -plane.normal;
    plane.kind = CmmFace::Plane;
    face = plane;
    return 1;
}
