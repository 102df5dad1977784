// What a run of a job costs beyond its tools: items that are only marked as measured, and items that fail,
// each with two references.

#include "ElementTree/RVOElement.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

namespace {

void runItems(benchmark::State& state, z32s command) {
    Owned<zAssembly> library;
    Owned<RvoElement> job;
    SxlLib_Construct(library.out());
    RvoElement_Construct(job.out(), nullptr);
    RvoElementItem* last[2] = {};
    for (z64s i = 0; i < state.range(0); ++i) {
        RvoElementItem* item = nullptr;
        RvoElement_AddElementItem(job, &item, nullptr, RvoItemType_Transform);
        RvoElementItem_SetCommand(item, command);
        for (RvoElementItem* reference : last)
            if (reference) zArrayList_Add(RvoElementItem_RefTab(item), &reference);
        last[i % 2] = item;
    }
    for (auto _ : state)
        if (RvoElement_Apply(job) != 1) state.SkipWithError("the run failed");
}
BENCHMARK_CAPTURE(runItems, marked, RvoCommand_AxesAlign)
    ->ArgName("items")
    ->Arg(1000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(runItems, failing, RvoCommand_SurfaceMatching)
    ->ArgName("items")
    ->Arg(1000)
    ->Unit(benchmark::kMicrosecond);

}
