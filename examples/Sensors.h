// What sensors see of a body that they look at from several sides, for the examples that need that.
#pragma once
#include "Example.h"

#include <algorithm>
#include <numbers>
#include <string>

// ---- poses: they map the places that a sensor shows to those of the body

inline RvoTransform3D operator*(const RvoTransform3D& a, const RvoTransform3D& b) {
    return RvoGeomCommon_Matrix_AxB(&a, &b);
}
inline RvoTransform3D inverse(const RvoTransform3D& pose) { return RvoGeomCommon_Matrix_T(&pose); }
inline zPoint3d64f placeOf(const RvoTransform3D& pose, zPoint3d64f p) {
    return RvoGeomCommon_TransFormPoint64f(&pose, p);
}
// Turned by A about x, then by B about y, then by C about z.
inline RvoTransform3D poseOf(RvoCoordinate at) { return RvoGeomCommon_GetZYX_Trans(at); }

// How a sensor stands askew beside its place, while the part still moves along y.
inline RvoTransform3D askew(RvoCoordinate beside) { return RvoGeomCommon_SetAffineMatrix(beside); }

// Where the job takes a sensor to stand.
inline RvoTransform3D standing(RvoElement* job, int sensor) {
    return RvoSensorConfig_SensorTransformMatrix(RvoElement_SensorConfig(job), sensor);
}
// Where the job takes a part to be in a frame, when axes move it.
inline RvoTransform3D partIn(RvoElement* job, int frame) {
    return RvoSensorConfig_FrameTransform(RvoElement_SensorConfig(job), frame, 0.5, 0);
}

// The distances from a place that the first sensor shows to those that others show: right when all stand
// right.
inline void measured(RvoElement* job, const std::vector<RvoTransform3D>& truth, double tolerance) {
    const auto distance = [](const RvoTransform3D& one, const RvoTransform3D& other) {
        const zPoint3d64f a = placeOf(one, {20, 10, 5}), b = placeOf(other, {-20, -30, 0});
        return std::hypot(a.x - b.x, a.y - b.y, a.z - b.z);
    };
    for (int other = 1; other < int(truth.size()); ++other)
        measured(("From sensor 1 to " + std::to_string(other + 1)).c_str(),
                 distance(standing(job, 0), standing(job, other)), distance(truth[0], truth[other]),
                 tolerance);
}

// ---- scans

// What a sensor sees of a body. body(p) is how far a place is from its surface, at least, mm; sensor(y) is
// where the sensor stands when it sees a row.
template <class Body, class Sensor> Scan scanMoving(Body body, Sensor sensor, Scan scan) {
    constexpr double reach = 200;
    RvoTransform3D pose = {};
    double lastY = NAN;
    return scanOf(
        [&](double x, double y) {
            if (y != lastY) pose = sensor(lastY = y);
            for (double z = reach, steps = 0; z > -reach && steps < 200; ++steps) {
                const double away = body(placeOf(pose, {x, y, z}));
                if (away < 1e-5) return z;
                z -= away;
            }
            return double(NAN);
        },
        scan);
}
// The same for a sensor that stands still while the body comes by.
template <class Body> Scan scanAround(Body body, const RvoTransform3D& sensor, Scan scan) {
    return scanMoving(
        body, [&](double) { return sensor; }, scan);
}

// The point clouds of all sensors, which the job reads where they lie, until it has run.
class Clouds {
public:
    // Of each frame, when the part or the sensors move between them.
    void feed(RvoElement* job, const std::vector<Scan>& scans, int frame = 0) {
        check(RvoGlobalParams_SensorCount(RvoElement_GlobalParams(job)) == int(scans.size()),
              "Taking as many scans as RvoElement_SetSensorCount has set");
        RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
        check(RVOElementSurfaceData_SetFrameIndex(surface, frame), "Choosing the frame", job);
        for (int sensor = 0; sensor < int(scans.size()); ++sensor) {
            const Scan& scan = scans[sensor];
            const std::vector<zPoint3d16s>& cloud = clouds_.emplace_back(pointsOf(scan));
            RVOElementSurfaceData_SetRawSurfaceInput(surface, cloud.data(), nullptr, nullptr, 0, sensor);
            RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, scan.scale, scan.offset, {}, scan.columns,
                                                          scan.rows, sensor);
        }
        check(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), "Taking the clouds", job);
    }

private:
    static std::vector<zPoint3d16s> pointsOf(const Scan& scan) { // in steps
        std::vector<zPoint3d16s> points;
        for (int i = 0; i < scan.columns * scan.rows; ++i)
            points.push_back(
                scan.heights[i] == notSeen
                    ? zPoint3d16s{notSeen, notSeen, notSeen}
                    : zPoint3d16s{z16s(i % scan.columns), z16s(i / scan.columns), scan.heights[i]});
        return points;
    }
    std::vector<std::vector<zPoint3d16s>> clouds_;
};
