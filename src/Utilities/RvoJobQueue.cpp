// A batch is a range of tickets. Whoever is free takes the next one in a single atomic step: no job needs a
// lock or a call to the system. Tools run many short batches in a row, so workers stay awake for a moment
// after each.
#include "Utilities/RvoJobQueue.h"

#include "Platform/Class.h"
#include "Platform/Sleep.h"
#include "Platform/zThread.h"

#include <atomic>
#include <limits>

namespace {

struct Job {
    RvoJobFunction function;
    void* context;
    z64u index;
};
static_assert(sizeof(Job) == 24);

enum class Caller { Waits, Helps };

}

struct RvoJobQueue : zObject {
    ~RvoJobQueue();

    OwnedWithItems<zArray1> threads;
    Owned<zMsgQueue> jobs; // added one by one; End runs them as a batch
    std::atomic<z32s> added = 0;

    Owned<zLock> lock; // held while a batch runs
    Job first = {};    // of the batch; changes only when all its jobs have returned
    z64u firstTicket = 0;
    std::atomic<z64u> nextTicket = 0, endOfTickets = 0;
    std::atomic<z32s> pending = 0;   // jobs of the batch that haven't returned
    std::atomic<zResult> status = 1; // what the first failing job of the batch returned

    std::atomic<z32s> calls = 0; // changes when workers have to look what there is to do
    std::atomic<bool> quits = false;
};
DEFINE_CLASS(RvoJobQueue, {zMethod_VInitClone, RvoJobQueue_VInitClone});

namespace {

class Locked {
public:
    explicit Locked(RvoJobQueue& queue) : lock_(queue.lock) { zLock_Enter(lock_); }
    ~Locked() { zLock_Leave(lock_); }
    Locked(const Locked&) = delete;

private:
    zLock* lock_;
};

// Returns when the value isn't `old` any more. To fall asleep and be woken takes longer than most pauses
// between two batches; a single processor has to go to the others at once.
void waitForChange(const std::atomic<z32s>& value, z32s old) {
    constexpr z64u patience = 30; // microseconds
    if (zThread_ProcessorCount() > 1)
        for (const z64u start = zTimer_Now(); value == old && zTimer_Now() - start < patience;)
            for (z32s i = 0; i < 16 && value == old; ++i) {
#if defined(__x86_64__)
                __builtin_ia32_pause();
#endif
            }
    sleepWhile(value, old);
}

// ---- workers

void runJobs(RvoJobQueue& queue) {
    for (z64u ticket = queue.nextTicket; ticket < queue.endOfTickets;) {
        if (!queue.nextTicket.compare_exchange_weak(ticket, ticket + 1)) continue;
        const Job& first = queue.first;
        const zResult result = first.function(first.context, first.index + ticket - queue.firstTicket);
        zResult none = 1;
        if (result != 1) queue.status.compare_exchange_strong(none, result);
        if (--queue.pending == 0) wakeAll(queue.pending);
        ticket = queue.nextTicket;
    }
}

zResult work(void* context) {
    RvoJobQueue& queue = *static_cast<RvoJobQueue*>(context);
    for (;;) {
        const z32s call = queue.calls;
        if (queue.quits) return 1;
        runJobs(queue);
        waitForChange(queue.calls, call);
    }
}

void callWorkers(RvoJobQueue& queue) {
    ++queue.calls;
    wakeAll(queue.calls);
}

zResult startThread(RvoJobQueue& queue, zThread*& thread, z64s index) {
    zText32 name;
    z32s priorityClass, offset;
    TRY(zStrPrintf(name, sizeof name, "RvoJobQueue-%u", z32u(index)));
    TRY(zThread_Construct(&thread, nullptr));
    TRY(xzThread_ConvertLegacyPriorty(0, &priorityClass, &offset));
    TRY(zThread_SetPriority(thread, priorityClass, offset));
    TRY(zThread_SetName(thread, name));
    return zThread_Start(thread, work, &queue);
}

zResult startWorkers(RvoJobQueue& queue, z64u threadCount) {
    TRY(makeArray<zThread*>(queue.threads, z64s(threadCount)));
    const Items<zThread*> threads = itemsOf<zThread*>(queue.threads);
    for (z64s i = 0; i < threads.count; ++i) TRY(startThread(queue, threads[i], i));
    return 1;
}

void endWorkers(RvoJobQueue& queue) {
    if (!queue.threads) return;
    queue.quits = true;
    callWorkers(queue);
    queue.threads.reset();
    queue.quits = false;
}

zResult start(RvoJobQueue& queue, z64u threadCount) {
    TRY(zLock_Construct(queue.lock.out(), nullptr));
    TRY(zMsgQueue_Construct(queue.jobs.out(), typeOf<Job>(), nullptr));
    return startWorkers(queue, threadCount);
}

// ---- batches, with the lock held

// So many of the jobs are `added` ones.
void runBatch(RvoJobQueue& queue, const Job& first, z32s count, Caller caller, z32s added = 0) {
    if (count == 0) return;
    queue.first = first;
    queue.firstTicket = queue.endOfTickets;
    queue.pending += count;
    queue.added -= added;
    queue.endOfTickets += z64u(count);
    callWorkers(queue);
    if (caller == Caller::Helps || !queue.threads) runJobs(queue);
    for (z32s left; (left = queue.pending) != 0;) waitForChange(queue.pending, left);
}

zResult runAddedJob(void* context, z64u) {
    Job job;
    TRY(zMsgQueue_Remove(static_cast<RvoJobQueue*>(context)->jobs, &job, 0));
    return job.function(job.context, job.index);
}

zResult finish(RvoJobQueue& queue) {
    while (const z32s count = queue.added) // these may add others
        runBatch(queue, {runAddedJob, &queue, 0}, count, Caller::Waits, count);
    return queue.status;
}

zResult runIndexedBatch(RvoJobQueue& queue, const Job& first, z64u count, Caller caller) {
    if (count > 0 && !first.function) return zFailure_BadArgument;
    if (count > z64u(std::numeric_limits<z32s>::max())) return zFailure_BadArgument;
    const Locked locked(queue);
    queue.status = 1;
    runBatch(queue, first, z32s(count), caller);
    return finish(queue);
}

}

