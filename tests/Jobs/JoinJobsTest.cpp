// Jobs that join the scans of several sensors, frames or turns.
#include "Jobs/JobTruth.h"

#include "MeshData/RvoGeomBcd.h"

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

}
