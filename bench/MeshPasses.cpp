// Smooths a mesh of a million vertices as every measured mesh is smoothed before it is stored; its curvature;
// its refinement from an eighth of the facets.

#include "ElementTree/SxlLib.h"
#include "MeshData/RvoBcdCurvature.h"
#include "MeshData/RvoGeomBcd.h"
#include "MeshData/RvOGeomBcdRefine.h"
#include "MeshData/RvoGeomBcdSmooth.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

struct Library {
    Library() { SxlLib_Construct(&assembly); }
    ~Library() { xzObject_DestroyImpl(assembly); }
    zAssembly* assembly = nullptr;
};

Owned<RvoGeomBcd> waves(z32s columns, z32s rows) {
    RvoGeomBcdSettings settings;
    settings.vertexCount = columns * rows;
    settings.facetCount = 2 * (columns - 1) * (rows - 1);
    settings.sortMode = 1;
    Owned<RvoGeomBcd> mesh;
    RvoGeomBcd_Construct(mesh.out(), settings, nullptr);
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    RvoBcdFacet* facet = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
    for (z32s y = 0; y < rows; ++y)
        for (z32s x = 0; x < columns; ++x) {
            const z32s i = y * columns + x;
            vertices[i] = {x * 0.1f, y * 0.1f, z32f(5 * std::sin(x * 0.01) * std::cos(y * 0.013))};
            if (x + 1 == columns || y + 1 == rows) continue;
            *facet++ = {i, i + 1, i + columns + 1};
            *facet++ = {i, i + columns + 1, i + columns};
        }
    RvoGeomBcd_SetVertexCount(mesh, settings.vertexCount);
    RvoGeomBcd_SetFacetCount(mesh, settings.facetCount);
    return mesh;
}

template <class Run> void runWithJobs(benchmark::State& state, z32s columns, z32s rows, Run&& run) {
    const Library library;
    const Owned<RvoGeomBcd> source = waves(columns, rows);
    Owned<RvoJobQueue> queue;
    if (state.range(0) > 1) RvoJobQueue_Construct(queue.out(), z64u(state.range(0)), nullptr);
    for (auto _ : state) {
        state.PauseTiming();
        Owned<RvoGeomBcd> mesh;
        RvoGeomBcd_Clone(source, mesh.out());
        RvoGeomBcd_SetJobQueue(mesh, queue);
        state.ResumeTiming();
        if (run(mesh) != 1) state.SkipWithError("failed");
    }
}

void smooth(benchmark::State& state) {
    runWithJobs(state, 1000, 1000, [](RvoGeomBcd* mesh) { return RvoGeomBcd_SmoothFast(mesh, 5, 0.75, 0); });
}
void curvature(benchmark::State& state) {
    runWithJobs(state, 1000, 1000, [](RvoGeomBcd* mesh) { return RvoGeomBcd_ApplyCurvature(mesh, 2); });
}
void refine(benchmark::State& state) {
    runWithJobs(state, 500, 250, [](RvoGeomBcd* mesh) { return RvoGeomBcd_RefineSurface(mesh, 8); });
}

BENCHMARK(smooth)->Arg(1)->Arg(4)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(curvature)->Arg(1)->Arg(4)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(refine)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}
