#include "Library.h"
#include "Platform/zFile.h"
#include "Platform/zThread.h"

#include <atomic>
#include <numeric>
#include <vector>

namespace {

struct Shared {
    Shared() {
        EXPECT_EQ(zLock_Construct(lock.out(), nullptr), 1);
        EXPECT_EQ(zSemaphore_Construct(semaphore.out(), 0, nullptr), 1);
        EXPECT_EQ(zMsgQueue_Construct(queue.out(), typeOf<z64s>(), nullptr), 1);
    }

    Owned<zLock> lock;
    Owned<zSemaphore> semaphore;
    Owned<zMsgQueue> queue;
    std::vector<z64s> values;
};

Owned<zThread> start(zThreadFunction function, Shared& shared) {
    Owned<zThread> thread;
    EXPECT_EQ(zThread_Construct(thread.out(), nullptr), 1);
    EXPECT_EQ(zThread_SetName(thread, "a name longer than the system takes"), 1);
    EXPECT_EQ(zThread_Start(thread, function, &shared), 1);
    return thread;
}

}

TEST(Thread, IsWaitedForWhenDestroyed) {
    Shared shared;
    Owned<zThread> thread = start(
        [](void* context) -> zResult {
            auto& shared = *static_cast<Shared*>(context);
            zSemaphore_Wait(shared.semaphore, 20'000);
            shared.values.push_back(1);
            return 1;
        },
        shared);
    thread.reset();
    EXPECT_EQ(shared.values.size(), 1u);
    EXPECT_EQ(zThread_Construct(thread.out(), nullptr), 1); // and one that never started goes at once
}

TEST(MsgQueue, GivesEachItemToOneReaderInOrder) {
    constexpr z64s count = 20'000;
    Shared shared;
    const zThreadFunction readAll = [](void* context) -> zResult {
        auto& shared = *static_cast<Shared*>(context);
        z64s last = -1;
        for (z64s value; zMsgQueue_Remove(shared.queue, &value, zTimeout_Infinite) == 1 && value >= 0;) {
            EXPECT_GT(value, last);
            last = value;
            zLock_Enter(shared.lock);
            shared.values.push_back(value);
            zLock_Leave(shared.lock);
        }
        return 1;
    };
    {
        const Owned<zThread> readers[] = {start(readAll, shared), start(readAll, shared),
                                          start(readAll, shared)};
        for (z64s value = 0; value < count; ++value) ASSERT_EQ(zMsgQueue_Add(shared.queue, &value), 1);
        constexpr z64s end = -1;
        for (const auto& reader : readers) EXPECT_EQ(zMsgQueue_Add(shared.queue, &end), 1) << reader.get();
    }
    std::sort(shared.values.begin(), shared.values.end());
    std::vector<z64s> expected(count);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(shared.values, expected);
}

TEST(Semaphore, CountsPostsAndTimesOut) {
    const Shared shared;
    EXPECT_EQ(zSemaphore_Post(shared.semaphore), 1);
    EXPECT_EQ(zSemaphore_Post(shared.semaphore), 1);
    EXPECT_EQ(zSemaphore_Wait(shared.semaphore, 0), 1);
    EXPECT_EQ(zSemaphore_Wait(shared.semaphore, zTimeout_Infinite), 1);
    EXPECT_EQ(zSemaphore_Wait(shared.semaphore, 0), zFailure_TimeOut);

    Owned<zTimer> timer;
    ASSERT_EQ(zTimer_Construct(timer.out(), nullptr), 1);
    EXPECT_EQ(zTimer_Start(timer), 1);
    EXPECT_EQ(zSemaphore_Wait(shared.semaphore, 30'000), zFailure_TimeOut);
    EXPECT_GE(zTimer_Elapsed(timer), 15'000); // the ticks of some systems are coarse
    EXPECT_LT(zTimer_Elapsed(timer), 5'000'000);
}

TEST(MsgQueue, TakesManyItemsQuickly) {
    const Shared shared;
    constexpr z64s count = 300'000;
    const z64u start = zTimer_Now();
    for (z64s i = 0; i < count; ++i) ASSERT_EQ(zMsgQueue_Add(shared.queue, &i), 1);
    EXPECT_LT(zTimer_Now() - start, 5'000'000u);
    for (z64s i = 0, item; i < count; ++i) {
        ASSERT_EQ(zMsgQueue_Remove(shared.queue, &item, 0), 1);
        ASSERT_EQ(item, i);
    }
}

// 0 would read as "not found".
TEST(PlatformObjects, NullIsAFailureForWhatReportsAStatus) {
    z64s item = 0;
    const zResult results[] = {
        zStream_Read(nullptr, &item, 1),
        zStream_Write(nullptr, &item, 1),
        zStream_Seek(nullptr, 0),
        zStream_SeekEnd(nullptr, 0),
        zStream_Flush(nullptr),
        zThread_SetPriority(nullptr, 0, 0),
        zThread_SetName(nullptr, "name"),
        zThread_Start(nullptr, nullptr, nullptr),
        zLock_Enter(nullptr),
        zLock_Leave(nullptr),
        zSemaphore_Post(nullptr),
        zSemaphore_Wait(nullptr, 0),
        zMsgQueue_Add(nullptr, &item),
        zMsgQueue_Remove(nullptr, &item, 0),
        zTimer_Start(nullptr),
    };
    for (const zResult result : results) EXPECT_EQ(result, zFailure_BadArgument);
}
