#include "Platform/Class.h"
#include "Platform/Sleep.h"
#include "Platform/Type.x.h"
#include "Platform/zThread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <pthread.h>
#include <thread>

#if defined(_WIN32)
#include <windows.h>
#else
#include <sys/resource.h>
#endif
#if defined(__linux__)
#include <limits>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>
#endif

// ---- threads

struct zThread : zObject {
    ~zThread() {
        if (started) pthread_join(id, nullptr);
    }

    pthread_t id = {};
    bool started = false;
    z32s priority = 0;  // steps above normal
    char name[16] = ""; // as much as every system takes
    zThreadFunction function = nullptr;
    void* argument = nullptr;
};
static constinit zType zThreadRecord = builtInClass<zThread>("zThread");
zType* xxzThread_type = &zThreadRecord;

namespace {

void setPriority(z32s steps) {
#if defined(_WIN32)
    SetThreadPriority(GetCurrentThread(), steps);
#else
    setpriority(PRIO_PROCESS, 0, -5 * steps); // of the calling thread alone
#endif
}

void* run(void* context) {
    const zThread& thread = *static_cast<const zThread*>(context);
    if (*thread.name) pthread_setname_np(pthread_self(), thread.name);
    if (thread.priority != 0) setPriority(thread.priority);
    thread.function(thread.argument);
    return nullptr;
}

}

z32s zThread_ProcessorCount() {
    static const z32s count = std::max(1, z32s(std::thread::hardware_concurrency()));
    return count;
}

zResult zThread_Construct(zThread** thread, zAlloc* allocator) { return construct(thread, allocator); }

zResult xzThread_ConvertLegacyPriorty(z32s legacyPriority, z32s* priorityClass, z32s* offset) {
    if (!priorityClass || !offset) return zFailure_BadArgument;
    *priorityClass = 0;
    *offset = std::clamp(legacyPriority, -2, 2);
    return 1;
}

zResult zThread_SetPriority(zThread* thread, z32s priorityClass, z32s offset) {
    CHECK_BUILT_IN(thread);
    if (priorityClass != 0) return zFailure_BadArgument;
    thread->priority = offset;
    return 1;
}

zResult zThread_SetName(zThread* thread, const char* name) {
    CHECK_BUILT_IN(thread);
    return zStrCopy(thread->name, sizeof thread->name, name);
}

zResult zThread_Start(zThread* thread, zThreadFunction function, void* argument) {
    CHECK_BUILT_IN(thread);
    if (!function || thread->started) return zFailure_BadArgument;
    thread->function = function;
    thread->argument = argument;
    thread->started = pthread_create(&thread->id, nullptr, run, thread) == 0;
    return thread->started ? 1 : zFailure_System;
}

// ---- what threads share

struct zLock : zObject {
    std::mutex mutex;
};
static constinit zType zLockRecord = builtInClass<zLock>("zLock");
zType* xxzLock_type = &zLockRecord;

zResult zLock_Construct(zLock** lock, zAlloc* allocator) { return construct(lock, allocator); }

zResult zLock_Enter(zLock* lock) {
    CHECK_BUILT_IN(lock);
    lock->mutex.lock();
    return 1;
}

zResult zLock_Leave(zLock* lock) {
    CHECK_BUILT_IN(lock);
    lock->mutex.unlock();
    return 1;
}

namespace {

// Waits until `ready()` holds, for `timeout` microseconds at most.
template <class Ready>
zResult waitFor(std::condition_variable& change, std::unique_lock<std::mutex>& guard, z64s timeout,
                Ready ready) {
    if (timeout < 0) {
        change.wait(guard, ready);
        return 1;
    }
    if (timeout == 0) return ready() ? 1 : zFailure_TimeOut; // even an empty wait gives the processor away
    return change.wait_for(guard, std::chrono::microseconds(timeout), ready) ? 1 : zFailure_TimeOut;
}

}

struct zSemaphore : zObject {
    std::mutex mutex;
    std::condition_variable posted;
    z64s count = 0;
};
static constinit zType zSemaphoreRecord = builtInClass<zSemaphore>("zSemaphore");
zType* xxzSemaphore_type = &zSemaphoreRecord;

