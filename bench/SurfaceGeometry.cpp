// Planes and normals on a million heights, of which a fifth are outliers, beside a plain copy of the map.
#include "Shared.h"

#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.h"
#include "SurfaceGeometry/RVONormalMap.h"

#include <benchmark/benchmark.h>

namespace {

constexpr z64s side = 1000;
constexpr zPoint3d64f scale = {0.02, 0.02, 0.001};

struct Maps {
    Maps() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        makeMap<z32s>(heights, side, side);
        makeMap<z32s>(copy, side, side);
        makeMap<z16s>(mask, side, side);
        makeMap<zPoint3d16s>(normals, side, side);
        makeArray<zPoint3d64f>(points, side * side);
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            const z32s noise = z32s(random >> 28), outlier = random >> 8 & 0xFFF;
            const z64s x = i % side, y = i / side;
            const z32s height = z32s(x / 2 - y / 4) + noise + (i * 7 % 5 == 0 ? outlier : 0);
            itemsOf<z32s>(heights)[i] = height;
            itemsOf<zPoint3d64f>(points)[i] = {z64f(x) * scale.x, z64f(y) * scale.y, height * scale.z};
        }
    }
    void resetMask() { std::fill_n(itemsOf<z16s>(mask).data, side * side, 1); }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<zArray2> heights, copy, mask, normals;
    Owned<zArray1> points;
};

Maps& maps() { return shared<Maps>(); }

void Copy(benchmark::State& state) {
    for (auto _ : state) zArray2_Assign(maps().copy, maps().heights);
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void RobustPlane(benchmark::State& state) { // works on one thread
    for (auto _ : state) {
        maps().resetMask();
        Owned<RvoSinglePlane> fitter;
        RvoSinglePlane_Construct(fitter.out(), nullptr);
        RvoSinglePlane_SetScale(fitter, &scale);
        RvoSinglePlane_SetUpRegion(fitter, maps().heights, maps().mask, z32s(state.range(0)), 1);
        RvoSinglePlane_CalHeightMapDecision(fitter, 5);
        RvoSinglePlane_CalHeightMap(fitter, 5, 5);
        if (!RvoSinglePlane_Success(fitter)) state.SkipWithError("no plane");
    }
}
BENCHMARK(RobustPlane)->ArgName("mode")->Arg(0)->Arg(2)->Unit(benchmark::kMillisecond)->UseRealTime();

void MainSemiPlane(benchmark::State& state) {
    for (auto _ : state) {
        maps().resetMask();
        Owned<RvoSinglePlane> fitter;
        RvoSinglePlane_Construct(fitter.out(), nullptr);
        RvoSinglePlane_SetScale(fitter, &scale);
        RvoSinglePlane_SearchMainSemiPlane(fitter, maps().heights, maps().mask, 1, 0, 0, 5, 5, 5);
    }
}
BENCHMARK(MainSemiPlane)->Unit(benchmark::kMillisecond)->UseRealTime();

void PlaneThroughPoints(benchmark::State& state) {
    for (auto _ : state) {
        Owned<RvoSinglePlane> fitter;
        RvoSinglePlane_Construct(fitter.out(), nullptr);
        z64f result[6];
        RvoSinglePlane_RunPointArray(fitter, maps().points, 2, result, 1);
    }
}
BENCHMARK(PlaneThroughPoints)->Unit(benchmark::kMillisecond)->UseRealTime();

void Normals(benchmark::State& state) {
    for (auto _ : state) {
        Owned<RvoNormalMap> tool;
        RvoNormalMap_Construct(tool.out(), nullptr);
        RvoNormalMap_SetJobQueue(tool, maps().queue);
        RvoNormalMap_SetMaskMap(tool, maps().mask, 1);
        if (state.range(0))
            RvoNormalMap_ContourMap(tool, maps().heights, maps().normals, &scale, z32s(state.range(0)), 1);
        else
            RvoNormalMap_NormalVectorMap(tool, maps().heights, maps().normals, &scale);
    }
}
BENCHMARK(Normals)
    ->ArgName("directions")
    ->Arg(0)
    ->Arg(8)
    ->Arg(360)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}
