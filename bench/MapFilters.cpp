// The map filters on 4096 x 4096 heights with eight workers, beside a plain copy of the map.
#include "Shared.h"

#include "ElementTree/SxlLib.h"
#include "Filtering/RvoAverageMap.h"
#include "Filtering/RvoFftGauss.h"
#include "Filtering/RvoGeomMedian.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

namespace {

// Times several filters on one set of test maps, which the benchmarks reach through maps(). Each
// benchmark builds and sets up its filter before the timing loop, so that only the run itself is
// measured. Copy is registered first, and benchmarks run in that order by default: it fills the
// map "copy" with the heights, which the averaging, the 5 x 5 medians and the Gaussian then take
// as input. Once generated, the heights are only read.
constexpr z64s side = 4096;

struct Maps {
    Maps() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        makeMap<z32s>(heights, side, side);
        makeMap<z32s>(copy, side, side);
        makeMap<z16s>(mask, side, side);
        makeMap<z16s>(image, side, side);
        z32u noise = 1;
        for (z64s i = 0; i < side * side; ++i) {
            // The generator relies on unsigned arithmetic wrapping, and starting from 1 it gives
            // the same maps in every run. noise >> 22 adds 0 to 1023 to a ramp that climbs by one
            // every four columns; noise >> 28 is zero for about one point in 16, whose mask is
            // then 0.
            noise = noise * 1664525 + 1013904223;
            itemsOf<z32s>(heights)[i] = z32s(i % side / 4 + (noise >> 22));
            itemsOf<z16s>(mask)[i] = noise >> 28 != 0;
            itemsOf<z16s>(image)[i] = z16s(noise >> 16);
        }
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<zArray2> heights, copy, mask, image;
};

Maps& maps() { return shared<Maps>(); }

void Copy(benchmark::State& state) {
    const Items<z32s> from = itemsOf<z32s>(maps().heights), to = itemsOf<z32s>(maps().copy);
    for (auto _ : state)
        runInBands(maps().queue, 8, 0, from.count, [&](z64s begin, z64s end) {
            // begin and end count heights, so the length is multiplied by their size to get bytes;
            // the whole map is 64 MiB.
            return zMemCopy(&to[begin], &from[begin], z64u(end - begin) * sizeof(z32s));
        });
}
// Wall time, since the CPU time of the main thread would leave out what the workers do.
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void MaskedAverage15x15(benchmark::State& state) {
    Owned<RvoAverageMap> filter;
    RvoAverageMap_Construct(filter.out(), nullptr);
    RvoAverageMap_SetJobQueue(filter, maps().queue);
    RvoAverageMap_SetMaskMap(filter, maps().mask, 1);
    // Half widths of 7 give a window of 2 * 7 + 1 = 15 points each way.
    for (auto _ : state) RvoAverageMap_Run(filter, maps().copy, 7, 7, 6);
}
BENCHMARK(MaskedAverage15x15)->Unit(benchmark::kMillisecond)->UseRealTime();

void median(benchmark::State& state, zArray2* map, z32s radius, z32s mode, RvoJobQueue* queue) {
    Owned<RvoGeomMedian> filter;
    RvoGeomMedian_Construct(filter.out(), nullptr);
    RvoGeomMedian_SetJobQueue(filter, queue);
    for (auto _ : state) RvoGeomMedian_Run(filter, map, radius, 1, mode);
}
void Median5x5OneThread(benchmark::State& state) { median(state, maps().copy, 2, 6, nullptr); }
void Median5x5(benchmark::State& state) { median(state, maps().copy, 2, 6, maps().queue); }
void Median15x15On16Bit(benchmark::State& state) { median(state, maps().image, 7, 12, maps().queue); }
BENCHMARK(Median5x5OneThread)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Median5x5)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Median15x15On16Bit)->Unit(benchmark::kMillisecond)->UseRealTime();

// Works on one thread: it may be called from a job of the queue.
void GaussianByFft(benchmark::State& state) {
    Owned<RvoFftGauss> filter;
    RvoFftGauss_Construct(filter.out(), nullptr);
    RvoFftGauss_SetHeightMap(filter, maps().copy);
    RvoFftGauss_SetFilterParams(filter, 10, 0, 2);
    for (auto _ : state) RvoFftGauss_Run(filter, nullptr);
}
BENCHMARK(GaussianByFft)->Unit(benchmark::kMillisecond)->UseRealTime();

}
