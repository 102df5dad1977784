// A round part that four sensors look at, each with 3600 profiles of 2000 points, unrolled with eight
// workers.
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Polygonizing/Unwrapping/RvoCylindicalUnwrap.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

constexpr z32s sensors = 4;
constexpr z64s profiles = 3600, points = 2000;
constexpr zPoint3d64f scale = {0.02, 0.02, 0.001};
constexpr z64f radius = 25;

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RvoSensorConfig_Construct(config.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoElementItem_Construct(item.out(), nullptr);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, RvoSurfaceOutputType_Transformed, 0);
        RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, 0);
        RvoGlobalParams_SetSensorCountEdit(params, sensors, sensors, 1);
        RvoGlobalParams_SetInputSurfaceMode(params, 4, 0);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetGlobalParams(item, params);
        RvoElementItem_SetFilterWidth(item, 0.2); // degrees
        z32u noise = 1;
        for (z32s s = 0; s < sensors; ++s) {
            RvoSensorConfig_SetSensorPoseCoordinate(config, s, {.A = 90, .B = 90.0 * s - 90, .C = 90.0 * s});
            RVOElementSurfaceData_SetSensorIndex(surface, s);
            Owned<zArray2> heights, mask;
            makeMap<z32s>(heights, profiles, points);
            makeMap<z16s>(mask, profiles, points);
            const auto height = mapOf<z32s>(heights);
            const auto valid = mapOf<z16s>(mask);
            for (z64s y = 0; y < profiles; ++y)
                for (z64s x = 0; x < points; ++x) {
                    noise = noise * 1664525 + 1013904223;
                    const z64f across = (z64f(x) - points / 2) * scale.x;
                    height.at(y, x) =
                        z32s(std::sqrt(radius * radius - across * across) / scale.z) + z32s(noise >> 29);
                    valid.at(y, x) = noise >> 24 & 31 ? 1 : 0;
                }
            RVOElementSurfaceData_SetHeightMap(surface, heights.release());
            RVOElementSurfaceData_SetMaskMap(surface, mask.release());
            RVOElementSurfaceData_SetScale(surface, scale);
            RVOElementSurfaceData_SetOffset(surface, {-points / 2 * scale.x, 0, 0});
        }
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
};

void Unroll(benchmark::State& state) {
    static Scan* const scan = new Scan;
    RvoElementItem_SetSensitivity1(scan->item, z32s(state.range(0)));
    Owned<RvoCylindicalUnwrap> tool;
    RvoCylindicalUnwrap_Construct(tool.out(), nullptr);
    for (auto _ : state)
        if (RvoCylindicalUnwrap_Run(tool, scan->item) != 1) state.SkipWithError("not unrolled");
}
BENCHMARK(Unroll)->ArgName("mode")->Arg(0)->Arg(1)->Arg(2)->MeasureProcessCPUTime()->UseRealTime()->Unit(
    benchmark::kMillisecond);

}
