// A copy of 16 million heights: what tools are compared with.
#pragma once

#include "Platform/Class.h"

#include <benchmark/benchmark.h>

// Times a plain copy of side * side heights, 64 MiB, as a yardstick. Including the header
// registers the benchmark, and the includer shares `side` for its own maps.
constexpr z64s side = 4096;

inline void CopyOfTheMap(benchmark::State& state) {
    Buffer<z32s> from, to;
    if (from.allocate(side * side) != 1 || to.allocate(side * side) != 1)
        return state.SkipWithError("out of memory");
    for (auto _ : state) {
        zMemCopy(to.data(), from.data(), z64u(from.size()) * sizeof(z32s));
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyOfTheMap)->Unit(benchmark::kMillisecond)->UseRealTime();
