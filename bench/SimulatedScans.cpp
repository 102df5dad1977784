// A scan of four million points of a mesh with a million facets, from the mesh to the output's height map.

#include "WaveMesh.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "Simulator/RvoSimulator.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"

#include <benchmark/benchmark.h>

namespace {

// Connects a simulator, a sensor and an output by hand and times whole scans of a mesh with one
// and with eight workers. Job parameters go to the sensor and the simulator, and the simulator
// also gets the sensor, the queue and the mesh, while the result reaches the surface through the
// item. All of this is set before the first run. After the loop the points in the output are
// counted, which shows whether the scan really covered the mesh.
void scan(benchmark::State& state) {
    // 709 points have 708 gaps, so 70.8 mm means 0.1 mm each. At two triangles a square that makes
    // 1,002,528 facets.
    constexpr z32s points = 709; // a side of 70.8 mm
    // Locals are destroyed from last to first, so the library outlives everything made after it.
    Owned<zAssembly> library;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
    Owned<RvoJobQueue> queue;
    Owned<RvoSimulator> simulator;
    SxlLib_Construct(library.out());
    RvoGlobalParams_Construct(params.out(), nullptr);
    RvoSensorConfig_Construct(config.out(), nullptr);
    RVOElementSurfaceData_Construct(surface.out(), nullptr);
    RvoElementItem_Construct(item.out(), nullptr);
    RvoJobQueue_Construct(queue.out(), z64u(state.range(0)), nullptr);
    RvoSimulator_Construct(simulator.out(), nullptr);
    Owned<RvoGeomBcd> mesh = waveMesh(points, points);

    RvoGlobalParams_SetSensorCount(params, 1);
    RvoSensorConfig_SetGlobalParams(config, params);
    RvoSensorConfig_SetSensorType(config, 2726, 0);
    // Starting at 0.4 with a range of 70 leaves 0.4 mm free at both ends of a mesh that begins at
    // 0, and the axis below does the same.
    RvoSensorConfig_SetSensorStartX(config, 0.4, 0);
    RvoSensorConfig_SetSensorXRange(config, 70, 0); // 1920 columns
    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_Y, 1);
    RvoSensorConfig_SetAxisStartPosition(config, RvoAxisSlot_Y, 0.4);
    RvoSensorConfig_SetAxisEndPosition(config, RvoAxisSlot_Y, 70.4);
    // 2084 steps cover the 70 mm, which with 1920 columns comes to about 4 million points.
    RvoSensorConfig_SetAxisStep(config, RvoAxisSlot_Y, 70.0 / 2084);
    // Output 0 is the one whose map is read after the loop.
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
    RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Transformed, 0);
    RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, 0);
    RvoElementItem_SetSurface(item, surface);
    RvoElementItem_SetSensitivity2(item, 8); // height maps of all sensors
    RvoSimulator_SetSensorConfig(simulator, config);
    RvoSimulator_SetGlobalParams(simulator, params);
    RvoSimulator_SetJobQueue(simulator, queue);
    RvoSimulator_SetBcdFile(simulator, mesh);
    for (auto _ : state) RvoSimulator_Run(simulator, item);

    z64s seen = 0;
    // -32768 stands for a point without a height, and each other value adds 1.
    for (const z16s height : itemsOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0)))
        seen += height != -32768;
    state.counters["points"] = double(seen);
}
BENCHMARK(scan)->ArgName("workers")->Arg(1)->Arg(8)->MeasureProcessCPUTime()->UseRealTime()->Unit(
    benchmark::kMillisecond);

}
