#include "Jobs/JobTruth.h"

namespace {

class ReadyJobs : public testing::TestWithParam<JobTruth> {
protected:
    void run(MadeJob& job, const JobTruth& truth, SimulatedScan& scan) {
        scan.noise = 0.001;
        truth.arrange(job, scan);
        job.start();
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1) << job.message();
    }
};

TEST_P(ReadyJobs, MeasureTheTruth) {
    const JobTruth& truth = GetParam();
    MadeJob job;
    SimulatedScan scan;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, truth.command), 1);
    run(job, truth, scan);
    truth.check(job);
}

std::string nameOf(const testing::TestParamInfo<JobTruth>& info) {
    std::string name = std::to_string(info.param.command) + info.param.name;
    std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
    return name;
}
INSTANTIATE_TEST_SUITE_P(, ReadyJobs, testing::ValuesIn(jobTruths()), nameOf);

}
