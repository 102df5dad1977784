// The balls of a plate all look alike and stand in rows: moved on by one ball, a row fits nearly as well.
// What tells them apart is how they lie to each other. Two that were measured are laid onto any two of the
// plate that are as far apart, and where most of the others meet a ball as well, there the plate is. Of equal
// places the nearest counts.
#include "Calibration/Runs/BallMatch.h"

#include "Calibration/Bodies/RvoSphereArrayPlate.x.h"
#include "InfoManage/Job/CalibrationReport.h"
#include "Utilities/Fits/NormalEquations.h"

zResult readFaces(RvoSphereArrayPlate* plate, Buffer<BodyFace>& faces) {
    TRY(RvoSphereArrayPlate_CreateCalibrationPlanes(plate));
    const Items<RvoCalibPlane> planes = itemsOf<RvoCalibPlane>(RvoSphereArrayPlate_CalibrationPlanes(plate));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoSphereArrayPlate_VertexElemPoints(plate));
    faces.clear();
    const RvoSphereArrayPlateParams& size = plate->geometry.settings.Parameter;
    if (!plate->usesMeasured() && !(std::min({size.PlateSizeX, size.PlateSizeY, size.PlateSizeZ}) > 0))
        return 1;
    for (const RvoCalibPlane& plane : planes) {
        BodyFace face = {.middle = plane.point};
        if (plane.mode == RvoPlaneMode_Sphere) {
            face.radius = plane.radius;
        } else {
            zPoint3d64f corners[4];
            for (z32s i = 0; i < 4; ++i) {
                const z32s vertex = plane.vertexIndex[i];
                if (vertex < 0 || vertex >= vertices.count) return zFailure_BadArgument;
                corners[i] = toDouble(vertices[vertex]);
            }
            face.normal = plane.normal;
            face.setCorners(corners);
        }
        TRY(faces.append(face));
    }
    return 1;
}

void printFaces(RvoSphereArrayPlate* plate, const CalibrationReport& report) {
    report.print("\n\nElement Parameters From CMM Measurement\n\n\n");
    z32s i = 0;
    for (const RvoCalibPlane& face : itemsOf<RvoCalibPlane>(RvoSphereArrayPlate_CalibrationPlanes(plate))) {
        const zPoint3d64f &at = face.point, &normal = face.normal;
        if (face.mode == RvoPlaneMode_Sphere)
            report.print("CMM_Sphere\t%d\t%d\t%f\t%f\t%f\t%f\n", i, face.mode, at.x, at.y, at.z, face.radius);
        else if (face.mode >= 0)
            report.print("CMM_Plane\t%d\t%d\t%f\t%f\t%f\t%f\t%f\t%f\n", i, face.mode, at.x, at.y, at.z,
                         normal.x, normal.y, normal.z);
        ++i;
    }
}

namespace {

class BallSearch {
public:
    explicit BallSearch(std::span<const BodyFace> faces) : faces_(faces) {}

    Buffer<zPoint3d64f> seen; // where they are expected
    RvoTransform3D motion = unitTransform;

