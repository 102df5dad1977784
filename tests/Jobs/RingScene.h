// Sensors around a part that moves along Y, and the bodies that they are aligned with.
#pragma once

#include "Jobs/JobTruth.h"

#include "Calibration/Bodies/RvoCuboidGaugePlate.h"

#include <tuple>

// The plate of the jobs: a frustum of 64 to 100 mm on each side, 18 mm high.
struct GaugePlate {
    z64f size = 100, half = 7, height = 18;
    z64f wider = 0; // by which it is longer across the way than along it
    z64f bevel = 0; // by which faces end before their edges

    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        const z64f edge = size / 2, edgeX = edge + wider / 2;
        part.clip(p.x, up.x, edgeX);
        part.clip(p.y, up.y, edge);
        part.clip(p.z, up.z, half + height);
        for (const z64f side : {-1, 1}) {
            part.clip(p.x + side * p.z, up.x + side * up.z, edgeX + half);
            part.clip(p.y + side * p.z, up.y + side * up.z, edge + half);
            if (bevel <= 0) continue;
            // Amid the two faces of an edge: the top and the inclined ones, and these and the sides.
            const z64f crest = half + height, steep = 1 + std::numbers::sqrt2, flat = 1 / steep;
            for (const auto& [along, upAlong, size] : {std::tuple{p.x, up.x, edgeX}, {p.y, up.y, edge}}) {
                part.clip(along + side * steep * p.z, upAlong + side * steep * up.z,
                          size - height + steep * crest - bevel);
                part.clip(along + side * flat * p.z, upAlong + side * flat * up.z,
                          size + flat * (half - bevel));
            }
        }
        return part.top();
    }
};

// Poses look at the plate from an angle about Y; the main coordinates say how the sensors stand askew.
constexpr z64f ringRadius = 70;
inline SimulatedSensor sensorAt(z64f angle, RvoCoordinate main) {
    const zPoint3d64f away = vectorToOuter(aboutY(angle * radiansPerDegree), {3, 0, ringRadius});
    SimulatedSensor sensor = {.pose = {.X = away.x, .Y = main.Y, .Z = away.z, .A = std::abs(angle)},
                              .columns = 500,
                              .rows = 440,
                              .pitch = {0.25, 0.3, 0.013}};
    sensor.pose.B = angle < 0 ? 180 : 0;
    main.Y = 0;
    sensor.main = main;
    return sensor;
}

inline void arrangeRing(SimulatedScan& scan, std::initializer_list<z64f> angles) {
    scan.part = aboutX(0.5 * radiansPerDegree) * aboutZ(-0.7 * radiansPerDegree);
    scan.noise = 0.013;
    scan.sensors.clear();
    z32s i = 0;
    for (const z64f angle : angles) {
        const z64f side = i++ % 2 ? -1 : 1;
        scan.sensors.push_back(
            sensorAt(angle, {.Y = 2 * side, .A = 1.5 * side, .B = -1.1, .C = 0.4 + 0.8 * side}));
    }
}

// The job knows roughly from where its sensors look, and nothing of their places.
using Sensors = std::vector<SimulatedSensor>;
inline void feedRing(MadeJob& job, SimulatedScan& scan, bool asPoints) {
    if (!job.input) job.input = std::make_shared<Sensors>(scan.sensors);
    const Sensors& sensors = *static_cast<const Sensors*>(job.input.get());
    RvoGlobalParams_SetInvertY(job.params(), 0, 1);
    scan.feed(job, asPoints);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    for (z32s s = 0; s < z32s(scan.sensors.size()); ++s) {
        RvoCoordinate pose = sensors[z64u(s)].pose;
        pose.X = pose.Y = pose.Z = 0;
        ASSERT_EQ(RvoSensorConfig_SetSensorPoseCoordinate(config, s, pose), 1);
        ASSERT_EQ(RvoSensorConfig_SetSensorCoordinate(config, s, {.Mode = RvoCoordinateMode_AffineYZX}), 1);
    }
}

inline void feedClouds(MadeJob& job, SimulatedScan& scan) { feedRing(job, scan, true); }

inline RvoTransform3D configured(const MadeJob& job, z32s sensor) {
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    return RvoGeomCommon_Transform3d(RvoSensorConfig_SensorPoseCoordinate(config, sensor)) *
           RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, sensor));
}

