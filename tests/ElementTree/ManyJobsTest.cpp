// Jobs after each other, at once, and stored and loaded again.
#include "ElementTree/StepsJob.h"
#include "Scratch.h"

#include "ElementTree/RVOElementIO.h"

#ifdef __GLIBC__
#include <malloc.h>
#endif
#include <thread>

namespace {

// The face rises by 10 um a millimetre, and by half a millimetre where its last third begins.
TEST(ManyJobsTest, AStoredJobMeasuresTheSame) {
    const Scratch scratch;
    const std::string path = scratch.path("steps.job");
    StepsJob job, again;
    job.addPlanes();
    ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
    ASSERT_EQ(RvoElement_LoadConfigration(again, path.c_str()), 1);
    for (StepsJob* each : {&job, &again}) {
        ASSERT_EQ(each->scanForm([](z64f x, z64f) { return 0.01 * x + (x < 8 ? 0 : 0.5); }), 1);
        ASSERT_EQ(RvoElement_Apply(*each), 1);
    }
    const z64f length = std::hypot(1, 0.01);
    const struct {
        const char* label;
        z64f value, tolerance;
    } cases[] = {{"Normal X1", -0.01 / length, 0.0001},
                 {"Normal Y2", 0, 0.0001},
                 {"Normal Z1", 1 / length, 0.0001},
                 {"Height Difference 1", 0.5 / length, 0.0005}};
    for (const auto& [label, value, tolerance] : cases) {
        EXPECT_NEAR(job.value(label), value, tolerance) << label;
        EXPECT_EQ(again.value(label), job.value(label)) << label;
    }
}

#ifdef __GLIBC__
// A lost block of 32 bytes a job would show.
TEST(ManyJobsTest, LeaveNoMemoryBehind) {
    std::vector<z16s> heights(40 * 30);
    for (size_t i = 0; i < heights.size(); ++i) heights[i] = z16s(i % 3 + (i % 40 < 25 ? 0 : 500));
    const auto bytesAfter = [&](z32s rounds) {
        for (z32s round = 0; round < rounds; ++round) {
            StepsJob job;
            RvoGlobalParams_SetJobQueueCount(job.params(), 1,
                                             0); // what ended threads cached counts as in use
            job.addPlanes();
            RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, StepsJob::scale, {}, 40, 30, 0);
            EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
            EXPECT_EQ(RvoElement_Apply(job), 1);
        }
        return z64f(mallinfo2().uordblks);
    };
    const z64f before = bytesAfter(20);
    EXPECT_LT(bytesAfter(100) - before, 2000);
}
#endif

TEST(ManyJobsTest, RunInTwoThreads) {
    const auto measure = [](z64f step) {
        for (z32s round = 0; round < 5; ++round) {
            StepsJob job;
            job.addPlanes();
            EXPECT_EQ(job.scan(StepsJob::scale, 0, {1, 1 + step}), 1);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            EXPECT_NEAR(job.value("Height Difference 1"), step, 0.0005);
        }
    };
    std::thread other(measure, 1.5);
    measure(0.5);
    other.join();
}

}
