// Contours on 16 million heights, from the item to its results, beside copies of the map.
#include "MapCopy.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "ProfileGeometry/RvoBandContour.h"
#include "ProfileGeometry/RvoPlanarContour.h"

#include <cmath>

namespace {

// A height in steps, or `nothing`.
constexpr z32s nothing = -32768;
// The radius is largest at angle 0, 1700 * 1.15 = 1955, which keeps the plate inside the map,
// whose edges are at least 2040 from the middle.
z32s plateAt(z64f x, z64f y) { // lobed, on nothing
    const z64f angle = std::atan2(y, x);
    return std::hypot(x, y) < 1700 * (1 + 0.1 * std::cos(2 * angle) + 0.05 * std::cos(3 * angle)) ? 1000
                                                                                                  : nothing;
}
z32s ringAt(z64f x, z64f y) { // on a plane
    const z64f radius = std::hypot(x, y);
    return radius > 1500 && radius < 1700 ? 3000 : 1000;
}
// The bands are centred on columns 2040 - 800 = 1240 and 2840. At 0.02 a column that is 24.8 and
// 56.8, where PlanarContour puts its regions; a change here must be made there too.
z32s bandsAt(z64f x, z64f) { return std::abs(std::abs(x) - 800) < 150 ? 3000 : 1000; }

// Holds the master maps and a surface that works on copies of them, together with the items of one
// benchmark. The constructor fills the masters, hands out the first copies and adds a contour
// item.
struct Job {
    explicit Job(z32s (*heightAt)(z64f, z64f)) {
        static zAssembly* library = nullptr;
        if (!library) SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            const z32s height = heightAt(z64f(i % side) - 2040, z64f(i / side) - 2050);
            // Noise of 0 to 7 steps is added to the stored value only. The mask tests the height
            // before the noise, or `nothing` would no longer be recognised.
            itemsOf<z32s>(heights)[i] = height + z32s(random >> 29);
            // Besides the places without a height, about one point in 64 is masked out at random.
            itemsOf<z16s>(mask)[i] = height != nothing && (random >> 8 & 63) != 0;
        }
        restore();
        RVOElementSurfaceData_SetScale(surface, {0.02, 0.02, 0.001});
        item = add(RvoItemType_Contour);
    }
    // Tools write into the maps.
    void restore() {
        // The masters are copied and stay untouched; release passes the copies on to the surface.
        // Whoever changes a master must call this for the surface to see it.
        Owned<zArray2> heightCopy, maskCopy;
        makeMap<z32s>(heightCopy, side, side);
        makeMap<z16s>(maskCopy, side, side);
        zArray2_Assign(heightCopy, heights);
        zArray2_Assign(maskCopy, mask);
        RVOElementSurfaceData_SetHeightMap(surface, heightCopy.release());
        RVOElementSurfaceData_SetMaskMap(surface, maskCopy.release());
    }
    RvoElementItem* add(z32s type, z32s command = 0, std::initializer_list<RvoElementItem*> references = {}) {
        RvoElementItem* made = nullptr;
        RvoElementItem_Construct(&made, nullptr);
        RvoElementItem_SetType(made, type);
        RvoElementItem_SetCommand(made, command);
        RvoElementItem_SetSurface(made, surface);
        RvoElementItem_SetSensorIndex(made, 0);
        for (RvoElementItem* reference : references) RvoElementItem_AddChildItem(made, reference);
        items[count++].reset(made);
        return made;
    }
    // Only the run is timed. The check and the fresh maps for the next run fall into the pause,
    // and the first run uses the maps set before the call. A null `measured` skips the check.
    template <class Run> void measure(benchmark::State& state, RvoElementItem* measured, Run&& run) {
        for (auto _ : state) {
            run();
            state.PauseTiming();
            if (measured && !RvoElementItem_IsMeasured(measured)) state.SkipWithError("nothing was found");
            restore();
            state.ResumeTiming();
        }
    }

