// The library's worker threads. A queue runs batches of jobs, one batch at a time.
#pragma once

#include "Platform/Declare.h"

#include <algorithm>
#include <type_traits>
#include <utility>

SXL_CLASS(RvoJobQueue);

using RvoJobFunction = zResult (*)(void* context, z64u index);

// Starts the workers, at least one. Destroying the queue ends them.
SXL_API zResult RvoJobQueue_Construct(RvoJobQueue** queue, z64u threadCount, zAlloc* allocator);
SXL_API zResult RvoJobQueue_VInitClone(RvoJobQueue* queue, RvoJobQueue* source, zAlloc* allocator);

// Calls function(context, i) for every i below `count` on the workers and waits for all of them. Returns 1,
// or what the first failing job returned; the others run nevertheless. A job can't run a batch on its own
// queue.
SXL_API zResult RvoJobQueue_RunIndexedBatch(RvoJobQueue* queue, RvoJobFunction function, void* context,
                                            z64u count);
// The same, but the calling thread takes jobs, too, instead of waiting for workers that still wake up.
SXL_API zResult RvoJobQueue_ShareIndexedBatch(RvoJobQueue* queue, RvoJobFunction function, void* context,
                                              z64u count);

// The steps of a batch. Jobs may be added before Begin; End runs them and waits until all have returned.
SXL_API zResult RvoJobQueue_Add(RvoJobQueue* queue, RvoJobFunction function, void* context, z64u index);
SXL_API zResult RvoJobQueue_Begin(RvoJobQueue* queue);
SXL_API zResult RvoJobQueue_End(RvoJobQueue* queue);
SXL_API zResult RvoJobQueue_Run(RvoJobQueue* queue); // Begin and End

SXL_API z64s RvoJobQueue_ThreadCount(RvoJobQueue* queue);
// Ends the workers and starts so many others, for all that know the queue. Without any, callers do the jobs.
SXL_API zResult RvoJobQueue_SetThreadCount(RvoJobQueue* queue, z64u threadCount);
SXL_API z32s RvoJobQueue_Count(RvoJobQueue* queue); // jobs that haven't returned yet
SXL_API zResult RvoJobQueue_Status(RvoJobQueue* queue);

// Cuts [first, last) into one band for each job and calls work(begin, end) for every band that isn't empty.
// Without a queue, or with fewer than two jobs, it is one call for the whole range on this thread. Work that
// keeps something for each job takes the job's number as a third argument.
template <class Work> zResult runInBands(RvoJobQueue* queue, z64s jobs, z64s first, z64s last, Work&& work) {
    const auto call = [&](z64s begin, z64s end, z64s job) -> zResult {
        if (begin >= end) return 1;
        if constexpr (std::is_invocable_v<Work&, z64s, z64s, z64s>)
            return work(begin, end, job);
        else
            return work(begin, end);
    };
    if (!queue || jobs < 2) return call(first, last, 0);

    const z64s band = (last - first) / jobs + 1;
    auto runBand = [&](z64s job) {
        const z64s begin = first + job * band;
        return call(begin, std::min(begin + band, last), job);
    };
    return RvoJobQueue_ShareIndexedBatch(
        queue, [](void* context, z64u job) { return (*static_cast<decltype(runBand)*>(context))(z64s(job)); },
        &runBand, z64u(jobs));
}

// The usual loop over large data: 0 to count - 1, or first to last - 1, in one band for each worker. Work
// with one argument is called for each of them, and can't fail.
//
//     return runInBands(queue, map.rows, [&](z64s begin, z64s end) -> zResult {
//         ...
//     });
//     return runInBands(queue, map.rows, [&](z64s y) { ... });
template <class Work> zResult runInBands(RvoJobQueue* queue, z64s first, z64s last, Work&& work) {
    const z64s jobs = RvoJobQueue_ThreadCount(queue);
    if constexpr (std::is_invocable_v<Work&, z64s>)
        return runInBands(queue, jobs, first, last, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) work(i);
            return 1;
        });
    else
        return runInBands(queue, jobs, first, last, work);
}
template <class Work> zResult runInBands(RvoJobQueue* queue, z64s count, Work&& work) {
    return runInBands(queue, 0, count, std::forward<Work>(work));
}
