// Smooths a mesh of a million vertices as every measured mesh is smoothed before it is stored; its curvature;
// its refinement from an eighth of the facets.

#include "WaveMesh.h"

#include "ElementTree/SxlLib.h"
#include "MeshData/Planes/RvoBcdCurvature.h"
#include "MeshData/Repair/RvOGeomBcdRefine.h"
#include "MeshData/Repair/RvoGeomBcdSmooth.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

namespace {

// Times three passes over a wave mesh, each through runWithJobs, which takes the number of workers
// from the benchmark's argument. The source mesh is built once per call and cloned for each
// iteration with the clock stopped, so that each pass starts from the same mesh. The Library is
// the first local there and so is destroyed last, after the meshes and the queue.
struct Library {
    Library() { SxlLib_Construct(&assembly); }
    ~Library() { xzObject_DestroyImpl(assembly); }
    zAssembly* assembly = nullptr;
};

template <class Run> void runWithJobs(benchmark::State& state, z32s columns, z32s rows, Run&& run) {
    const Library library;
    const Owned<RvoGeomBcd> source = waveMesh(columns, rows);
    Owned<RvoJobQueue> queue;
    // For one worker no queue is made, and the mesh is handed a null queue from the empty owner.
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
    // 125,000 points, an eighth of the million in the other two passes.
    runWithJobs(state, 500, 250, [](RvoGeomBcd* mesh) { return RvoGeomBcd_RefineSurface(mesh, 8); });
}

void withWorkers(benchmark::internal::Benchmark* bench) {
    for (const z32s workers : {1, 4, 8}) bench->Arg(workers);
    // The CPU time is summed over all threads of the process and so includes the workers; the wall
    // time decides how many iterations are run.
    bench->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}
BENCHMARK(smooth)->Apply(withWorkers);
BENCHMARK(curvature)->Apply(withWorkers);
BENCHMARK(refine)->Arg(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

}
