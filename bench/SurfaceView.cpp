// A picture of a map of 4096 x 4096 samples in a view of 1600 x 1000 pixels: from above, in space, and from
// the sensor.

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.h"
#include "Utilities/Drawing/RvoPalette.h"

#include <benchmark/benchmark.h>

namespace {

constexpr z64s side = 4096;

void drawSurface(benchmark::State& state) {
    Owned<zAssembly> library;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoPalette> palette;
    Owned<RvoJobQueue> queue;
    Owned<RvoSurfaceDraw> view;
    SxlLib_Construct(library.out());
    RvoGlobalParams_Construct(params.out(), nullptr);
    RvoSensorConfig_Construct(config.out(), nullptr);
    RVOElementSurfaceData_Construct(surface.out(), nullptr);
    RvoSensorConfig_SetGlobalParams(config, params);
    RVOElementSurfaceData_SetGlobalParams(surface, params);
    RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
    RvoGlobalParams_SetSensorCount(params, 1);
    Owned<zArray2> heights, mask;
    makeMap<z32s>(heights, side, side);
    makeMap<z16s>(mask, side, side);
    const Map<z32s> height = mapOf<z32s>(heights);
    for (z64s y = 0; y < side; ++y)
        for (z64s x = 0; x < side; ++x)
            height.at(y, x) = z32s((x - side / 2) * (x - side / 2) / 500 + (x / 512 + y / 512) % 2 * 3000);
    for (z16s& valid : itemsOf<z16s>(mask.get())) valid = 1;
    RVOElementSurfaceData_SetHeightMap(surface, heights.release());
    RVOElementSurfaceData_SetMaskMap(surface, mask.release());
    RVOElementSurfaceData_SetScale(surface, {0.01, 0.01, 0.001});

    RvoPalette_Construct(palette.out(), nullptr);
    RvoJobQueue_Construct(queue.out(), z64u(state.range(1)), nullptr);
    RvoSurfaceDraw_Construct(view.out(), nullptr);
    RvoSurfaceDraw_SetSurface(view, surface);
    RvoSurfaceDraw_SetPalette(view, palette);
    RvoSurfaceDraw_SetJobQueue(view, queue);
    RvoSurfaceDraw_SetViewSize(view, 1600, 1000);
    RvoSurfaceDraw_SetSensorIndex(view, 0);
    RvoSurfaceDraw_SetDrawMode(view, z32s(state.range(0)));
    RvoSurfaceDraw_SetMouseDown(view, 800, 500, 1);
    RvoSurfaceDraw_SetMouseMove(view, 900, 700);
    for (auto _ : state) benchmark::DoNotOptimize(RvoSurfaceDraw_BmpArray(view));
}
BENCHMARK(drawSurface)
    ->ArgNames({"mode", "workers"})
    ->ArgsProduct({{RvoSurfaceDrawMode_Top, RvoSurfaceDrawMode_Space, RvoSurfaceDrawMode_Sensor}, {1, 8}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}
