// Several jobs in one program, each in a thread of its host. The thread sanitizer is to run this, too.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include <atomic>
#include <thread>

TEST(JobsAtOnce, EachMeasuresItsPartAndHasItsReport) {
    const struct {
        z32s command;
        bool writesReport;
    } cases[] = {
        {RvoCommand_AlignRadial, true},         {RvoCommand_AlignRadial, true},
        {RvoCommand_RigidAlign, true},          {RvoCommand_CylinderUnwrap, false},
        {RvoCommand_DistortionResample, false}, {RvoCommand_AffineMaps, false},
    };
    const Scratch scratch;
    const auto run = [&](const JobTruth& truth) {
        MadeJob job;
        SimulatedScan scan;
        scan.noise = 0.001;
        EXPECT_EQ(RvoElement_AddItemWithCommand(job, truth.command), 1);
        RvoGlobalParams_SetReportPath(job.params(), scratch.path().c_str());
        truth.arrange(job, scan);
        job.start();
        truth.feed(job, scan);
        EXPECT_EQ(RvoElement_Apply(job), 1) << job.message();
        truth.check(job);
    };
    z64s reports = 0;
    std::vector<std::thread> hosts;
    for (const auto& [command, writesReport] : cases) {
        const auto truth = std::ranges::find(jobTruths(), command, &JobTruth::command);
        ASSERT_NE(truth, jobTruths().end()) << command;
        hosts.emplace_back(run, std::cref(*truth));
        reports += writesReport;
    }
    for (std::thread& host : hosts) host.join();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(scratch.path()), {}), reports);
}

// A window shows the last part while the next one is measured.
TEST(JobsAtOnce, SharedMapsStayAsTheyAre) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_VibrationCorrection), 1);
    job.start();
    const auto measure = [&](z64f height) {
        SimulatedScan scan;
        scan.add(Plane{}, {.Z = height, .B = height});
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        return RvoElement_SurfaceOutputMap(job, 0);
    };
    const auto isSame = [](const zArray2* map, const std::vector<z16s>& shown) {
        return std::ranges::equal(itemsOf<z16s>(map), shown);
    };
    zArray2* const map = measure(1);
    ASSERT_TRUE(mapOf<z16s>(map));
    zObject_Share(map);
    const std::vector<z16s> shown(itemsOf<z16s>(map).begin(), itemsOf<z16s>(map).end());
    std::atomic<bool> isOpen = true;
    std::thread window([&] {
        while (isOpen) ASSERT_TRUE(isSame(map, shown));
        xzObject_DestroyImpl(map);
    });
    EXPECT_FALSE(isSame(measure(2), shown));
    isOpen = false;
    window.join();
}
