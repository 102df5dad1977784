// Inputs of 4096 x 4096 heights or points on the working grid with eight workers, beside plain copies of
// them.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"

#include <benchmark/benchmark.h>

namespace {

constexpr z64s side = 4096;

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        makeMap<z16s>(heights, side, side);
        makeMap<z16s>(copy, side, side);
        z32u noise = 1;
        const auto height = mapOf<z16s>(heights);
        for (z64s y = 0; y < side; ++y)
            for (z64s x = 0; x < side; ++x) {
                noise = noise * 1664525 + 1013904223;
                height.at(y, x) = noise >> 28 ? z16s(x + y / 2 + (noise >> 29)) : z16s(-32768);
            }
        RVOElementSurfaceData_SetInputHeight16S(surface, height.data);
        RVOElementSurfaceData_SetInputSizeX(surface, side);
        RVOElementSurfaceData_SetInputSizeY(surface, side);
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RVOElementSurfaceData> surface;
    Owned<zArray2> heights, copy;
};

Scan& scan() {
    static Scan* made = new Scan;
    return *made;
}

void CopyHeights(benchmark::State& state) {
    const Items<z16s> from = itemsOf<z16s>(scan().heights), to = itemsOf<z16s>(scan().copy);
    for (auto _ : state)
        runInBands(scan().queue, 8, 0, from.count, [&](z64s begin, z64s end) {
            return zMemCopy(&to[begin], &from[begin], z64u(end - begin) * sizeof(z16s));
        });
}
BENCHMARK(CopyHeights)->Unit(benchmark::kMillisecond)->UseRealTime();

void resampleHeights(benchmark::State& state, z64f scaleX, z64f rate, z32s mode) {
    RVOElementSurfaceData_SetSensorInputScale(scan().surface, {scaleX, 0.02, 0.001});
    RVOElementSurfaceData_SetResampleMode(scan().surface, mode);
    RVOElementSurfaceData_SetWorkingResampleRate(scan().surface, rate);
    for (auto _ : state)
        if (RVOElementSurfaceData_ResampleHeightMap(scan().surface, 0, 0, 0) != 1)
            state.SkipWithError("not resampled");
}
void HeightsAsTheyAre(benchmark::State& state) { resampleHeights(state, 0.02, 1, 3); }
void HeightsOnSquares(benchmark::State& state) { resampleHeights(state, 0.021, 1, 0); } // both axes
BENCHMARK(HeightsAsTheyAre)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(HeightsOnSquares)->Unit(benchmark::kMillisecond)->UseRealTime();

}
