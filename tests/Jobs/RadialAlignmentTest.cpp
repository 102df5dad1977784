// Line sensors around a turning table, whose places are known.
#include "Jobs/JobTruth.h"

namespace {

struct Rig {
    RvoCoordinate truth[4];
    z32s count = 1;
};

// A sensor as the configuration has it: x, y and z are its main coordinate.
SimulatedSensor sensorAt(const RvoCoordinate& main, z32s columns, z32s rows, zPoint3d64f pitch) {
    RvoTransform3D frame = RvoGeomCommon_SetAffineMatrix(main);
    frame = transformOf(axisX(frame), cross(axisZ(frame), axisX(frame)), axisZ(frame), originOf(frame));
    return {.pose = RvoGeomCommon_CoordinateParams(frame), .columns = columns, .rows = rows, .pitch = pitch, .turn = 360. / rows};
}

TEST(Radial, Try) {
    for (z32s seed = 0; seed < 6; ++seed) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_AlignRadial), 1);
    SimulatedScan scan;
    scan.seed = z64u(seed);
    scan.noise = 0.005;
    scan.outliers = 0.02, scan.outlierSize = 20;
    const auto r = [&](z32s i, z64f size) { return size * (2 * randomAt(z64u(seed) + 77, z64u(i)) - 1); };
    const RvoCoordinate truth = {50 + r(0, 10), 0, 0, r(1, 3), 90 + r(2, 5), r(3, 5), RvoCoordinateMode_AffineYZX, 0};
    scan.sensors = {sensorAt(truth, 200, 720, {0.1, 0.1, 0.001})};
    scan.part = RvoGeomCommon_GetZYX_Trans({r(4, 4), r(5, 4), 0, r(6, 1), r(7, 1), r(8, 180)});
    scan.add(Box{40, 40, 200});
    job.start();
    scan.feed(job);
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RvoSensorConfig_SetSensorPoseCoordinate(config, 0, {});
    RvoGlobalParams_SetUseDebugMode(job.params(), 13, 0);
    printf("status %d %s\n", RvoElement_Apply(job), job.message().c_str());
    const RvoCoordinate found = RvoSensorConfig_SensorCoordinate(config, 0);
    printf("true  %9.4f %9.4f %9.4f %9.4f %9.4f %9.4f\n", truth.X, truth.Y, truth.Z, truth.A, truth.B, truth.C);
    printf("found %9.4f %9.4f %9.4f %9.4f %9.4f %9.4f\n", found.X, found.Y, found.Z, found.A, found.B, found.C);
    const zPoint3d64f s = RVOElementSurfaceData_Scale(RvoElement_SurfaceData(job), 0);
    printf("scale %g %g %g\n", s.x, s.y, s.z);
    }
}

}
