// A scan of 50 megapixels on its way through a job's filters, and through the correction of vibration: ribs
// and bosses with noise, lost pixels and reflections.
#include "Shared.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Vibration/RvoGeomVibration.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Times the way from a raw 16 bit scan to the height map, with no filter, each filter alone and
// all of them, and then the correction of vibration on such a map. One Scan is built on first use
// and shared by all benchmarks. Its raw input stays as it is, and feed() makes the maps from it
// again. Because the Scan is shared, measure() sets every filter switch on each call and takes its
// own queue off the surface at the end.
constexpr z64s rows = 10000, columns = 5000;

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        makeMap<z16s>(heights, rows, columns);
        const Map<z16s> map = mapOf<z16s>(heights);
        z32u noise = 1;
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                noise = noise * 1664525 + 1013904223;
                // Bosses have radius 200 around column 650 of each thousand, so they reach from
                // 450 to 850 and stay clear of the ribs at 0 to 299. Lost pixels come in blocks of
                // 6 columns by 5 rows, one block in 97 along a row of blocks. Strays need ten zero
                // bits, so about one pixel in 1024 is one.
                const bool isRib = x % 1000 < 300, isBoss = std::hypot(x % 1000 - 650, y % 1000 - 500) < 200,
                           isLost = (x / 6 * 7919 + y / 5 * 104729) % 97 == 0, isStray = noise >> 22 == 0;
                // Lost pixels hold -32768. The others stay below 7300 even where a stray hits a
                // rib near the right edge (249 + 2000 + 5000 + 15 + 8), so 16 bits are enough. The
                // sine over the rows is the vibration.
                map.at(y, x) = isLost ? z16s(-32768)
                                      : z16s(x / 20 + 2000 * isRib + 1000 * isBoss + 5000 * isStray +
                                             z16s(noise >> 28) + 8 * std::sin(z64f(y) / 20));
            }
        // The surface gets a bare pointer, while the Scan keeps the map itself as a member.
        RVOElementSurfaceData_SetInputHeight16S(surface, map.data);
        RVOElementSurfaceData_SetInputSizeX(surface, columns);
        RVOElementSurfaceData_SetInputSizeY(surface, rows);
        RVOElementSurfaceData_SetSensorInputScale(surface, {0.02, 0.02, 0.001});
        RVOElementSurfaceData_SetResampleMode(surface, 3); // as it is
    }
    // Filters and queue have to be set before this call, as measure() does.
    void feed() { RVOElementSurfaceData_ResampleHeightMap(surface, 0, 0, 0); }
    // The same for any number of workers.
    z64f checksum() const {
        const Items<z32s> made = itemsOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
        const Items<z16s> mask = itemsOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
        // Multiplying by 31 at each step makes the sum depend on the order of the pixels as well
        // as on their values. It wraps at 32 bits, and a z64f holds any such number exactly.
        z32u sum = 0;
        for (z64s i = 0; i < made.count; ++i) sum = sum * 31 + z32u(made[i]) * 7 + z32u(mask[i]);
        return sum;
    }

    zAssembly* library = nullptr;
    Owned<RvoGlobalParams> params;
    Owned<RVOElementSurfaceData> surface;
    Owned<zArray2> heights;
};

// The first call fills 50 million pixels. measure() makes it ahead of its loop, so that isn't
// timed.
Scan& scan() { return shared<Scan>(); }

// Calls run() on the map of a new scan, which `filters` have gone over.
template <class Run> void measure(benchmark::State& state, z32s filters, Run&& run) {
    Owned<RvoJobQueue> queue;
    RvoJobQueue_Construct(queue.out(), z32s(state.range(0)), nullptr);
    RVOElementSurfaceData_SetJobQueue(scan().surface, queue);
    // Each bit of `filters` is one switch: 1 for outliers, 2 for smoothing, 4 for gaps. A 2 gives
    // 0, 1, 0 in these three calls, and 7 turns all three on.
    RvoGlobalParams_SetOutlierEliminating(scan().params, filters & 1, 2, 1);
    RvoGlobalParams_SetSmoothing(scan().params, filters >> 1 & 1, 3, 1);
    RvoGlobalParams_SetGapsFilling(scan().params, filters >> 2 & 1, 8, 1);
    for (auto _ : state) run(state);
    state.counters["checksum"] = scan().checksum();
    // The queue ends with this function but the surface lives on, so it must not keep the pointer.
    RVOElementSurfaceData_SetJobQueue(scan().surface, nullptr);
}

void filterScan(benchmark::State& state, z32s filters) {
    measure(state, filters, [](benchmark::State&) { scan().feed(); });
}
void inMilliseconds(benchmark::internal::Benchmark* all) {
    // The CPU time of the whole process shows what the workers spend together, beside the real
    // time that passes.
    all->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}
BENCHMARK_CAPTURE(filterScan, none, 0)->Arg(8)->Apply(inMilliseconds);
BENCHMARK_CAPTURE(filterScan, outliers, 1)->Arg(8)->Apply(inMilliseconds);
BENCHMARK_CAPTURE(filterScan, smoothing, 2)->Arg(8)->Apply(inMilliseconds);
BENCHMARK_CAPTURE(filterScan, gaps, 4)->Arg(8)->Apply(inMilliseconds);
// The argument is the number of workers. Running with 1 and with 8 lets the two checksums be
// compared.
BENCHMARK_CAPTURE(filterScan, all, 7)->Arg(1)->Arg(8)->Apply(inMilliseconds);

void CorrectVibration(benchmark::State& state) {
    Owned<RvoGeomVibration> tool;
    Owned<RvoElementItem> item;
    RvoGeomVibration_Construct(tool.out(), nullptr);
    RvoElementItem_Construct(item.out(), nullptr);
    RvoElementItem_SetLowThreshold(item, 1);
    RvoElementItem_SetSurface(item, scan().surface);
    RvoElementItem_SetDetectionMode(item, 1);
    // The map is made anew before each pass with the clock stopped, so no pass starts from a map
    // the tool has already been over.
    measure(state, 0, [&](benchmark::State& running) {
        running.PauseTiming();
        scan().feed();
        running.ResumeTiming();
        RvoGeomVibration_Run(tool, item);
    });
}
BENCHMARK(CorrectVibration)->Arg(1)->Arg(8)->Apply(inMilliseconds);

}
