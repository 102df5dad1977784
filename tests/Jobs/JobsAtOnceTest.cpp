// Several jobs in one program, each in a thread of its host. The thread sanitizer is to run this, too.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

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