struct Frustums { // on both faces of a plate
    zPoint3d64f plate = {100, 100, 14};
    z64f topX = 64, topY = 64, height = 18;

    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clip(p.x, up.x, plate.x / 2);
        part.clip(p.y, up.y, plate.y / 2);
        part.clip(p.z, up.z, plate.z / 2 + height);
        const z64f slopeX = (plate.x - topX) / 2 / height, slopeY = (plate.y - topY) / 2 / height;
        for (const z64f side : {-1, 1}) {
            part.clip(p.x + side * slopeX * p.z, up.x + side * slopeX * up.z,
                      (plate.x + slopeX * plate.z) / 2);
            part.clip(p.y + side * slopeY * p.z, up.y + side * slopeY * up.z,
                      (plate.y + slopeY * plate.z) / 2);
        }
        return part.top();
    }
};

class RingAround {
public:
    RingAround(z32s command, const Frustums& body) : body_(body) {
        EXPECT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
        RvoCuboidGaugePlateParams& record = *RvoGlobalParams_CuboidGaugePlate(job.params());
        record.PlateSizeX = record.BottomWidth = body.plate.x;
        record.PlateSizeY = record.BottomLength = body.plate.y;
        record.PlateSizeZ = body.plate.z, record.Height = body.height;
        record.TopWidth = body.topX, record.TopLength = body.topY;
        RvoGlobalParams_SetSensorCount(job.params(), 4);
        RvoGlobalParams_SetStoreConfigFile(job.params(), 0, 1);
        arrangeRing(scan, {45, -45, 135, -135});
        scan.add(body);
    }
    bool run(bool wereAligned = false) {
        job.start();
        feedClouds(job, scan);
        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        for (z32s s = 0; wereAligned && s < z32s(scan.sensors.size()); ++s) {
            RvoSensorConfig_SetSensorPoseCoordinate(config, s, scan.sensors[z64u(s)].pose);
            RvoSensorConfig_SetSensorCalibTimeStamp(config, s);
        }
        RvoElement_Apply(job);
        return job.value("Uncertainty") != notMeasured;
    }
    z64f error() const { // of the worst corner
        z64f worst = 0;
        for (const zPoint3d64f& corner : corners())
            for (z32s s = 0; s < z32s(scan.sensors.size()); ++s)
                worst = std::max(worst, lengthOf(shownBy(s, corner) - corner));
        return worst;
    }
    z64f disagreement() const { // of two sensors about a corner, where their common frame may lie anywhere
        z64f worst = 0;
        for (const zPoint3d64f& corner : corners())
            for (z32s s = 1; s < z32s(scan.sensors.size()); ++s)
                worst = std::max(worst, lengthOf(shownBy(s, corner) - shownBy(0, corner)));
        return worst;
    }

    MadeJob job;
    SimulatedScan scan;

private:
    std::vector<zPoint3d64f> corners() const {
        const z64f x = body_.plate.x / 2, y = body_.plate.y / 2;
        return {{-x, -y, 6}, {-x, y, 6}, {x, -y, 6}, {x, y, 6}};
    }
    // Where the aligned sensor shows a place.
    zPoint3d64f shownBy(z32s index, zPoint3d64f place) const {
        const SimulatedSensor& sensor = scan.sensors[z64u(index)];
        const RvoTransform3D truth =
            RvoGeomCommon_Transform3d(sensor.pose) * RvoGeomCommon_SetAffineMatrix(sensor.main);
        return pointToOuter(configured(job, index), pointToOuter(RvoGeomCommon_Affine_T(truth), place));
    }

    const Frustums body_;
};

// A column with six sides.
struct HexColumn {
    z64f radius = 7, height = 5;
    z64f top(zPoint3d64f p, zPoint3d64f up) const {
        LinePart part;
        part.clip(p.z, up.z, height / 2);
        for (const z64f degrees : {0, 60, 120}) {
            const z64f c = std::cos(degrees * radiansPerDegree), s = std::sin(degrees * radiansPerDegree);
            part.clip(c * p.x + s * p.y, c * up.x + s * up.y, radius * std::sqrt(0.75));
        }
        return part.top();
    }
};
