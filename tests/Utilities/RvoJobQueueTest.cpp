/*
 * Drives a queue of worker threads through its three ways in: indexed batches, jobs added one by
 * one and then run, and ranges cut into bands. A job gives 1 for success, and the waiting calls
 * give back 1 or the status of a failed job. Jobs leave their traces in atomics or in slots of
 * their own, which the tests read once the waiting call has returned. Some jobs spin until enough
 * others have started, so a missing thread shows as a hang, not as a failed check.
 */
#include "Utilities/RvoJobQueue.h"
#include "Library.h"
#include "Platform/zThread.h"

#include <array>
#include <atomic>
#include <ctime>
#include <string>
#include <thread>
#include <vector>

#include <pthread.h>

namespace {

// ASSERT macros don't compile in a function that returns a value, hence EXPECT: a failure is noted
// and the test goes on.
Owned<RvoJobQueue> makeQueue(z64u threadCount) {
    Owned<RvoJobQueue> queue;
    EXPECT_EQ(RvoJobQueue_Construct(queue.out(), threadCount, nullptr), 1);
    EXPECT_EQ(RvoJobQueue_ThreadCount(queue), z64s(threadCount));
    return queue;
}

std::string ownName() {
    char name[32] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    return name;
}

// Runs `job(index)` as one batch.
template <class Job> zResult runBatch(RvoJobQueue* queue, z64u count, Job job) {
    // The lambda captures nothing, so it converts to a plain function pointer, and the real job
    // travels as the context. `job` lives in this call's frame, so the batch must not return
    // before its last job has ended.
    return RvoJobQueue_RunIndexedBatch(
        queue, [](void* context, z64u index) -> zResult { return (*static_cast<Job*>(context))(index); },
        &job, count);
}

}

