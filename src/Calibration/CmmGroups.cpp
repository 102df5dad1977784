#include "Calibration/CmmGroups.x.h"

#include "Calibration/CalibrationBody.x.h"
#include "Utilities/RvoGeomMath.h"

zResult readCmmPoints(zTextFile* file, const RvoTransform3D& body, Buffer<CmmPoint>& points) {
    points.clear();
    zPoint3d32f read = {};
    z32s number = 0;
    while (zTextFile_Scanf(file, "%d,%f,%f,%f\n", &number, &read.x, &read.y, &read.z) >= 1)
        TRY(points.append({toFloat(pointToInner(body, toDouble(read))), number}));
    return 1;
}

namespace {

// With q counted from the mean of the points, the centre c of the sphere solves  sum(q q') c = sum(q |q|^2) /
// 2, and its squared radius is |c|^2 + the mean of |q|^2.
bool fitSphere(std::span<const zPoint3d64f> points, CmmFace& face) {
    z64f matrix[9] = {}, squares = 0;
    zPoint3d64f right = {};
    for (const zPoint3d64f& q : points) {
        const z64f products[] = {q.x * q.x, q.x * q.y, q.x * q.z, q.y * q.x, q.y * q.y,
                                 q.y * q.z, q.z * q.x, q.z * q.y, q.z * q.z};
        for (size_t i = 0; i < 9; ++i) matrix[i] += products[i];
        right += dot(q, q) / 2 * q;
        squares += dot(q, q);
    }
    z64f inverse[9];
    if (RvoGeomMath_Inverse3(matrix, inverse) != 1) return false;
    const auto row = [&](const z64f* r) { return r[0] * right.x + r[1] * right.y + r[2] * right.z; };
    const zPoint3d64f centre = {row(inverse), row(inverse + 3), row(inverse + 6)};
    face.kind = CmmFace::Sphere;
    face.centre += centre;
    face.radius = std::sqrt(dot(centre, centre) + squares / z64f(points.size()));
    return true;
}

}

CmmFace fitFace(std::span<const CmmPoint> points, z64f expectedRadius) {
    if (points.size() < 4) return {};
    CmmFace plane;
    for (const CmmPoint& point : points) plane.centre += 1 / z64f(points.size()) * toDouble(point.place);
    Buffer<zPoint3d64f> around;
    if (around.reserve(z64s(points.size())) != 1) return {};
    for (const CmmPoint& point : points) around.append(toDouble(point.place) - plane.centre);
    const std::span<const zPoint3d64f> offsets(around.data(), points.size());

    CmmFace sphere = plane;
    if (fitSphere(offsets, sphere) && std::abs(sphere.radius - expectedRadius) < 0.1 * expectedRadius)
        return sphere;
    if (!fitNormal(offsets, &plane.normal)) return {};
    if (dot(plane.normal, plane.centre) < 0) plane.normal = -plane.normal;
    plane.kind = CmmFace::Plane;
    return plane;
}
