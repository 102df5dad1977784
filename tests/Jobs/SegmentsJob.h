// A job that counts and measures the parts of a scan.
#pragma once

#include "Jobs/JobTruth.h"

struct SegmentsJob : MadeJob {
    SegmentsJob() {
        EXPECT_EQ(RvoElement_AddItemWithCommand(*this, RvoCommand_SurfaceSegments), 1);
        start();
    }
    void run(SimulatedScan& scan, bool hasClouds = false) {
        scan.feed(*this, hasClouds);
        EXPECT_EQ(RvoElement_Apply(*this), 1);
    }
};
