// 16 sensors around one part, each with a map of 4096 x 4096 heights, stitched with eight workers, beside a
// plain copy of one map.
#include "Shared.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"
#include "Polygonizing/Joining/RvoResampleAffineHeightmap.h"
#include "Polygonizing/Joining/RvoStitchOffsetHeitmap.h"

#include <benchmark/benchmark.h>

namespace {

constexpr z64s side = 4096;
constexpr z32s sensors = 16;
constexpr zPoint3d64f scale = {0.01, 0.01, 0.001};

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RvoSensorConfig_Construct(config.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RvoGlobalParams_SetSensorCountEdit(params, sensors, sensors, 1);
        RvoGlobalParams_SetInputSurfaceMode(params, 6, 0);
        makeMap<z16s>(heights, side, side);
        makeMap<z16s>(copy, side, side);
        z32u noise = 1;
        const auto height = mapOf<z16s>(heights);
        for (z64s y = 0; y < side; ++y)
            for (z64s x = 0; x < side; ++x) {
                noise = noise * 1664525 + 1013904223;
                height.at(y, x) = noise >> 25 ? z16s(x + y / 2 + (noise >> 30)) : z16s(-32768);
            }
        for (z32s s = 0; s < sensors; ++s) { // a tenth of a degree off, as real ones are
            RvoSensorConfig_SetSensorCoordinate(
                config, s, {.X = 2.013 * s, .Y = 0.017 * s, .A = 0.1, .B = 0.1, .Mode = 5});
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, height.data, nullptr, 0, 0, s);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, {}, side, side, s);
        }
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
    Owned<zArray2> heights, copy;
};

Scan& scan() { return shared<Scan>(); }

void CopyOneMap(benchmark::State& state) {
    const Items<z16s> from = itemsOf<z16s>(scan().heights.get()), to = itemsOf<z16s>(scan().copy.get());
    for (auto _ : state)
        runInBands(scan().queue, 8, 0, from.count, [&](z64s begin, z64s end) {
            return zMemCopy(&to[begin], &from[begin], z64u(end - begin) * sizeof(z16s));
        });
}
BENCHMARK(CopyOneMap)->Unit(benchmark::kMillisecond)->UseRealTime();

void StitchMaps(benchmark::State& state) {
    const Scan& input = scan();
    for (auto _ : state) {
        Owned<RvoStitchOffsetHeitmap> tool;
        RvoStitchOffsetHeitmap_Construct(tool.out(), nullptr);
        RvoStitchOffsetHeitmap_SetSurface(tool, input.surface);
        RvoStitchOffsetHeitmap_SetSensorConfig(tool, input.config);
        if (RvoStitchOffsetHeitmap_Run(tool, nullptr) != 1) state.SkipWithError("not stitched");
    }
}
BENCHMARK(StitchMaps)->Unit(benchmark::kMillisecond)->UseRealTime();

void CorrectMap(benchmark::State& state) {
    const Scan& input = scan();
    Owned<RvoResampleAffineHeightmap> tool;
    RvoResampleAffineHeightmap_Construct(tool.out(), nullptr);
    RvoResampleAffineHeightmap_SetSurface(tool, input.surface);
    RvoResampleAffineHeightmap_SetSensorConfig(tool, input.config);
    for (auto _ : state) {
        state.PauseTiming(); // the last turn has corrected the maps
        RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(input.surface, 0);
        state.ResumeTiming();
        if (RvoResampleAffineHeightmap_Run(tool) != 1) state.SkipWithError("not corrected");
    }
}
BENCHMARK(CorrectMap)->Unit(benchmark::kMillisecond)->UseRealTime();

}
