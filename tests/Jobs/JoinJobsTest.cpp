// Jobs that join the scans of several sensors, frames or turns.
#include "Jobs/JobTruth.h"
#include "Polygonizing/MeshCheck.h"

namespace {

z64f wavy(z64f x, z64f y) { return 1 + 0.01 * x + 0.3 * std::sin(x / 5) * std::cos(y / 4); }

// As one map with a band for each sensor.
void feedBands(MadeJob& job, SimulatedScan& scan) {
    const SimulatedSensor& sensor = scan.sensors[0];
    const z32s bands = z32s(scan.sensors.size()), columns = sensor.columns;
    job.heights.resize(z64u(bands * columns * sensor.rows));
    for (z32s band = 0; band < bands; ++band) {
        const std::vector<z16s> heights = scan.heightsOf(band);
        for (z32s row = 0; row < sensor.rows; ++row)
            std::copy_n(&heights[z64u(row * columns)], columns,
                        &job.heights[z64u((row * bands + band) * columns)]);
    }
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, job.heights.data(), nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, sensor.pitch, sensor.offset(),
                                                      z32u(bands * columns), z32u(sensor.rows), 0);
    RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
}

const bool added = add({
    {"Three sensors", RvoCommand_MergeWide,
     [](MadeJob&, SimulatedScan& scan) {
         scan.add(Relief{wavy});
         scan.sensors.clear();
         for (const z64f x : {0, 25, -25})
             scan.sensors.push_back(
                 {.pose = {.X = x}, .columns = 640, .rows = 200, .pitch = {0.05, 0.1, 0.001}, .startX = -16});
     },
     [](MadeJob& job) { job.expectMap(RvoSurfaceOutputType_Processed, wavy, 0.0015, 0.006); }, feedBands},
    {"Two poses", RvoCommand_MergeAdvanced,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.sensors[0].columns = 300;
         scan.add(Relief{wavy});
         for (const z32s frame : {0, 1})
             RvoSensorConfig_FramePoseCoordinate(RvoElement_SensorConfig(job), frame)->X = frame ? 10 : -10;
     },
     [](MadeJob& job) { job.expectMap(RvoSurfaceOutputType_Processed, wavy, 0.0015, 0.01, 0.09); },
     [](MadeJob& job, SimulatedScan& scan) {
         for (const z32s frame : {0, 1}) {
             scan.part = RvoGeomCommon_Transform3d(RvoCoordinate{.X = frame ? -10.0 : 10.0});
             RvoGlobalParams_SetFrameIndex(job.params(), frame);
             scan.feed(job, true);
             if (frame == 0) RvoElement_Apply(job);
         }
     }},
});

// ---- ways of handing over several sensors

enum class Way { Bands, Maps, Clouds, JointCloud, NarrowBands, TwoMaps };

SimulatedScan threeSensors(z32s columns) {
    SimulatedScan scan;
    scan.add(Relief{wavy});
    scan.sensors.clear();
    for (const z64f x : {-25, 0, 25})
        scan.sensors.push_back(
            {.pose = {.X = x}, .columns = columns, .rows = 200, .pitch = {0.05, 0.1, 0.001}, .startX = -16});
    return scan;
}

// The sensors' points side by side in each row, each in its own frame.
std::vector<zPoint3d16s> joinClouds(const SimulatedScan& scan) {
    const SimulatedSensor& sensor = scan.sensors[0];
    std::vector<zPoint3d16s> points(z64u(3 * sensor.columns * sensor.rows), {noHeight, noHeight, noHeight});
    for (const z32s s : {0, 1, 2}) {
        const std::vector<z16s> heights = scan.heightsOf(s);
        for (z32s row = 0; row < sensor.rows; ++row)
            for (z32s column = 0; column < sensor.columns; ++column)
                points[z64u((3 * row + s) * sensor.columns + column)] = {
                    z16s(column), z16s(row), heights[z64u(row * sensor.columns + column)]};
    }
    return points;
}