TEST(JobQueue, GivesTheSameBytesForAnyNumberOfWorkers) {
    const auto fill = [](z64u threadCount) {
        std::vector<z32u> values(10'000);
        const Owned<RvoJobQueue> queue = makeQueue(threadCount);
        // Each job writes its own element, so no lock is needed. Adding instead of assigning
        // exposes a job that ran twice: element 3 would be 20, not 10.
        EXPECT_EQ(runBatch(queue, values.size(), [&](z64u i) { return values[i] += z32u(i * i) + 1, 1; }), 1);
        EXPECT_EQ(RvoJobQueue_Count(queue), 0);
        return values;
    };
    const std::vector<z32u> expected = fill(1);
    for (z64u i = 0; i < expected.size(); ++i) ASSERT_EQ(expected[i], z32u(i * i) + 1);
    EXPECT_EQ(fill(3), expected);
    EXPECT_EQ(fill(8), expected);
}

TEST(JobQueue, ReportsTheFirstFailureAndRunsEveryJob) {
    const Owned<RvoJobQueue> queue = makeQueue(4);
    std::atomic<int> calls = 0;
    const zResult status = runBatch(queue, 100, [&](z64u i) {
        // Anything but 1 is a failure, even 0. Jobs 3 and 5 may end in either order, so both
        // statuses are accepted, but neither may stop the other jobs.
        return ++calls, i == 3 ? -3 : i == 5 ? 0 : 1;
    });
    EXPECT_TRUE(status == -3 || status == 0) << status;
    EXPECT_EQ(RvoJobQueue_Status(queue), status);
    EXPECT_EQ(calls, 100);
    // An empty batch succeeds without calling its job, and the earlier failure doesn't carry over.
    EXPECT_EQ(runBatch(queue, 0, [](z64u) { return 0; }), 1);
    EXPECT_EQ(runBatch(queue, 10, [](z64u) { return 1; }), 1);
}

TEST(JobQueue, RunsOnAllItsWorkersAtOnce) {
    const Owned<RvoJobQueue> queue = makeQueue(3);
    std::array<std::string, 3> names;
    std::atomic<int> missing = 3;
    // A worker that waits in here can't take another index, so three jobs need three threads.
    // Which one gets which index is open, hence the sorting below.
    const auto meet = [&](z64u i) {
        --missing;
        while (missing > 0) std::this_thread::yield(); // hangs unless all three run
        names[i] = ownName();
        return 1;
    };
    EXPECT_EQ(runBatch(queue, 3, meet), 1);
    std::sort(names.begin(), names.end());
#if !defined(_WIN32) // each module there sees the names that it gave itself
    EXPECT_EQ(names, (std::array<std::string, 3>{"RvoJobQueue-0", "RvoJobQueue-1", "RvoJobQueue-2"}));
#endif
}

TEST(JobQueue, RunsJobsThatWereAddedOneByOne) {
    const Owned<RvoJobQueue> queue = makeQueue(2);
    std::atomic<z64u> sum = 0;
    const RvoJobFunction add = [](void* sum, z64u index) -> zResult {
        *static_cast<std::atomic<z64u>*>(sum) += index;
        return 1;
    };
    for (int round = 0; round < 20; ++round) {
        sum = 0;
        // Each index fills its own decimal place, so a wrong sum tells which job was lost or
        // repeated.
        for (const z64u index : {1, 20, 300}) EXPECT_EQ(RvoJobQueue_Add(queue, add, &sum, index), 1);
        if (round == 0) {
            EXPECT_EQ(RvoJobQueue_Count(queue), 3); // later some run at once
        }
        EXPECT_EQ(RvoJobQueue_Run(queue), 1);
        EXPECT_EQ(sum, 321u);
        std::this_thread::sleep_for(std::chrono::microseconds(round * 20)); // workers fall asleep meanwhile
    }
}

TEST(JobQueue, WaitsForJobsThatJobsHaveAdded) {
    struct Chain {
        Owned<RvoJobQueue> queue = makeQueue(3);
        std::atomic<z32s> left = 100;
        static zResult run(void* context, z64u) {
            Chain& chain = *static_cast<Chain*>(context);
            // Each job adds the next while the counter is above 0, which makes 100 runs. The queue
            // is empty whenever the newest job has just been taken, so Run must also wait for jobs
            // still running.
            return --chain.left > 0 ? RvoJobQueue_Add(chain.queue, run, context, 0) : 1;
        }
    } chain;
    ASSERT_EQ(RvoJobQueue_Add(chain.queue, Chain::run, &chain, 0), 1);
    EXPECT_EQ(RvoJobQueue_Run(chain.queue), 1);
    EXPECT_EQ(chain.left, 0);
    EXPECT_EQ(RvoJobQueue_Count(chain.queue), 0);
}

TEST(JobQueue, LetsTheCallerTakeJobsOfBands) {
    const Owned<RvoJobQueue> queue = makeQueue(1);
    // With a single worker, both bands can run at once only if the calling thread takes one.
    std::atomic<int> missing = 2;
    const auto meet = [&](z64s, z64s) -> zResult {
        --missing;
        while (missing > 0) std::this_thread::yield(); // hangs unless both run
        return 1;
    };
    EXPECT_EQ(runInBands(queue, 2, 0, 3, meet), 1); // 0 and 1, and 2
}

// Batches come while workers are still awake, just fall asleep, or sleep; from two threads at once.
TEST(JobQueue, RunsEachJobOnceHoweverBatchesFollow) {
    const Owned<RvoJobQueue> queue = makeQueue(3);
    const auto runMany = [&](int* wrong) {
        for (int batch = 0; batch < 400; ++batch) {
            std::array<std::atomic<int>, 7> calls = {};
            const auto count = [&](z64u i) -> zResult { return ++calls[i], 1; };
            if (runBatch(queue, calls.size(), count) != 1) ++*wrong;
            for (const int called : calls) *wrong += called != 1;
            // Pauses of 0 to 49 microseconds vary how far the workers have got; every fourth batch
            // is followed at once.
            if (batch % 4 != 0) std::this_thread::sleep_for(std::chrono::microseconds(batch % 50));
        }
    };
    int wrong[2] = {};
    std::thread other(runMany, &wrong[1]);
    runMany(&wrong[0]);
    other.join();
    EXPECT_EQ(wrong[0] + wrong[1], 0);
}

TEST(JobQueue, ChangesItsWorkers) {
    const Owned<RvoJobQueue> queue = makeQueue(2);
    // With no workers at all, the calling thread has to do the jobs itself.
    for (const z64u workers : {5, 0, 1}) {
        ASSERT_EQ(RvoJobQueue_SetThreadCount(queue, workers), 1);
        EXPECT_EQ(RvoJobQueue_ThreadCount(queue), z64s(workers));
        std::atomic<z64u> sum = 0;
        EXPECT_EQ(runBatch(queue, 100, [&](z64u i) { return sum += i, 1; }), 1);
        EXPECT_EQ(sum, 4950u);
    }
}

#if !defined(_WIN32) // where this clock goes on while a process sleeps
TEST(JobQueue, SleepsWithoutJobs) {
    const Owned<RvoJobQueue> queue = makeQueue(4);
    EXPECT_EQ(runBatch(queue, 4, [](z64u) { return 1; }), 1);
    // std::clock adds up the processor time of all threads. Four spinning workers could use 400 ms
    // in this pause; the limit is 20 ms.
    const std::clock_t start = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 50);
}
#endif

