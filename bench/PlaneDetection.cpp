// A plane on 16 million heights on two levels, from the item to its results. The mode is what the item looks
// for: the largest plane, the one above it, or all points.
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Flatness/RvoGeomPlane.h"

#include <benchmark/benchmark.h>

namespace {

// Times the detection of a plane on one surface in three modes. Job generates the surface and a
// plane item bound to it. The modes share this Job, so each call first sets its own mode on the
// item. Each iteration clears the item's status, runs a new tool on it and asks the item whether
// it was measured.
constexpr z64s side = 4096;

struct Job {
    Job() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            const z64s x = i % side, y = i / side;
            // A tilted plane whose columns beyond 2500 lie 300 steps, or 0.3, higher, with 0 to 15
            // steps of noise: x = 3000, y = 400 gives 1500 - 100 + 300 = 1700 plus noise. The
            // lower level has 2501 of the 4096 columns and so is the larger one.
            itemsOf<z32s>(heights)[i] = z32s(x / 2 - y / 4 + (x > 2500 ? 300 : 0)) + z32s(random >> 28);
            // Takes bits 8 to 13, apart from the top four that make the noise. They are all zero
            // for about one point in 64, which is then masked out.
            itemsOf<z16s>(mask)[i] = (random >> 8 & 63) != 0;
        }
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {0.02, 0.02, 0.001});
        RvoElementItem_Construct(item.out(), nullptr);
        RvoElementItem_SetType(item, RvoItemType_Plane);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetSensorIndex(item, 0);
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
};

void Plane(benchmark::State& state) {
    // Built on the first call and never destroyed, so that the 16 million points are generated
    // once for all modes.
    static Job& job = *new Job;
    RvoElementItem_SetDetectionMode(job.item, z32s(state.range(0)));
    for (auto _ : state) {
        // Without this the check below could pass on the result of the iteration before.
        RvoElementItem_SetMeasureStatus(job.item, 0);
        Owned<RvoGeomPlane> tool;
        RvoGeomPlane_Construct(tool.out(), nullptr);
        RvoGeomPlane_RunDetection(tool, nullptr, job.item);
        if (!RvoElementItem_IsMeasured(job.item)) state.SkipWithError("no plane");
    }
}
BENCHMARK(Plane)->ArgName("mode")->Arg(0)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}
