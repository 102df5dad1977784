// The roughness of an area of 4 million pixels, with all parameters and with some of its pixels missing, and
// that of 500 profiles, with eight workers.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "ProfileGeometry/Roughness/AreaRoughness.h"
#include "ProfileGeometry/Roughness/ProfileRoughness.h"
#include "Utilities/Names/RvoCommand.h"
#include "Utilities/SeededRandom.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Lays maps computed from a formula under two items and times a measuring tool on one of them.
// Both benchmarks make their own Scene and differ in the item type, the settings and the tool.
// Scene and tool are made ahead of the timed loop, so the passes of one call share the same maps,
// item and tool. After the loop the item has to count as measured, or the benchmark reports an
// error.
constexpr z64s side = 2000;

struct Scene {
    explicit Scene(z64f missing) {
        // The static makes the library once for the process, although each call of a benchmark
        // function builds a new Scene.
        static zAssembly* const library = [] {
            zAssembly* made = nullptr;
            SxlLib_Construct(&made);
            return made;
        }();
        benchmark::DoNotOptimize(library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        for (z64s i = 0; i < side * side; ++i) {
            const z64f x = z64f(i % side), y = z64f(i / side);
            // A tilt, a wave and noise lie on top of each other. The tilt climbs to 999.5 at
            // column 1999, and the wave repeats after about 44 columns or 126 rows.
            itemsOf<z32s>(heights)[i] =
                z32s(100 * std::sin(x / 7 + y / 20) + x / 2 + 60 * randomAt(1, z64u(i)));
            // The comparison yields 1 or 0: with `missing` at 0.1, a pixel whose draw is 0.05 gets
            // 0 and counts as missing.
            itemsOf<z16s>(mask)[i] = randomAt(2, z64u(i)) >= missing;
        }
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {0.002, 0.002, 0.00001});
        for (Owned<RvoElementItem>* const item : {&group, &measured}) {
            RvoElementItem_Construct(item->out(), nullptr);
            RvoElementItem_SetSurface(*item, surface);
        }
        RvoElementItem_SetDecision(measured, 1);
        RvoElementItem_SetSensitivity1(measured, 3);
        RvoElementItem_SetDecision2(measured, 1);
        RvoElementItem_SetAngleMax(measured, 0.25);
        RvoElementItem_SetSearchMode(measured, 3);
        RvoElementItem_SetSensitivity4(measured, 1023);
    }
    // Members are destroyed from last to first: the items, then the surface set on them, then the
    // queue set on the surface.
    Owned<RvoJobQueue> queue;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> group, measured;
};

void Area(benchmark::State& state) {
    // The argument is a whole percentage, so 10 becomes 0.1.
    Scene scene(z64f(state.range(0)) / 100);
    RvoElementItem_SetType(scene.measured, RvoItemType_Plane);
    Owned<RvoRoughnessItem> tool;
    RvoRoughnessItem_Construct(tool.out(), nullptr);
    for (auto _ : state) RvoRoughnessItem_Run(tool, scene.measured);
    if (!RvoElementItem_IsMeasured(scene.measured)) state.SkipWithError("not measured");
}
// The work is spread over the queue's threads, which the CPU time of the calling thread would
// leave out. Real time covers it.
BENCHMARK(Area)->ArgName("percent missing")->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

void Profiles(benchmark::State& state) {
    Scene scene(0);
    RvoElementItem_SetType(scene.measured, RvoItemType_Contour);
    RvoElementItem_SetType(scene.group, RvoItemType_Group);
    // The tool runs on the child, while the next two settings go to its parent.
    RvoElementItem_AddChildItem(scene.group, scene.measured);
    RvoElementItem_SetSearchMode(scene.group, 250);
    RvoElementItem_SetDetectionOrder(scene.group, 2);
    for (z32s family = 0; family < 8; ++family)
        RvoElementItem_SetReservedInt(scene.measured, 0xFFFFF, family);
    Owned<RvoProfileRoughnessItem> tool;
    RvoProfileRoughnessItem_Construct(tool.out(), nullptr);
    for (auto _ : state) RvoProfileRoughnessItem_Run(tool, scene.measured);
    if (!RvoElementItem_IsMeasured(scene.measured)) state.SkipWithError("not measured");
}
BENCHMARK(Profiles)->Unit(benchmark::kMillisecond)->UseRealTime();

}
