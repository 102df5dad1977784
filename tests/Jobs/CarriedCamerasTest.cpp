// Cameras that were placed in the common frame of the sensors, which each alignment lays anew.
#include "Jobs/RadialScene.h"

namespace {

// As the sensor stands, without the slant of its scans.
RvoTransform3D sensorAt(const MadeJob& job, z32s sensor) {
    const RvoTransform3D at = RvoSensorConfig_SensorTransformMatrix(RvoElement_SensorConfig(job), sensor);
    return transformOf(axisX(at), cross(axisZ(at), axisX(at)), axisZ(at), originOf(at));
}
z64f distanceOf(const RvoTransform3D& a, const RvoTransform3D& b) {
    z64f worst = 0;
    for (const zPoint3d64f& p : {zPoint3d64f{0, 0, 0}, {30, 0, 10}, {0, 30, 10}})
        worst = std::max(worst, lengthOf(pointToOuter(a, p) - pointToOuter(b, p)));
    return worst;
}
void moveSensor(const MadeJob& job, z32s sensor, const RvoTransform3D& motion) {
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    const RvoTransform3D pose =
        motion * RvoGeomCommon_Transform3d(RvoSensorConfig_SensorPoseCoordinate(config, sensor));
    RvoSensorConfig_SetSensorPoseCoordinate(config, sensor, RvoGeomCommon_CoordinateParams(pose));
}

const JobTruth radial = {"Ball bar", RvoCommand_AlignRadial,
                         [](MadeJob& job, SimulatedScan& scan) {
                             const Body& body = bodies[3];
                             RvoGlobalParams_SetCalibrationBodyType(job.params(), body.type, 1);
                             RvoGlobalParams_SetCalibrationBody(job.params(), &body.size, body.type);
                             RvoGlobalParams_SetStoreConfigFile(job.params(), 0, 1);
                             Rig rig(3);
                             rig.place(body, 2);
                             scan.sensors = rig.scan.sensors;
                             scan.part = rig.scan.part;
                             body.add(scan);
                         },
                         nullptr, feed};

struct CarriedCameras : testing::Test {
    const RvoTransform3D beside = RvoGeomCommon_GetZYX_Trans({5, -3, 12, 8, -12, 30});
    RvoTransform3D before = {}, after = {}, truth = {}; // of a camera beside the last sensor

    // Aligns the sensors twice. In between they and the camera stand in another frame, and some sensors have
    // been `pushed`, too.
    void align(const JobTruth& task, z32s pushed = 0) {
        const RvoTransform3D motion = RvoGeomCommon_GetZYX_Trans({1.5, 0, -1, 0, 1, 0});
        MadeJob job;
        SimulatedScan scan;
        scan.noise = 0.001;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, task.command), 1);
        task.arrange(job, scan);
        job.start();
        task.feed(job, scan);
        ASSERT_EQ(RvoElement_Apply(job), 1) << job.message();

        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        const z32s count = RvoGlobalParams_SensorCount(job.params());
        for (z32s s = 0; s < count; ++s) moveSensor(job, s, s < pushed ? motion * motion : motion);
        before = sensorAt(job, count - 1) * beside;
        RvoSensorConfig_SetCameraRigidCoord(config, 0, RvoGeomCommon_CoordinateParams(before));
        RvoSensorConfig_SetCameraCalbStatus(config, 0, 2);
        ASSERT_EQ(RvoElement_Apply(job), 1) << job.message();
        after = RvoGeomCommon_Transform3d(RvoSensorConfig_CameraRigidCoord(config, 0));
        truth = sensorAt(job, count - 1) * beside;
    }
    static const JobTruth& taskOf(z32s command) {
        return command == radial.command ? radial
                                         : *std::ranges::find(jobTruths(), command, &JobTruth::command);
    }
};

TEST_F(CarriedCameras, GoWithTheSensors) {
    for (const z32s command :
         {RvoCommand_DoublePyramidAlign, RvoCommand_AlignRing, RvoCommand_RigidAlign, RvoCommand_AlignWide,
          RvoCommand_AlignSplineShaft, RvoCommand_AssemblyAlignExternal, RvoCommand_SidePyramidAlignExternal,
          RvoCommand_AlignRingCube, RvoCommand_AlignRadial}) {
        SCOPED_TRACE(command);
        align(taskOf(command));
        EXPECT_GT(distanceOf(truth, before), 0.5);
        EXPECT_LT(distanceOf(truth, after), 0.02);
    }
}

// Then nobody knows where they are.
TEST_F(CarriedCameras, StayWhenASensorWasPushed) {
    align(taskOf(RvoCommand_AlignRing), 1);
    EXPECT_GT(distanceOf(truth, before), 0.5);
    EXPECT_LT(distanceOf(after, before), 1e-9);
}

}