zResult zSemaphore_Construct(zSemaphore** semaphore, z64s count, zAlloc* allocator) {
    return construct(semaphore, allocator, [&](zSemaphore& made) -> zResult {
        made.count = count;
        return 1;
    });
}

zResult zSemaphore_Post(zSemaphore* semaphore) {
    CHECK_BUILT_IN(semaphore);
    {
        std::lock_guard guard(semaphore->mutex);
        ++semaphore->count;
    }
    semaphore->posted.notify_one();
    return 1;
}

zResult zSemaphore_Wait(zSemaphore* semaphore, z64s timeout) {
    CHECK_BUILT_IN(semaphore);
    std::unique_lock guard(semaphore->mutex);
    TRY(waitFor(semaphore->posted, guard, timeout, [&] { return semaphore->count > 0; }));
    --semaphore->count;
    return 1;
}

#if defined(__linux__)

void sleepWhile(const std::atomic<z32s>& value, z32s old) {
    while (value == old) syscall(SYS_futex, &value, FUTEX_WAIT_PRIVATE, old, nullptr, nullptr, 0);
}

void wakeAll(const std::atomic<z32s>& value) {
    syscall(SYS_futex, &value, FUTEX_WAKE_PRIVATE, std::numeric_limits<z32s>::max(), nullptr, nullptr, 0);
}

#else

namespace {
// Never destroyed: workers of a host that doesn't clean up sleep on when the program ends.
std::mutex& sleepers = *new std::mutex;
std::condition_variable& changed = *new std::condition_variable;
}

void sleepWhile(const std::atomic<z32s>& value, z32s old) {
    std::unique_lock guard(sleepers);
    changed.wait(guard, [&] { return value != old; });
}

void wakeAll(const std::atomic<z32s>&) {
    { const std::lock_guard guard(sleepers); } // who has seen the old value is asleep by now
    changed.notify_all();
}

#endif

struct zMsgQueue : zObject {
    std::mutex mutex;
    std::condition_variable added;
    z64s itemSize = 0;
    Buffer<char> items;
    z64s taken = 0; // bytes at the start of `items` that have gone out
    z64s room = 0;  // bytes that `items` has memory for
};
static constinit zType zMsgQueueRecord = builtInClass<zMsgQueue>("zMsgQueue");
zType* xxzMsgQueue_type = &zMsgQueueRecord;

zResult zMsgQueue_Construct(zMsgQueue** queue, zType* itemType, zAlloc* allocator) {
    return construct(queue, allocator, [&](zMsgQueue& made) -> zResult {
        made.itemSize = zType_Size(itemType);
        return made.itemSize > 0 ? 1 : zFailure_BadArgument;
    });
}

namespace {

// Moves the waiting items to the front once more have gone out than wait.
void reuseSpace(zMsgQueue& queue) {
    const z64s waiting = queue.items.size() - queue.taken;
    if (waiting >= queue.taken) return;
    zMemCopy(queue.items.data(), queue.items.data() + queue.taken, z64u(waiting));
    queue.items.shorten(waiting);
    queue.taken = 0;
}

zResult append(zMsgQueue& queue, const void* item) {
    std::lock_guard guard(queue.mutex);
    reuseSpace(queue);
    const z64s end = queue.items.size();
    if (end + queue.itemSize > queue.room) {
        const z64s room = 2 * (end + queue.itemSize);
        TRY(queue.items.reserve(room));
        queue.room = room;
    }
    TRY(queue.items.resize(end + queue.itemSize));
    return zMemCopy(queue.items.data() + end, item, z64u(queue.itemSize));
}

}

zResult zMsgQueue_Add(zMsgQueue* queue, const void* item) {
    CHECK_BUILT_IN(queue);
    if (!item) return zFailure_BadArgument;
    TRY(append(*queue, item));
    queue->added.notify_one();
    return 1;
}

zResult zMsgQueue_Remove(zMsgQueue* queue, void* item, z64s timeout) {
    CHECK_BUILT_IN(queue);
    if (!item) return zFailure_BadArgument;
    std::unique_lock guard(queue->mutex);
    TRY(waitFor(queue->added, guard, timeout, [&] { return queue->taken < queue->items.size(); }));
    zMemCopy(item, queue->items.data() + queue->taken, z64u(queue->itemSize));
    queue->taken += queue->itemSize;
    return 1;
}