TEST(JobQueue, ComesAndGoes) {
    // Each queue dies at the end of its statement, so workers are stopped right after their start,
    // without ever having a job.
    for (int i = 0; i < 20; ++i) makeQueue(4);
    Owned<RvoJobQueue> queue;
    EXPECT_LT(RvoJobQueue_Construct(queue.out(), 0, nullptr), 0);
    EXPECT_EQ(queue.get(), nullptr);
    EXPECT_EQ(RvoJobQueue_VInitClone(nullptr, nullptr, nullptr), zFailure_CannotClone);
}

TEST(JobQueue, CutsRangesIntoBands) {
    using Band = std::array<z64s, 3>;
    const Owned<RvoJobQueue> queue = makeQueue(3);
    const auto bandsOf = [](RvoJobQueue* queue, z64s jobs, z64s first, z64s last) {
        std::vector<Band> bands(10);
        EXPECT_EQ(runInBands(queue, jobs, first, last,
                             [&](z64s begin, z64s end, z64s job) -> zResult {
                                 // The job number picks the slot, so bands come out in order
                                 // whichever thread ran them. The 1 tells a used slot from an
                                 // untouched one.
                                 bands[job] = {begin, end, 1};
                                 return 1;
                             }),
                  1);
        std::erase(bands, Band{});
        return bands;
    };
    // A band holds (last - first) / jobs + 1 items, here 10 / 4 + 1 = 3, and the last takes the
    // rest. For 0 to 4 that is 2, so two of the four jobs get nothing.
    EXPECT_EQ(bandsOf(queue, 4, 100, 110),
              (std::vector<Band>{{100, 103, 1}, {103, 106, 1}, {106, 109, 1}, {109, 110, 1}}));
    EXPECT_EQ(bandsOf(queue, 4, 0, 4), (std::vector<Band>{{0, 2, 1}, {2, 4, 1}}));
    EXPECT_EQ(bandsOf(queue, 4, 5, 5), (std::vector<Band>{}));
    EXPECT_EQ(bandsOf(queue, 1, 0, 4), (std::vector<Band>{{0, 4, 1}}));
    // Without a queue the whole range runs as one band.
    EXPECT_EQ(bandsOf(nullptr, 4, 0, 4), (std::vector<Band>{{0, 4, 1}}));

    // 9 / 3 + 1 = 4, so bands start at 0, 4 and 8, and the middle one fails.
    EXPECT_EQ(runInBands(queue, 3, 0, 9, [](z64s begin, z64s) -> zResult { return begin == 4 ? -7 : 1; }),
              -7);
}
