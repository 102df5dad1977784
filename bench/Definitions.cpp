// What it costs to make the list of definitions anew, which a host waits for after many of its changes.

#include "ElementTree/RVOElement.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <benchmark/benchmark.h>

namespace {

// Times the making of the definition list for a job of planes that each offer 20 slots. With 1000
// items that is 20,000 offered slots, all set before the clock starts. The number of definitions
// is read once at the end.
void rebuildDefinitions(benchmark::State& state) {
    Owned<zAssembly> library;
    Owned<RvoElement> job;
    SxlLib_Construct(library.out());
    RvoElement_Construct(job.out(), nullptr);
    constexpr z32s slotsOfItem = 20;
    for (z64s i = 0; i < state.range(0); ++i) {
        RvoElementItem* item = nullptr;
        RvoElement_AddElementItem(job, &item, nullptr, RvoItemType_Plane);
        for (z32s slot = 0; slot < slotsOfItem; ++slot)
            RvoElementItem_SetEditItemValue(item, 20 + slot, RvoEditSlot_Offered);
    }
    for (auto _ : state) {
        // Marked as changed in every turn, so that each call faces the same work as after a host's
        // change.
        RvoGlobalParams_SetDefineChangeStatus(RvoElement_GlobalParams(job), 1);
        if (RvoElement_CreatDescribeMap(job) != 1) state.SkipWithError("the list failed");
    }
    state.counters["definitions"] = GetElement_DefineCount(job);
}
BENCHMARK(rebuildDefinitions)->ArgName("items")->Arg(1000)->Unit(benchmark::kMillisecond);

}
