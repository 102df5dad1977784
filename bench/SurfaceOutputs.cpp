// Outputs of 4096 x 4096 heights with eight workers.
#include "Shared.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "OutputManage/RvoTransOutMap.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

namespace {

constexpr z64s side = 4096;

struct Scan {
    Scan() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoElementItem_Construct(item.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 1);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, 1, 0);
        RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, 0);
        RvoElementItem_SetSurface(item, surface);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        z32u noise = 1;
        for (z64s y = 0; y < side; ++y)
            for (z64s x = 0; x < side; ++x) {
                noise = noise * 1664525 + 1013904223;
                mapOf<z32s>(heights).at(y, x) = z32s(x + y / 2 + (noise >> 29));
                mapOf<z16s>(mask).at(y, x) = noise >> 28 != 0;
            }
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoElementItem> item;
    Owned<RVOElementSurfaceData> surface;
};

Scan& scan() { return shared<Scan>(); }

void Copy(benchmark::State& state) {
    for (auto _ : state)
        if (RVOElementSurfaceData_CopyOutputSurface(scan().surface, 0) != 1) state.SkipWithError("no output");
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void Differences(benchmark::State& state) {
    RVOElementSurfaceData* surface = scan().surface;
    for (auto _ : state) {
        RVOElementSurfaceData_ResetSurfaceOutMap(surface);
        if (RVOElementSurfaceData_OutputDifferenceMap(surface, RVOElementSurfaceData_HeightMap(surface),
                                                      RVOElementSurfaceData_MaskMap(surface), 1, 2, 0) != 1)
            state.SkipWithError("no output");
    }
}
BENCHMARK(Differences)->Unit(benchmark::kMillisecond)->UseRealTime();

void turn(benchmark::State& state, z64f degrees) {
    RvoElementItem* item = scan().item; // the library is up from here on
    Owned<RvoTransOutMap> tool;
    RvoTransOutMap_Construct(tool.out(), nullptr);
    RvoTransOutMap_SetTransformation(tool, aboutZ(degrees * radiansPerDegree) * aboutX(0.01));
    for (auto _ : state)
        if (RvoTransOutMap_Run(tool, item, 0) != 1) state.SkipWithError("no output");
}
void TurnedALittle(benchmark::State& state) { turn(state, 3); }
void TurnedAside(benchmark::State& state) { turn(state, 87); } // rows become columns
BENCHMARK(TurnedALittle)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(TurnedAside)->Unit(benchmark::kMillisecond)->UseRealTime();

}
