// A sensor beside a cylinder on a turning table, which axes move from frame to frame.
#pragma once

#include "Jobs/JobTruth.h"

struct CylinderRig {
    RvoCoordinate main = {8, 0.7, 0, -1.4, 92.2, 2.6}; // of the sensor
    zPoint3d64f axisX = {1, 0.006, 0.003}, axisY = {0, 1, -0.003}, axisZ = {0.004, -0.003, 1};
    RvoCoordinate body = {1.8, -2.4, 0, 1, 70};
    z32s columns = 200, rows = 240;
    z32s movedFrame = -1;
    z64f moved = 0;  // of the body in that frame
    z64f xError = 0; // of the axis
    z32s errorFrame = 3;
    z64f play = 0; // by which the axes stand anywhere beside where they say, in each frame
    bool hasClouds = false;
    bool isReversed = false; // the sensor counts backwards
    bool turnsBack = false;
};

inline void feed(MadeJob& job, SimulatedScan& scan, const CylinderRig& rig) {
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    const RvoCoordinate before = RvoSensorConfig_SensorPoseCoordinate(config, 0);
    for (z32s frame = 0; frame < RvoGlobalParams_FrameCount(job.params()); ++frame) {
        RvoCoordinate body = rig.body;
        if (frame == rig.movedFrame) body.X += rig.moved;
        scan.part = RvoGeomCommon_Transform3d(body);
        constexpr zPoint3d64f places[] = {
            {0, 0, 0}, {0, -16.375, 0}, {0, 16.375, 0}, {-23.37333333333333, 0, 0}, {23.35333333333333, 0, 0},
            {0, 0, 9}, {0, 0, -9}};
        const auto [x, y, z] = places[frame];
        const z64f error = rig.play * (2 * randomAt(scan.seed, z64u(frame)) - 1) +
                           (frame == rig.errorFrame ? rig.xError : 0);
        const zPoint3d64f shift =
            (x + error) * normalized(rig.axisX) + y * normalized(rig.axisY) + z * normalized(rig.axisZ);
        scan.sensors = {{.pose = {.X = shift.x, .Y = shift.y, .Z = shift.z},
                         .columns = rig.columns,
                         .rows = rig.rows,
                         .pitch = {60. / rig.columns, 0.3, 0.002},
                         .turn = (rig.turnsBack ? -360. : 360.) / rig.rows,
                         .isXReversed = rig.isReversed,
                         .isYReversed = rig.isReversed && !rig.turnsBack,
                         .isZReversed = rig.isReversed,
                         .main = rig.main}};
        if (rig.turnsBack) {
            RvoSensorConfig_SetFrameProfileStartPosition(config, frame, RvoAxisSlot_R, 360);
            RvoSensorConfig_SetFrameProfileEndPosition(config, frame, RvoAxisSlot_R, 0);
        }
        ++scan.seed;
        scan.feed(job, rig.hasClouds, frame);
    }
    RvoSensorConfig_SetSensorPoseCoordinate(config, 0, before);
}

inline RvoCoordinate mainOf(const MadeJob& job) {
    return RvoSensorConfig_SensorCoordinate(RvoElement_SensorConfig(job), 0);
}
// How far apart two sensors see the ends of a profile.
inline z64f distanceOf(const RvoCoordinate& a, const RvoCoordinate& b) {
    const RvoTransform3D first = RvoGeomCommon_SetAffineMatrix(a), second = RvoGeomCommon_SetAffineMatrix(b);
    z64f worst = 0;
    for (const z64f x : {-30, 30})
        for (const z64f z : {10, 40})
            worst =
                std::max(worst, lengthOf(pointToOuter(first, {x, 0, z}) - pointToOuter(second, {x, 0, z})));
    return worst;
}
