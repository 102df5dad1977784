// What counts after a calibration: that another job measures with the sensors that were stored.
#pragma once

#include "Jobs/JobTruth.h"
#include "Polygonizing/MeshCheck.h"
#include "Scratch.h"

// A new job with the sensors of the calibrated one, from the file that this one stores.
class NextJob : public MadeJob {
public:
    NextJob(const MadeJob& calibrated, z32s command) {
        const Scratch scratch;
        const std::string file = scratch.path("sensors.xml");
        EXPECT_EQ(RvoElement_StoreSensorConfigrationWithName(calibrated, file.c_str()), 1);
        EXPECT_EQ(RvoElement_AddItemWithCommand(*this, command), 1);
        EXPECT_EQ(RvoElement_OpenSensorConfigration(*this, file.c_str()), 1);
    }

    // Only the file tells where the sensors are.
    void measure(SimulatedScan& scan, bool asPoints = true) {
        start();
        RvoSensorConfig* const config = RvoElement_SensorConfig(*this);
        std::vector<RvoCoordinate> poses;
        for (z32s s = 0; s < z32s(scan.sensors.size()); ++s)
            poses.push_back(RvoSensorConfig_SensorPoseCoordinate(config, s));
        scan.feed(*this, asPoints);
        for (z32s s = 0; s < z32s(scan.sensors.size()); ++s)
            RvoSensorConfig_SetSensorPoseCoordinate(config, s, poses[z64u(s)]);
        EXPECT_EQ(RvoElement_Apply(*this), 1) << message();
    }
    // distance(point) is that from the part's surface.
    template <class Distance> MeshCheck meshOf(Distance&& distance) const {
        return MeshCheck(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(*this)), distance);
    }
};

// The job makes one mesh of what the sensors see of a block.
inline void expectNextJobMeasures(const MadeJob& calibrated, const std::vector<SimulatedSensor>& sensors,
                                  const Box& block, z64f tolerance, const RvoCoordinate& place = {}) {
    NextJob job(calibrated, RvoCommand_MeshStitching);
    RvoGlobalParams_SetInvertY(job.params(), 0, 1);
    SimulatedScan scan;
    scan.sensors = sensors;
    scan.add(block, place);
    job.measure(scan);

    const RvoTransform3D found = RvoSensorConfig_SensorTransformMatrix(RvoElement_SensorConfig(job), 0);
    const RvoTransform3D toBlock =
        rigidInverse(RvoGeomCommon_Transform3d(place)) * RvoGeomCommon_Transform3d(sensors[0].pose) *
        RvoGeomCommon_SetAffineMatrix(sensors[0].main) * RvoGeomCommon_Affine_T(found);
    const MeshCheck mesh = job.meshOf([&](zPoint3d64f p) {
        const zPoint3d64f at = pointToOuter(toBlock, p);
        return std::max(
            {std::abs(at.x) - block.x / 2, std::abs(at.y) - block.y / 2, std::abs(at.z) - block.z / 2});
    });
    EXPECT_GT(mesh.facets, 10000);
    EXPECT_LT(mesh.rms, tolerance) << mesh;
}