// The workers end first: they use everything else.
RvoJobQueue::~RvoJobQueue() { endWorkers(*this); }

zResult RvoJobQueue_Construct(RvoJobQueue** queue, z64u threadCount, zAlloc* allocator) {
    if (threadCount == 0) return zFailure_BadArgument;
    return construct(queue, allocator, [&](RvoJobQueue& made) { return start(made, threadCount); });
}

zResult RvoJobQueue_VInitClone(RvoJobQueue*, RvoJobQueue*, zAlloc*) { return zFailure_CannotClone; }

zResult RvoJobQueue_RunIndexedBatch(RvoJobQueue* queue, RvoJobFunction function, void* context, z64u count) {
    CHECK(queue);
    return runIndexedBatch(*queue, {function, context, 0}, count, Caller::Waits);
}

zResult RvoJobQueue_ShareIndexedBatch(RvoJobQueue* queue, RvoJobFunction function, void* context,
                                      z64u count) {
    CHECK(queue);
    return runIndexedBatch(*queue, {function, context, 0}, count, Caller::Helps);
}

zResult RvoJobQueue_Add(RvoJobQueue* queue, RvoJobFunction function, void* context, z64u index) {
    CHECK(queue);
    if (!function) return zFailure_BadArgument;
    const Job job{function, context, index};
    TRY(zMsgQueue_Add(queue->jobs, &job));
    ++queue->added;
    return 1;
}

zResult RvoJobQueue_Begin(RvoJobQueue* queue) {
    CHECK(queue);
    queue->status = 1;
    return 1;
}

zResult RvoJobQueue_End(RvoJobQueue* queue) {
    CHECK(queue);
    const Locked locked(*queue);
    return finish(*queue);
}

zResult RvoJobQueue_Run(RvoJobQueue* queue) {
    CHECK(queue);
    TRY(RvoJobQueue_Begin(queue));
    return RvoJobQueue_End(queue);
}

zResult RvoJobQueue_SetThreadCount(RvoJobQueue* queue, z64u threadCount) {
    CHECK(queue);
    const Locked locked(*queue);
    endWorkers(*queue);
    const zResult status = threadCount ? startWorkers(*queue, threadCount) : 1;
    if (status != 1) endWorkers(*queue);
    return status;
}

z64s RvoJobQueue_ThreadCount(RvoJobQueue* queue) {
    CHECK(queue);
    return zArray_Count(queue->threads);
}

z32s RvoJobQueue_Count(RvoJobQueue* queue) {
    CHECK(queue);
    const z32s added = queue->added; // before they are moved to the others
    return added + queue->pending;
}

DEFINE_GETTER(RvoJobQueue, Status, zResult, status);
