// Planes in 16 million heights: a plate with rows of pads and some dirt, beside a plain copy of the map.
#include "MapCopy.h"
#include "Shared.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Planes/RvoSegmentPlanes.h"

namespace {

// Times two ways of running the plane segmentation on one shared scene. Both go through the same
// template, which takes the function to run as its argument. Surface and item stay from pass to
// pass, so each pass first sets the whole mask to 1 and makes a new tool. The list on the item is
// counted after the last pass and reported as the number of planes.
struct Scene {
    Scene() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(job.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoElementItem_Construct(item.out(), nullptr);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        // The mask is only allocated here: resetMask() has to fill it before a run.
        makeMap<z16s>(mask, side, side);
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            const z64s x = i % side, y = i / side;
            // Each tile of 512 pixels has a pad from 201 to 511 both ways, 311 pixels wide, with
            // 201 pixels of plate between neighbours.
            const bool isPad = x % 512 > 200 && y % 512 > 200;
            // Noise is 0 to 15. One pixel in a hundred or so also gets dirt of up to 4095, five
            // times the height of a pad.
            const z32s noise = z32s(random >> 28), dirt = random % 100 == 0 ? z32s(random >> 20) : 0;
            // The plate rises by one step every 8 columns, since x / 8 is a whole division.
            itemsOf<z32s>(heights)[i] = z32s(x / 8) + noise + dirt + (isPad ? 800 : 0);
        }
        RvoGlobalParams_SetSensorCount(job, 1);
        RVOElementSurfaceData_SetGlobalParams(surface, job);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {0.02, 0.02, 0.001});
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetGlobalParams(item, job);
        RvoElementItem_SetSensorIndex(item, 0);
    }
    // Writes straight into the map that the surface holds. Segment() calls it inside the loop, so
    // the fill is part of the measured time.
    void resetMask() {
        std::fill_n(itemsOf<z16s>(RVOElementSurfaceData_MaskMap(surface)).data, side * side, z16s(1));
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> job;
    Owned<RVOElementSurfaceData> surface;
    Owned<RvoElementItem> item;
};

Scene& scene() { return shared<Scene>(); }

template <zResult run(RvoSegmentPlanes*, RvoElementItem*)> void Segment(benchmark::State& state) {
    for (auto _ : state) {
        scene().resetMask();
        Owned<RvoSegmentPlanes> tool;
        RvoSegmentPlanes_Construct(tool.out(), nullptr);
        run(tool, scene().item);
    }
    // Counts what is on the list after the last pass.
    state.counters["planes"] = double(zArrayList_Count(RvoElementItem_ExtraParams(scene().item)));
}
BENCHMARK(Segment<RvoSegmentPlanes_Run>)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Segment<RvoSegmentPlanes_RunAll>)->Unit(benchmark::kMillisecond)->UseRealTime();

}
