// What counts after a calibration: that another job measures with the sensors that were stored.
#pragma once

#include "Jobs/JobTruth.h"
#include "Polygonizing/MeshCheck.h"
#include "Scratch.h"

// Stores the sensors, loads them in a new job, which makes one mesh of what they see, and scans a block
// there.
inline void expectNextJobMeasures(const MadeJob& calibrated, const std::vector<SimulatedSensor>& sensors,
                                  const Box& block, z64f tolerance) {
    const Scratch scratch;
    const std::string file = scratch.path("sensors.xml");
    ASSERT_EQ(RvoElement_StoreSensorConfigrationWithName(calibrated, file.c_str()), 1);
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshStitching), 1);
    ASSERT_EQ(RvoElement_OpenSensorConfigration(job, file.c_str()), 1);
    RvoGlobalParams_SetInvertY(job.params(), 0, 1);
    job.start();
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    SimulatedScan scan;
    scan.sensors = sensors;
    scan.add(block);
    std::vector<RvoCoordinate> poses;
    for (z32s s = 0; s < z32s(sensors.size()); ++s)
        poses.push_back(RvoSensorConfig_SensorPoseCoordinate(config, s));
    scan.feed(job, true);
    for (z32s s = 0; s < z32s(sensors.size()); ++s)
        RvoSensorConfig_SetSensorPoseCoordinate(config, s, poses[z64u(s)]);
    EXPECT_EQ(RvoElement_Apply(job), 1) << job.message();

    const RvoTransform3D found = RvoGeomCommon_Transform3d(poses[0]) *
                                 RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, 0));
    const RvoTransform3D toTruth = RvoGeomCommon_Transform3d(sensors[0].pose) *
                                   RvoGeomCommon_SetAffineMatrix(sensors[0].main) *
                                   RvoGeomCommon_Affine_T(found);
    const MeshCheck mesh(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)), [&](zPoint3d64f p) {
        const zPoint3d64f at = pointToOuter(toTruth, p);
        return std::max(
            {std::abs(at.x) - block.x / 2, std::abs(at.y) - block.y / 2, std::abs(at.z) - block.z / 2});
    });
    EXPECT_GT(mesh.facets, 10000);
    EXPECT_LT(mesh.rms, tolerance) << mesh;
}
