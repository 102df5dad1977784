#include "Calibration/CmmGroups.x.h"

#include "Calibration/CalibrationBody.x.h"

zResult readCmmPoints(zTextFile* file, const RvoTransform3D& body, Buffer<CmmPoint>& points) {
    points.clear();
    zPoint3d32f read = {};
    z32s number = 0;
    while (zTextFile_Scanf(file, "%d,%f,%f,%f\n", &number, &read.x, &read.y, &read.z) >= 1)
        TRY(points.append({toFloat(pointToInner(body, toDouble(read))), number}));
    return 1;
}

zResult keepPlaces(Owned<zArrayList>& places, const Buffer<CmmPoint>& points) {
    TRY(makeList<zPoint3d32f>(places, points.size()));
    for (const CmmPoint& point : points) TRY(zArrayList_Add(places, &point.place));
    return 1;
}

namespace {

// With points q counted from their mean, the sphere's centre c solves  2 q c = |q|^2 + a constant, and its
// squared radius is |c|^2 + the mean of |q|^2.
bool fitSphere(std::span<const zPoint3d64f> points, CmmFace& face) {
    PointSums sums;
    z64f squares = 0;
    for (const zPoint3d64f& q : points) {
        sums.add(q, dot(q, q) / 2);
        squares += dot(q, q);
    }
    zPoint3d64f centre;
    if (!sums.solve(&centre)) return false;
    face.kind = CmmFace::Sphere;
    face.centre += centre;
    face.radius = std::sqrt(dot(centre, centre) + squares / z64f(points.size()));
    return true;
}

}

CmmFace fitFace(std::span<const CmmPoint> points, z64f expectedRadius) {
    if (points.size() < 3) return {};
    CmmFace plane;
    for (const CmmPoint& point : points) plane.centre += 1 / z64f(points.size()) * toDouble(point.place);
    Buffer<zPoint3d64f> around;
    if (around.reserve(z64s(points.size())) != 1) return {};
    for (const CmmPoint& point : points) around.append(toDouble(point.place) - plane.centre);
    const std::span<const zPoint3d64f> offsets(around.data(), points.size());

    CmmFace sphere = plane;
    if (expectedRadius > 0 && fitSphere(offsets, sphere) &&
        std::abs(sphere.radius - expectedRadius) < 0.1 * expectedRadius)
        return sphere;
    if (!fitNormal(offsets, &plane.normal)) return {};
    if (dot(plane.normal, plane.centre) < 0) plane.normal = -plane.normal;
    plane.kind = CmmFace::Plane;
    return plane;
}
