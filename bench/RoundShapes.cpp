// Shafts and balls on 16 million heights, from the item to its results, beside copies of the map.
//
// "Shaft" and "Ball" have the radius as argument, in pixels; 0 stands for a plane map with neither.
#include "MapCopy.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "SurfaceGeometry/RoundShapes/RVOGeomCylinder.h"
#include "SurfaceGeometry/RoundShapes/RvoGeomSphere.h"

#include <cmath>

namespace {

// Makes a noisy plane, with a half sunk cylinder or ball on it if the radius is above 0, and times
// its detection. Both benchmarks hand their item type and their tool's functions to one template,
// which builds the Job before the timed loop. Each pass then makes a new tool and runs it, and the
// outcome is held against the radius: something has to be found exactly when there is a shape.
struct Job {
    Job(z32s type, z64f radius) {
        static zAssembly* library = nullptr;
        if (!library) SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        // The fixed start and the wrap at 32 bits give the same noise in each run of the program.
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            // (0.8, 0.6) has length 1, so `across` is the true distance from a slanting axis
            // through column 2000, row 2100: 8 to the right and 6 down give 10.
            const z64f x = z64f(i % side) - 2000, y = z64f(i / side) - 2100, across = 0.8 * x + 0.6 * y;
            const z64f square =
                radius * radius - (type == RvoItemType_Sphere ? x * x + y * y : across * across);
            // With radius 200 the middle is 100 pixels high, and the shape meets the plane about
            // 173 pixels out. With radius 0 `square` is not above 0 anywhere, which leaves the
            // plane.
            const z64f height = square > 0 ? std::sqrt(square) - radius / 2 : 0; // half of it is sunk
            // A pixel is 0.02 wide and a height step 0.001, so 20 steps to the pixel keep the
            // shape round.
            itemsOf<z32s>(heights)[i] = z32s(std::max(height, 0.0) * 20) + z32s(random >> 29);
            // Six bits of the random number decide, so about one pixel in 64 is missing.
            itemsOf<z16s>(mask)[i] = (random >> 8 & 63) != 0;
        }
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {0.02, 0.02, 0.001});
        RvoElementItem_Construct(item.out(), nullptr);
        RvoElementItem_SetType(item, type);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetSensorIndex(item, 0);
    }

    Owned<RvoJobQueue> queue;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
};

template <class Tool>
void measure(benchmark::State& state, z32s type, zResult (*construct)(Tool**, zAlloc*),
             zResult (*run)(Tool*, RvoElement*, RvoElementItem*)) {
    Job job(type, z64f(state.range(0)));
    for (auto _ : state) {
        // Each pass starts without a normal map, whatever the pass before it left on the surface.
        RVOElementSurfaceData_SetNormalMap(job.surface, nullptr);
        Owned<Tool> tool;
        construct(tool.out(), nullptr);
        run(tool, nullptr, job.item);
        // The flag has to be 1 for a positive radius and 0 for the plane alone.
        if (RvoElementItem_IsMeasured(job.item) != (state.range(0) > 0)) state.SkipWithError("wrong result");
    }
}

void Shaft(benchmark::State& state) {
    measure(state, RvoItemType_Cylinder, RVOGeomCylinder_Construct, RVOGeomCylinder_Run);
}
void Ball(benchmark::State& state) {
    measure(state, RvoItemType_Sphere, RvoGeomSphere_Construct, RvoGeomSphere_RunDetection);
}
BENCHMARK(Shaft)->Arg(0)->Arg(20)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Ball)->Arg(0)->Arg(100)->Arg(2000)->Unit(benchmark::kMillisecond)->UseRealTime();

}
