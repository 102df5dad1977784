#include "Utilities/RvoJobQueue.h"

#include "Platform/Class.h"
#include "Platform/zThread.h"

namespace {

struct Job {
    RvoJobFunction function;
    void* context;
    z64u index;
};
static_assert(sizeof(Job) == 24);

enum class State : z32s { Idle, Running, Quit };

constexpr z64s pollingTime = 100; // microseconds until a worker without a job looks at the state again

}

struct RvoJobQueue : zObject {
    ~RvoJobQueue();

    OwnedWithItems<zArray1> threads;
    Owned<zMsgQueue> jobs;
    Owned<zSemaphore> done; // posted for every job that has returned
    Owned<zSemaphore> work; // wakes idle workers

    Owned<zLock> lock; // guards what follows
    State state = State::Idle;
    zResult status = 1; // what the first failing job of the batch returned
    z32s pending = 0;   // jobs added that haven't returned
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

State stateOf(RvoJobQueue& queue) {
    const Locked locked(queue);
    return queue.state;
}

void setState(RvoJobQueue& queue, State state) {
    const Locked locked(queue);
    queue.state = state;
}

// ---- workers

// Records what a job returned and gives the number of jobs that are left.
z32s complete(RvoJobQueue& queue, zResult result) {
    const Locked locked(queue);
    if (queue.status == 1) queue.status = result;
    return --queue.pending;
}

zResult runJobs(void* context) {
    RvoJobQueue& queue = *static_cast<RvoJobQueue*>(context);
    for (;;) {
        const State state = stateOf(queue);
        if (state == State::Quit) return 1;
        if (state == State::Idle) {
            TRY(zSemaphore_Wait(queue.work, zTimeout_Infinite));
            continue;
        }
        Job job;
        if (zMsgQueue_Remove(queue.jobs, &job, pollingTime) != 1) continue;
        if (complete(queue, job.function(job.context, job.index)) < 0) return 0;
        TRY(zSemaphore_Post(queue.done));
    }
}

zResult startThread(RvoJobQueue& queue, zThread*& thread, z64s index) {
    zText32 name;
    z32s priorityClass, offset;
    TRY(zStrPrintf(name, sizeof name, "RvoJobQueue-%u", z32u(index)));
    TRY(zThread_Construct(&thread, nullptr));
    TRY(xzThread_ConvertLegacyPriorty(0, &priorityClass, &offset));
    TRY(zThread_SetPriority(thread, priorityClass, offset));
    TRY(zThread_SetName(thread, name));
    return zThread_Start(thread, runJobs, &queue);
}

zResult start(RvoJobQueue& queue, z64u threadCount) {
    TRY(zLock_Construct(queue.lock.out(), nullptr));
    TRY(zSemaphore_Construct(queue.done.out(), 0, nullptr));
    TRY(zSemaphore_Construct(queue.work.out(), 0, nullptr));
    TRY(zMsgQueue_Construct(queue.jobs.out(), typeOf<Job>(), nullptr));
    TRY(makeArray<zThread*>(queue.threads, z64s(threadCount)));
    const Items<zThread*> threads = itemsOf<zThread*>(queue.threads);
    for (z64s i = 0; i < threads.count; ++i) TRY(startThread(queue, threads[i], i));
    return 1;
}

// ---- batches

zResult wakeWorkers(RvoJobQueue& queue) {
    for (z64s i = zArray_Count(queue.threads); i > 0; --i) TRY(zSemaphore_Post(queue.work));
    return 1;
}

zResult waitForJobs(RvoJobQueue& queue) {
    while (RvoJobQueue_Count(&queue) != 0) TRY(zSemaphore_Wait(queue.done, zTimeout_Infinite));
    const Locked locked(queue);
    queue.state = State::Idle;
    return queue.status;
}

}

// The workers end first: they use everything else.
RvoJobQueue::~RvoJobQueue() {
    if (!threads) return;
    setState(*this, State::Quit);
    wakeWorkers(*this);
    threads.reset();
}

zResult RvoJobQueue_Construct(RvoJobQueue** queue, z64u threadCount, zAlloc* allocator) {
    if (threadCount == 0) return zFailure_BadArgument;
    return construct(queue, allocator, [&](RvoJobQueue& made) { return start(made, threadCount); });
}

zResult RvoJobQueue_VInitClone(RvoJobQueue*, RvoJobQueue*, zAlloc*) { return zFailure_CannotClone; }

zResult RvoJobQueue_RunIndexedBatch(RvoJobQueue* queue, RvoJobFunction function, void* context, z64u count) {
    CHECK(queue);
    TRY(RvoJobQueue_Begin(queue));
    while (zSemaphore_Wait(queue->work, 0) == 1) {
    } // what earlier batches left over
    for (z64u i = 0; i < count; ++i) {
        TRY(RvoJobQueue_Add(queue, function, context, i));
        TRY(zSemaphore_Post(queue->work));
    }
    return waitForJobs(*queue);
}

zResult RvoJobQueue_Add(RvoJobQueue* queue, RvoJobFunction function, void* context, z64u index) {
    CHECK(queue);
    if (!function) return zFailure_BadArgument;
    const auto count = [&](z32s jobs) {
        const Locked locked(*queue);
        queue->pending += jobs;
    };
    const Job job{function, context, index};
    count(1);
    const zResult status = zMsgQueue_Add(queue->jobs, &job);
    if (status != 1) count(-1);
    return status;
}

zResult RvoJobQueue_Begin(RvoJobQueue* queue) {
    CHECK(queue);
    const Locked locked(*queue);
    queue->status = 1;
    queue->state = State::Running;
    return 1;
}

zResult RvoJobQueue_End(RvoJobQueue* queue) {
    CHECK(queue);
    if (RvoJobQueue_Count(queue) != 0) TRY(wakeWorkers(*queue));
    return waitForJobs(*queue);
}

zResult RvoJobQueue_Run(RvoJobQueue* queue) {
    CHECK(queue);
    TRY(RvoJobQueue_Begin(queue));
    return RvoJobQueue_End(queue);
}

z64s RvoJobQueue_ThreadCount(RvoJobQueue* queue) {
    CHECK(queue);
    return zArray_Count(queue->threads);
}

z32s RvoJobQueue_Count(RvoJobQueue* queue) {
    CHECK(queue);
    const Locked locked(*queue);
    return queue->pending;
}

zResult RvoJobQueue_Status(RvoJobQueue* queue) {
    CHECK(queue);
    const Locked locked(*queue);
    return queue->status;
}
