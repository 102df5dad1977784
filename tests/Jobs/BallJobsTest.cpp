#include "Jobs/JobTruth.h"

#include "InfoManage/Items/TransformItem.h"

namespace {

void ballBar(MadeJob&, SimulatedScan& scan) {
    scan.sensors[0].columns = 700, scan.sensors[0].rows = 250;
    scan.sensors[0].pitch = {0.2, 0.2, 0.001};
    scan.add(Plane{});
    scan.add(Sphere{12.7}, {.X = -49.5, .Y = 3, .Z = 12.7});
    scan.add(Sphere{12.7}, {.X = 50.5, .Y = 7, .Z = 12.7});
}

void expectFrame(MadeJob& job, zPoint3d64f origin, zPoint3d64f axisX) {
    job.expect("Tx", origin.x, 0.001);
    job.expect("Ty", origin.y, 0.001);
    job.expect("Tz", origin.z, 0.001);
    job.expect("Ix", axisX.x, 0.0001);
    job.expect("Iy", axisX.y, 0.0001);
    job.expect("Iz", axisX.z, 0.0001);
}

const bool added = add({
    {"Ball on a table", RvoCommand_SphereAccuracy,
     [](MadeJob&, SimulatedScan& scan) {
         scan.add(Plane{});
         scan.add(Sphere{8}, {.X = 3, .Y = 2, .Z = 4});
     },
     [](MadeJob& job) {
         job.expect("Radius", 8, 0.0005);
         job.expect("Center X", 3, 0.0005);
         job.expect("Center Y", 2, 0.0005);
         job.expect("Center Z", 4, 0.0005);
     }},
    {"Ball bar", RvoCommand_BallBar, ballBar,
     [](MadeJob& job) {
         job.expect("Distance 3D", 100.080, 0.001);
         expectFrame(job, {0.5, 5, 12.7}, {0.9992, 0.04, 0});
     }},
    {"Ball bar on a plate", RvoCommand_BallBarPlane, ballBar,
     [](MadeJob& job) {
         job.expect("Distance 3D", 100.080, 0.001);
         expectFrame(job, {50.5, -7, 12.7}, {0.04, 0.9992, 0});
     }},
});

TEST(BallJobsTest, TellThatABarHasAnotherLength) {
    for (const z32s command : {RvoCommand_BallBar, RvoCommand_BallBarPlane}) {
        MadeJob job;
        SimulatedScan scan;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, command), 1);
        ballBar(job, scan);
        RvoElementItemParams& bar = job.item(RvoItemType_Transform)->block;
        transformItem::usesDistance.in(bar) = 1;
        transformItem::nominalDistance.in(bar) = 90;
        transformItem::distanceTolerance.in(bar) = 1;
        job.start();
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        EXPECT_NE(job.message().find("100.08 mm apart, not 90.00 +- 1.00 mm"), std::string::npos)
            << job.message();
    }
}

// Also in what no tool measures, as the item's third size.
TEST(BallJobsTest, ShowTheSameAfterAMissingBall) {
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_SphereAccuracy), 1);
    job.start();
    std::vector<zPoint3d64f> sizes;
    for (const bool isThere : {true, false, true}) {
        SimulatedScan scan;
        scan.add(Plane{});
        if (isThere) scan.add(Sphere{8}, {.Z = 4});
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        EXPECT_EQ(job.value("Radius") != notMeasured, isThere);
        sizes.push_back(job.item(RvoItemType_Sphere)->block.Dimension);
    }
    EXPECT_EQ(sizes[2].x, sizes[0].x);
    EXPECT_EQ(sizes[2].z, sizes[0].z);
}

// Of two equal balls now this one comes out larger, now that one.
TEST(BallJobsTest, KnowTheBallsOfABarApart) {
    MadeJob job;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_BallBar), 1);
    job.start();
    for (z32u seed = 0; seed < 6; ++seed) {
        SimulatedScan scan;
        ballBar(job, scan);
        scan.noise = 0.002;
        scan.seed = seed;
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        job.expect("Center X1", -49.5, 0.002);
        job.expect("Center X2", 50.5, 0.002);
    }
}

// Chrome shows itself to sensors in single pixels only. Profiles may be lost as well.
TEST(BallJobsTest, MeasureGlossyBalls) {
    for (const bool losesRows : {false, true}) {
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_SphereAccuracy), 1);
        job.start();
        SimulatedScan scan;
        scan.noise = 0.002;
        scan.missing = losesRows ? 0.2 : 0.45;
        scan.add(Plane{});
        scan.add(Sphere{6}, {.X = 2, .Z = 5});
        scan.spoil = [=](const SimulatedSensor& sensor, std::vector<z64f>& heights) {
            for (z64u i = 0; losesRows && i < heights.size(); ++i)
                if (i / z64u(sensor.columns) % 5 == 2) heights[i] = missed;
        };
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        job.expect("Radius", 6, 0.001);
        job.expect("Center X", 2, 0.001);
    }
}

}
