// What a batch costs beyond its work: jobs that do nothing, one batch after the other, and after pauses (in
// microseconds) in which the workers fall asleep.

#include "ElementTree/SxlLib.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

namespace {

void runEmptyJobs(benchmark::State& state) {
    const z64s jobs = state.range(0);
    const std::chrono::microseconds pause(state.range(1));
    Owned<zAssembly> library;
    Owned<RvoJobQueue> queue;
    SxlLib_Construct(library.out());
    RvoJobQueue_Construct(queue.out(), z64u(jobs), nullptr);
    for (auto _ : state) {
        state.PauseTiming();
        std::this_thread::sleep_for(pause);
        state.ResumeTiming();
        runInBands(queue, jobs, 0, jobs, [](z64s, z64s) -> zResult { return 1; });
    }
}
BENCHMARK(runEmptyJobs)
    ->ArgNames({"jobs", "pause"})
    ->ArgsProduct({{2, 8}, {0, 1000}})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

}
