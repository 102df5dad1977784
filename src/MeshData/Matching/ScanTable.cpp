#include "MeshData/Matching/ScanTable.x.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "Utilities/PlaneFit.h"
#include "Utilities/SeededRandom.h"

#include <algorithm>

namespace {

constexpr z64s fewest = 100;     // points
constexpr z64f mostBelow = 0.02; // of all points: strays

zResult samplePlaces(RvoGeomBcd* mesh, Buffer<SurfacePoint>& points) {
    constexpr z64s most = 2000;
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), z64u(vertices.count));
    const z64s count = std::min(most, normals.count);
    for (z64s i = 0; i < count; ++i) {
        const z64s vertex = normals.count * i / count;
        const zPoint3d64f normal = toDouble(normals[vertex]);
        if (dot(normal, normal) > 0.5) // else no facet holds it
            TRY(points.append({vertices[vertex], normals[vertex]}));
    }
    return 1;
}

}

bool ScanTable::isOn(const SurfacePoint& p) const {
    constexpr z64f leastLike = 0.8;
    return std::abs(dot(normal_, toDouble(p.point) - centre_)) < thickness_ &&
           dot(normal_, toDouble(p.normal)) > leastLike;
}

z64s ScanTable::countBelow(const Buffer<SurfacePoint>& points) const {
    return std::ranges::count_if(
        points, [&](const SurfacePoint& p) { return heightOf(toDouble(p.point)) < -2 * thickness_; });
}

// The plane through three points that most others lie on, and hardly any below: the part may be larger than
// what is seen of the table. Returns how many lie on it.
z64s ScanTable::guess(const Buffer<SurfacePoint>& points) {
    constexpr z64u tries = 1000;
    zPoint3d64f centre = {}, normal = {};
    z64s count = 0;
    for (z64u i = 0; i < tries; ++i) {
        const auto chosen = [&](z64u corner) -> const SurfacePoint& {
            return points[std::min(z64s(randomAt(3, 3 * i + corner) * z64f(points.size())),
                                   points.size() - 1)];
        };
        centre_ = toDouble(chosen(0).point);
        const zPoint3d64f across =
            cross(toDouble(chosen(1).point) - centre_, toDouble(chosen(2).point) - centre_);
        if (!(lengthOf(across) > 0)) continue;
        normal_ = normalized(across);
        if (dot(normal_, toDouble(chosen(0).normal)) < 0) normal_ = -normal_;
        const z64s on = std::ranges::count_if(points, [&](const SurfacePoint& p) { return isOn(p); });
        if (on > count && z64f(countBelow(points)) <= mostBelow * z64f(points.size()))
            count = on, centre = centre_, normal = normal_;
    }
    centre_ = centre, normal_ = normal;
    return count;
}

// From one end to the other, but for single points: they may be strays.
zResult ScanTable::measureLength(const Buffer<SurfacePoint>& points, z64f& length) const {
    struct Place {
        z64f distance;
        zPoint3d64f point;
    };
    Buffer<Place> places;
    zPoint3d64f end = centre_;
    for (z32s i = 0; i < 2; ++i) {
        places.clear();
        for (const SurfacePoint& p : points)
            if (isOn(p)) TRY(places.append({lengthOf(toDouble(p.point) - end), toDouble(p.point)}));
        if (places.empty()) return 1;
        Place* const far = places.begin() + places.size() * 199 / 200;
        std::nth_element(places.begin(), far, places.end(),
                         [](const Place& a, const Place& b) { return a.distance < b.distance; });
        end = far->point;
        length = far->distance;
    }
    return 1;
}

zResult ScanTable::find(RvoGeomBcd* mesh, z64f size) {
    constexpr z64f thickness = 0.01, farther = 1.03, leastAbove = 0.02;
    constexpr z32s rounds = 3;
    isFound_ = false;
    thickness_ = thickness * size;
    Buffer<SurfacePoint> points;
    TRY(samplePlaces(mesh, points));
    if (points.size() < fewest || guess(points) < fewest) return 1;
    for (z32s round = 0; round < rounds; ++round) {
        const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(normal_.x, normal_.y, normal_.z);
        PlaneSums sums;
        for (const SurfacePoint& p : points)
            if (isOn(p)) sums.add(vectorToInner(tilt, toDouble(p.point) - centre_));
        FittedPlane fitted;
        if (sums.count < fewest || !sums.solve({}, &fitted)) return 1;
        centre_ += vectorToOuter(tilt, fitted.centre);
        normal_ = vectorToOuter(tilt, normalized({-fitted.slopeX, -fitted.slopeY, 1}));
    }

    const z64s above = std::ranges::count_if(
        points, [&](const SurfacePoint& p) { return heightOf(toDouble(p.point)) > 2 * thickness_; });
    z64f length = 0;
    TRY(measureLength(points, length));
    const z64f all = z64f(points.size());
    isFound_ = length > 2 * farther * size && z64f(countBelow(points)) <= mostBelow * all &&
               z64f(above) >= leastAbove * all;
    return 1;
}

zResult ScanTable::removeFrom(Buffer<SurfacePoint>& points) const {
    const SurfacePoint* const end = std::remove_if(
        points.begin(), points.end(), [&](const SurfacePoint& p) { return has(toDouble(p.point)); });
    return points.resize(end - points.begin());
}
