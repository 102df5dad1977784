// Inputs of 4096 x 4096 heights or points on the working grid with eight workers, beside plain copies of
// them.
#include "Shared.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"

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
        makeMap<zPoint3d16s>(points, side, side);
        makeMap<zPoint3d16s>(pointCopy, side, side);
        const auto point = mapOf<zPoint3d16s>(points);
        for (z64s y = 0; y < side; ++y)
            for (z64s x = 0; x < side; ++x)
                point.at(y, x) = {z16s(15 * (x - side / 2)), z16s(15 * (y - side / 2)), height.at(y, x)};
        RVOElementSurfaceData_SetRawSurfaceInput(surface, point.data, nullptr, nullptr, 0, 0);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, {0.002, 0.002, 0.001}, {}, {}, side, side, 0);
        RVOElementSurfaceData_SetInputHeight16S(surface, height.data);
        RVOElementSurfaceData_SetInputSizeX(surface, side);
        RVOElementSurfaceData_SetInputSizeY(surface, side);
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RVOElementSurfaceData> surface;
    Owned<zArray2> heights, copy, points, pointCopy;
};

Scan& scan() { return shared<Scan>(); }

template <class T> void copyMap(benchmark::State& state, const zArray2* source, zArray2* target) {
    const Items<T> from = itemsOf<T>(source), to = itemsOf<T>(target);
    for (auto _ : state)
        runInBands(scan().queue, 8, 0, from.count, [&](z64s begin, z64s end) {
            return zMemCopy(&to[begin], &from[begin], z64u(end - begin) * sizeof(T));
        });
}
void CopyHeights(benchmark::State& state) { copyMap<z16s>(state, scan().heights, scan().copy); }
void CopyPoints(benchmark::State& state) { copyMap<zPoint3d16s>(state, scan().points, scan().pointCopy); }
BENCHMARK(CopyHeights)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(CopyPoints)->Unit(benchmark::kMillisecond)->UseRealTime();

// As for the second scan of a job, which finds maps of the right size.
template <class Resample> void measure(benchmark::State& state, Resample&& resample) {
    resample();
    for (auto _ : state)
        if (resample() != 1) state.SkipWithError("not resampled");
}

void resampleHeights(benchmark::State& state, z64f scaleX, z32s mode) {
    RVOElementSurfaceData_SetSensorInputScale(scan().surface, {scaleX, 0.02, 0.001});
    RVOElementSurfaceData_SetResampleMode(scan().surface, mode);
    measure(state, [] { return RVOElementSurfaceData_ResampleHeightMap(scan().surface, 0, 0, 0); });
}
void HeightsAsTheyAre(benchmark::State& state) { resampleHeights(state, 0.02, 3); }
void HeightsOnSquares(benchmark::State& state) { resampleHeights(state, 0.021, 0); } // both axes
void Points(benchmark::State& state) {
    RVOElementSurfaceData_SetSensorInputScale(scan().surface, {0.03, 0.03, 0.001});
    scan().surface->sensor().CloudScale = {0.002, 0.002, 0.001};
    RVOElementSurfaceData_SetResampleMode(scan().surface, 0);
    measure(state, [] { return RVOElementSurfaceData_ResamplePointCloud(scan().surface, 0); });
}
BENCHMARK(HeightsAsTheyAre)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(HeightsOnSquares)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Points)->Unit(benchmark::kMillisecond)->UseRealTime();

}