void hand(MadeJob& job, SimulatedScan& scan, Way way) {
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RvoGlobalParams_SetSensorCount(job.params(), 3);
    RvoSensorConfig_SetOutputRange(config, {}); // all that there is
    RvoSensorConfig_SetOutputScale(config, {0.1, 0.1, 0.001});
    for (const z32s s : {0, 1, 2}) {
        RvoSensorConfig_SetSensorCoordinate(config, s, {});
        RvoSensorConfig_SetSensorPoseCoordinate(config, s, scan.sensors[z64u(s)].pose);
        RvoSensorConfig_SetSensorStartX(config, -16, s);
        RvoSensorConfig_SetSensorXRange(config, 32, s);
        RvoSensorConfig_SetSensorOffsetX(config, 32 * s, s);
    }
    const SimulatedSensor& sensor = scan.sensors[0];
    switch (way) {
    case Way::Bands:
    case Way::NarrowBands:
        return feedBands(job, scan);
    case Way::Maps:
    case Way::Clouds:
        return scan.feed(job, way == Way::Clouds);
    case Way::TwoMaps:
        job.heights = scan.heightsOf(0);
        for (const z32s s : {0, 1}) {
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, job.heights.data(), nullptr, 0, 0, s);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, sensor.pitch, sensor.offset(),
                                                              z32u(sensor.columns), z32u(sensor.rows), s);
        }
        RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
        return;
    case Way::JointCloud:
        const auto points = std::make_shared<std::vector<zPoint3d16s>>(joinClouds(scan));
        job.input = points;
        RVOElementSurfaceData_SetRawSurfaceInput(surface, points->data(), nullptr, nullptr, 0, 0);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, sensor.pitch, sensor.offset(), {},
                                                      z32u(3 * sensor.columns), z32u(sensor.rows), 0);
        RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0);
    }
}

// What isn't joined is refused, and the message names the right way.
TEST(JoinJobsTest, TakeSensorsInAnyWay) {
    constexpr char joined[] = "", clouds[] = "takes a point cloud from each sensor",
                   wide[] = "need one map that is as wide as all of them";
    const struct {
        const char* name;
        Way way;
        const char *wideMerge, *mesh, *merge; // the message of each job
    } cases[] = {
        {"one map with a band for each", Way::Bands, joined, joined, clouds},
        {"a map for each", Way::Maps, joined, joined, clouds},
        {"a cloud for each", Way::Clouds, joined, joined, joined},
        {"one cloud of all", Way::JointCloud, joined, joined, joined},
        {"a map with narrower bands", Way::NarrowBands, wide, nullptr, clouds},
        {"two maps for three", Way::TwoMaps, wide, nullptr, clouds},
    };
    for (const auto& [name, way, wideMerge, mesh, merge] : cases)
        for (const auto& [command, refusal] : {std::pair{RvoCommand_MergeWide, wideMerge},
                                               {RvoCommand_MeshStitching, mesh},
                                               {RvoCommand_MergeAdvanced, merge}}) {
            if (!refusal) continue;
            SCOPED_TRACE(testing::Message() << name << ", job " << command);
            MadeJob job;
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, command), 1);
            job.start();
            RvoGlobalParams_SetFrameCount(job.params(), 1, 24, 1);
            SimulatedScan scan = threeSensors(way == Way::NarrowBands ? 600 : 640);
            hand(job, scan, way);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            if (refusal != joined) {
                EXPECT_NE(job.message().find(refusal), std::string::npos) << job.message();
                job.expectNothing();
                job.expectNoOutput();
            } else if (command == RvoCommand_MeshStitching) {
                z64f low = 0, high = 0;
                const MeshCheck made(RvoElement_MeasuredBcdFile(job), [&](zPoint3d64f p) {
                    low = std::min(low, p.x), high = std::max(high, p.x);
                    return p.z - wavy(p.x, p.y);
                });
                EXPECT_LT(made.worst, 0.016) << job.message();
                EXPECT_NEAR(low, -41, 0.1);
                EXPECT_NEAR(high, 41, 0.1);
            } else {
                job.expectMap(RvoSurfaceOutputType_Processed, wavy, 0.0015, 0.01, 0.85);
                const z64f width = z64f(zArray_Length(RvoElement_SurfaceOutputMap(job, 0), 1)) *
                                   RvoElement_OutputScale(job, 0).x;
                EXPECT_NEAR(width, 82, 5) << job.message();
            }
        }
}

}
