// For pieces of work that take long, or not: whoever is done takes the next one.
#pragma once

#include "Utilities/RvoJobQueue.h"

#include <atomic>

// Calls work(i) for each i below `count`, in no particular order.
template <class Work> zResult runOneByOne(RvoJobQueue* queue, z64s count, Work&& work) {
    std::atomic<z64s> next = 0;
    auto takeAll = [&] {
        for (z64s i; (i = next++) < count;) work(i);
    };
    const z64s jobs = std::min(count, RvoJobQueue_ThreadCount(queue));
    if (jobs < 2) {
        takeAll();
        return 1;
    }
    return RvoJobQueue_ShareIndexedBatch(
        queue,
        [](void* context, z64u) -> zResult {
            (*static_cast<decltype(takeAll)*>(context))();
            return 1;
        },
        &takeAll, z64u(jobs));
}