    Owned<RvoJobQueue> queue;
    Owned<RVOElementSurfaceData> surface;
    Owned<zArray2> heights, mask;
    // Ten slots are all that add may fill, the constructor's contour included. PlanarContour needs
    // the most: eight.
    Owned<RvoElementItem> items[10];
    z32s count = 0;
    RvoElementItem* item;
};

void FreeContour(benchmark::State& state) {
    Job job(plateAt);
    constexpr z32s values = 32;
    RvoElementItem_CreateExtraType(job.item, RvoItemDataType_zPoint64f, values);
    for (z32s i = 0; i < values; ++i) {
        const zPoint64f zero = {};
        zArrayList_Add(RvoElementItem_ExtraParams(job.item), &zero);
    }
    Owned<RvoBandContour> tool;
    RvoBandContour_Construct(tool.out(), nullptr);
    job.measure(state, job.item, [&] { RvoBandContour_Run1(tool, job.item, 1, 1); });
}

void Ridge(benchmark::State& state) {
    Job job(ringAt);
    // The ring, at 3000 and more, gets mask value 2 and the plane keeps 1. Points that were masked
    // out stay 0.
    for (z64s i = 0; i < side * side; ++i)
        if (itemsOf<z32s>(job.heights)[i] > 2000) itemsOf<z16s>(job.mask)[i] *= 2;
    job.restore();
    Owned<RvoBandContour> tool;
    RvoBandContour_Construct(tool.out(), nullptr);
    job.measure(state, nullptr, [&] { RvoBandContour_Run(tool, job.item, 1); });
}

void Roof(benchmark::State& state) {
    Job job(ringAt);
    RvoElementItem* const plane = job.add(RvoItemType_Plane);
    // The ground of ringAt is 1000 steps of 0.001, so this plane at 1 lies on it. The ring stands
    // 2 above, and the threshold of 0.5 falls in between.
    RvoElementItem_SetCoordinate(plane, {.Z = 1});
    RvoElementItem_AddChildItem(job.item, plane);
    RvoElementItem_SetLowThreshold(job.item, 0.5);
    Owned<RvoBandContour> tool;
    RvoBandContour_Construct(tool.out(), nullptr);
    job.measure(state, job.item, [&] { RvoBandContour_Run2(tool, job.item, 1, 1); });
}

void PlanarContour(benchmark::State& state) {
    Job job(bandsAt);
    const auto addPlane = [&](z64f x) {
        RvoElementItem* const region = job.add(RvoItemType_Region, RvoCommand_RegionMask);
        // In y the region is centred at 40.96 and 81.92 long, the whole map. In x it is 20 wide,
        // around a band of about 6.
        RvoElementItem_SetCoordinate(region, {.X = x, .Y = side * 0.01});
        RvoElementItem_SetDimension(region, {20, side * 0.02, 0});
        RvoElementItem_SetDecision(region, 1);
        RvoElementItem* const plane = job.add(RvoItemType_Plane, RvoCommand_PlaneLine, {region});
        RvoElementItem_SetAngleMin(plane, 6);
        return plane;
    };
    RvoElementItem* const planes[] = {addPlane(24.8), addPlane(56.8)};
    // The order of the references is the order in which they are added to the item: the group of
    // contours, empty here, then the two planes.
    RvoElementItem* const item =
        job.add(RvoItemType_Transform, RvoCommand_AffineMaps,
                {job.add(RvoItemType_Group, RvoCommand_GroupContours),
                 job.add(RvoItemType_Group, RvoCommand_GroupPlaneLines, {planes[0], planes[1]})});
    RvoElementItem_SetDecision(item, 1);
    RvoElementItem_SetFilterWidth(item, 32);
    Owned<RvoSensorConfig> config;
    RvoSensorConfig_Construct(config.out(), nullptr);
    Owned<RvoPlanarContour> tool;
    RvoPlanarContour_Construct(tool.out(), nullptr);
    RvoPlanarContour_SetSensorConfig(tool, config);
    job.measure(state, item, [&] { RvoPlanarContour_Run(tool, item, 0); });
}

BENCHMARK(FreeContour)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Ridge)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Roof)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(PlanarContour)->Unit(benchmark::kMillisecond)->UseRealTime();

}
