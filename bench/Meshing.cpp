// 16 million points meshed with eight workers: one map of 4096 x 4096, and 16 maps of 1024 x 1024 from
// sensors beside one another, each turned a little, whose fields overlap by a fifth.
#include "Calibration/System/RvoSensorConfig.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"
#include "Polygonizing/Meshing/RvoQbPolygonizing.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

// Generates the scans of one or several sensors and times turning them into one mesh. A Scan fills
// a surface once, sensor by sensor. Each iteration then takes the old mesh off the surface, runs a
// new tool and reads the facet count from the mesh that the surface holds afterwards. Both cases
// have the same number of points, 4096 x 4096 = 16 x 1024 x 1024, so their times can be compared.
constexpr zPoint3d64f scale = {0.01, 0.01, 0.001};

struct Scan {
    Scan(z32s sensors, z64s side) {
        // Set up once for all scans: a benchmark function may be called several times, and each
        // call builds its own Scan.
        static zAssembly* library = nullptr;
        if (!library) SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(params.out(), nullptr);
        RvoSensorConfig_Construct(config.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoSensorConfig_SetGlobalParams(config, params);
        RVOElementSurfaceData_SetGlobalParams(surface, params);
        RVOElementSurfaceData_SetRvoSensorConfig(surface, config);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        RvoGlobalParams_SetSensorCountEdit(params, sensors, 16, 1);
        for (z32s s = 0; s < sensors; ++s) addSensor(s, side);
    }
    void addSensor(z32s s, z64s side) {
        // A field 1024 points wide measures 10.24 and its neighbour starts 8.192 further on, which
        // leaves 2.048 in common. The sensors stand in rows of four: number 6 gets X = 16.384, Y =
        // 8.192 and C = 1.8.
        const z64f distance = 0.8 * z64f(side) * scale.x;
        const RvoCoordinate pose = {.X = s % 4 * distance, .Y = s / 4 * distance, .C = 0.3 * s};
        const RvoTransform3D frame = RvoGeomCommon_Transform3d(pose);
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        z32u noise = 1;
        for (z64s y = 0; y < side; ++y)
            for (z64s x = 0; x < side; ++x) {
                // The wave is evaluated at the point's place in the common frame, not in the
                // sensor's own. Otherwise the sensors would see different surfaces where their
                // fields overlap.
                const zPoint3d64f p = pointToOuter(frame, {z64f(x) * scale.x, z64f(y) * scale.y, 0});
                noise = noise * 1664525 + 1013904223;
                // Heights are stored in steps of scale.z, so the wave spans -2000 to 2000 at most;
                // the noise adds 0 to 3 steps.
                mapOf<z32s>(heights).at(y, x) =
                    z32s(std::lround((std::sin(p.x) + std::cos(p.y)) / scale.z)) + z32s(noise >> 30);
                mapOf<z16s>(mask).at(y, x) = noise >> 22 != 0; // one in a thousand is missing
            }
        // Must come first: the setters below name no sensor and act on the one chosen here.
        RVOElementSurfaceData_SetSensorIndex(surface, s);
        RVOElementSurfaceData_SetSensorCoordinate(surface, pose);
        RVOElementSurfaceData_SetScale(surface, scale);
        // release() gives the maps away, so that the owners in this method do not free them.
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
    }

    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RVOElementSurfaceData> surface;
};

void mesh(benchmark::State& state, z32s sensors, z64s side) {
    const Scan scan(sensors, side);
    z32s facets = 0;
    for (auto _ : state) {
        // Takes away the mesh of the iteration before, so that each run has to build its own.
        RVOElementSurfaceData_SetBcdFile(scan.surface, nullptr, 0);
        Owned<RvoQbPolygonizing> tool;
        RvoQbPolygonizing_Construct(tool.out(), nullptr);
        RvoQbPolygonizing_SetSurface(tool, scan.surface);
        RvoQbPolygonizing_RepairMode(tool, 1);
        RvoQbPolygonizing_SetTolerance(tool, 0.3);
        // A return of 1 is not enough; the tool must report success as well.
        if (RvoQbPolygonizing_Run(tool, nullptr) != 1 || !RvoQbPolygonizing_Success(tool))
            state.SkipWithError("no mesh");
        facets = RvoGeomBcd_FacetCount(RVOElementSurfaceData_BcdFile(scan.surface));
    }
    state.counters["facets"] = facets;
}
void MeshOneMap(benchmark::State& state) { mesh(state, 1, 4096); }
void MeshSixteenMaps(benchmark::State& state) { mesh(state, 16, 1024); }
BENCHMARK(MeshOneMap)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(MeshSixteenMaps)->Unit(benchmark::kMillisecond)->UseRealTime();

}