    z32s run() {
        for (const BodyFace& face : faces_) radius_ = std::max(radius_, face.radius);
        for (z64s a = 0; a < seen.size(); ++a)
            for (z64s b = a + 1; b < seen.size(); ++b)
                for (const BodyFace& from : faces_)
                    for (const BodyFace& to : faces_)
                        if (from.radius > 0 && to.radius > 0) lay(seen[a], seen[b], from.middle, to.middle);
        return hits_;
    }
    // The ball of the plate that lies nearest, or -1.
    z32s ballAt(const RvoTransform3D& moved, zPoint3d64f place, z64f reach) const {
        const zPoint3d64f at = pointToOuter(moved, place);
        z32s best = -1;
        for (z32s i = 0; i < z32s(faces_.size()); ++i) {
            const BodyFace& face = faces_[z64u(i)];
            const z64f distance = lengthOf(at - face.middle);
            if (face.radius > 0 && distance < reach) reach = distance, best = i;
        }
        return best;
    }
    z64f near() const { return 0.4 * radius_; } // middles of balls that look squeezed lie up to 1 mm off

private:
    void lay(zPoint3d64f a, zPoint3d64f b, zPoint3d64f from, zPoint3d64f to) {
        constexpr z64f widestTurn = 20 * radiansPerDegree;
        const zPoint3d64f along = b - a, wanted = to - from;
        const z64f length = lengthOf(wanted);
        if (!(length > radius_) || std::abs(lengthOf(along) - length) > near()) return;
        const zPoint3d64f axis = cross(along, wanted);
        const z64f angle = std::atan2(lengthOf(axis), dot(along, wanted));
        if (angle > widestTurn) return;
        RvoTransform3D laid =
            angle > 1e-9 ? RvoGeomCommon_RotationAroundAxis(normalized(axis), angle) : unitTransform;
        const zPoint3d64f shift = 0.5 * (from + to) - vectorToOuter(laid, 0.5 * (a + b));
        laid.tx = shift.x, laid.ty = shift.y, laid.tz = shift.z;
        if (hitsOf(laid, radius_) < hits_) return;
        for (z32s round = 0; round < 3; ++round) improve(laid);
        const z32s hits = hitsOf(laid, near());
        const z64f way = wayOf(laid);
        if (hits < hits_ || (hits == hits_ && way >= way_)) return;
        hits_ = hits, way_ = way, motion = laid;
    }
    z32s hitsOf(const RvoTransform3D& moved, z64f reach) const {
        z32s hits = 0;
        for (const zPoint3d64f& place : seen) hits += ballAt(moved, place, reach) >= 0;
        return hits;
    }
    z64f wayOf(const RvoTransform3D& moved) const {
        z64f way = 0;
        for (const zPoint3d64f& place : seen) way += lengthOf(pointToOuter(moved, place) - place);
        return way;
    }
    // A small shift and turn onto the balls that are met. What they don't tell stays as it is.
    void improve(RvoTransform3D& moved) const {
        LinearFit<6> fit;
        for (const zPoint3d64f& place : seen) {
            const z32s ball = ballAt(moved, place, radius_);
            if (ball < 0) continue;
            const zPoint3d64f at = pointToOuter(moved, place), miss = faces_[z64u(ball)].middle - at;
            for (const zPoint3d64f& way : {zPoint3d64f{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
                const zPoint3d64f lever = cross(at, way);
                fit.add({way.x, way.y, way.z, lever.x, lever.y, lever.z}, dot(way, miss));
            }
        }
        z64f step[6] = {};
        fit.solve(step, 1e-6);
        const zPoint3d64f turn = {step[3], step[4], step[5]};
        const z64f angle = lengthOf(turn);
        if (!(angle < 1) || !std::isfinite(step[0] + step[1] + step[2])) return;
        if (angle > 1e-12) moved = RvoGeomCommon_RotationAroundAxis(normalized(turn), angle) * moved;
        moved.tx += step[0], moved.ty += step[1], moved.tz += step[2];
    }

    std::span<const BodyFace> faces_;
    z64f radius_ = 0, way_ = 0;
    z32s hits_ = 0;
};

}

zResult matchBalls(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& start,
                   RvoTransform3D& motion, z32s& count) {
    constexpr z64f mostOfRadius = 0.15; // by which it may differ; balls look squeezed to sensors that lean
    count = 0;
    BallSearch search(faces);
    z64f radius = 0;
    for (const BodyFace& face : faces) radius = std::max(radius, face.radius);
    const auto isBall = [&](const RvoPlaneRecord& record) {
        return record.mode == RvoPlaneMode_Sphere && std::abs(record.radius - radius) < mostOfRadius * radius;
    };
    for (RvoPlaneRecord& record : scan.records()) {
        record.planeId = record.matchIndex = -1;
        if (isBall(record)) TRY(search.seen.append(pointToOuter(start, record.point)));
    }
    if (search.run() == 0) return 1;
    motion = search.motion;
    for (RvoPlaneRecord& record : scan.records()) {
        if (!isBall(record)) continue;
        record.planeId = record.matchIndex =
            z16s(search.ballAt(motion, pointToOuter(start, record.point), search.near()));
        count += record.planeId >= 0;
    }
    return 1;
}

z32s matchPlanes(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& toPlate,
                 z64f tolerance) {
    constexpr z64f leastReach = 20; // mm, over which the tolerance is felt as a tilt
    const z64f leastCosine = std::cos(std::atan(tolerance / leastReach));
    const RvoTransform3D toSensor = RvoGeomCommon_Affine_T(toPlate);
    z32s count = 0;
    for (RvoPlaneRecord& record : scan.records()) {
        if (record.mode == RvoPlaneMode_Sphere) continue;
        // Sensors that lean see faces askew: normals go the other way round.
        const zPoint3d64f normal = normalized(vectorToInner(toSensor, record.normal)),
                          place = pointToOuter(toPlate, record.point);
        record.planeId = record.matchIndex = -1;
        for (z32s i = 0; i < z32s(faces.size()); ++i) {
            const BodyFace& face = faces[z64u(i)];
            if (face.edges > 0 && dot(face.normal, normal) > leastCosine &&
                std::abs(face.heightOf(place)) < tolerance && face.distanceBeside(place) < tolerance)
                record.planeId = record.matchIndex = z16s(i);
        }
        count += record.planeId >= 0;
    }
    return count;
}
