// A sensor on a robot scans a ball bar from several sides and finds out where it sits.
#include "Jobs/JobTruth.h"
#include "Scratch.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "ElementTree/RVOElementTools.h"

#include <functional>

namespace {

constexpr z32s frameCount = 6;

class EyeHandTest : public testing::Test {
protected:
    void SetUp() override {
        scan.sensors[0].columns = 500, scan.sensors[0].rows = 300;
        scan.sensors[0].pitch = {0.35, 0.35, 0.005};
        scan.noise = 0.005;
        makeJob();
    }
    void makeJob() {
        ASSERT_GT(RvoElement_CreateBuildInTree(job, RvoCommand_EyeHandAlign), 0);
        ASSERT_EQ(RvoGlobalParams_SetFrameCount(job.params(), frameCount, 16, 1), 1);
    }

    // The robot looks at the bar from another side, and the host runs the job.
    void takeFrame(z32s frame) {
        const auto& [a, b] = tilts[frame];
        scan.part = RvoGeomCommon_GetZYX_Trans({shift * frame, -5, -20, a, b, 10.0 * frame + 5});
        scan.clear();
        scan.add(Plane{});
        if (frame != emptyFrame)
            for (const z64f x : {-50, 50}) scan.add(Sphere{12.7}, {.X = x, .Z = 12.7});
        addOthers();

        RvoCoordinate pose =
            RvoGeomCommon_GetZYX_Coord(body * rigidInverse(scan.part) * rigidInverse(sensor));
        spoil(frame, pose);
        ASSERT_EQ(RvoSensorConfig_SetFrameRobotCoordinate(RvoElement_SensorConfig(job), frame, &pose), 1);
        scan.feed(job);
        job.start();
        RvoGlobalParams_ResetErrorMessage(job.params());
        ASSERT_EQ(RvoElement_Apply(job), 1);
    }
    void expectMessage(const std::string& text) const {
        EXPECT_NE(job.message().find(text), std::string::npos) << job.message();
    }
    void expectStored(RvoElement* element) const {
        const RvoTransform3D stored = RvoGeomCommon_Transform3d(
            RvoSensorConfig_RobotParams(RvoElement_SensorConfig(element)).EffectorPose);
        EXPECT_LT(lengthOf(originOf(stored) - originOf(sensor)), 0.1);
        EXPECT_LT(lengthOf(axisX(stored) - axisX(sensor)) + lengthOf(axisZ(stored) - axisZ(sensor)), 0.001);
    }

    MadeJob job;
    SimulatedScan scan;
    RvoTransform3D sensor = RvoGeomCommon_GetZYX_Trans({60, -25, 120, 5, -8, 90}); // on the flange
    RvoTransform3D body = RvoGeomCommon_GetZYX_Trans({500, 40, 30, 0, 2, 15});     // for the robot
    z64f tilts[frameCount][2] = {{0, 0}, {25, 0}, {0, 25}, {-25, 5}, {5, -25}, {18, 18}};
    z64f shift = 3; // mm by which the bar lies elsewhere in the next frame
    z32s emptyFrame = -1;
    std::function<void()> addOthers = [] {};
    std::function<void(z32s frame, RvoCoordinate& robot)> spoil = [](z32s, RvoCoordinate&) {};
};

}

TEST_F(EyeHandTest, FindsTheSensorWithTheLastFrame) {
    const Scratch settings;
    ASSERT_EQ(RvoGlobalParams_SetSettingPath(job.params(), settings.path("settings/").c_str()), 1);
    for (z32s frame = 0; frame < frameCount; ++frame) {
        job.expectNothing();
        EXPECT_EQ(RvoGlobalParams_CalibrationPerformed(job.params()), 0);
        takeFrame(frame);
        if (frame + 1 < frameCount) expectMessage("Scan " + std::to_string(frame + 1) + " of 6");
    }
    EXPECT_EQ(RvoGlobalParams_CalibrationPerformed(job.params()), 1);
    expectMessage("has been saved successfully");
    MadeJob next;
    const std::string file = RvoGlobalParams_CalibStoreFileName(job.params());
    ASSERT_EQ(RvoElement_OpenSensorConfigration(next, file.c_str()), 1);
    expectStored(next);
    job.expect("X Origin", sensor.tx, 0.1);
    job.expect("Y Origin", sensor.ty, 0.1);
    job.expect("Z Origin", sensor.tz, 0.1);
    job.expect("Tilt Angle", std::acos(sensor.r22) / radiansPerDegree, 0.02);
    expectStored(job);

    const z64f x = job.value("X Origin");
    ASSERT_EQ(RvoElement_Apply(job), 1); // over the same frames
    EXPECT_EQ(job.value("X Origin"), x);
    expectMessage("that of the 6 scans from before");

    const Scratch scratch;
    const std::string path = scratch.path("job.bcd");
    ASSERT_EQ(RvoElementMapIO_Store(RvoElement_ElementMapIO(job), path.c_str()), 1);
    MadeJob loaded;
    ASSERT_EQ(RvoElement_LoadConfigration(loaded, path.c_str()), 1);
    expectStored(loaded);
}

TEST_F(EyeHandTest, BearsAMissingBarAndAWrongPoseButNotMixedUpFrames) {
    emptyFrame = 2;
    spoil = [](z32s frame, RvoCoordinate& robot) {
        if (frame == 4) robot.Y += 30;
    };
    for (z32s frame = 0; frame < frameCount; ++frame) {
        takeFrame(frame);
        if (frame == emptyFrame) expectMessage("was not found");
    }
    expectMessage("1 of 5 robot poses don't fit the others and were left out");
    expectStored(job);

    job.startOver();
    makeJob();
    emptyFrame = -1;
    RvoCoordinate last;
    spoil = [&](z32s, RvoCoordinate& robot) { std::swap(robot, last); }; // one frame late
    for (z32s frame = 0; frame < frameCount; ++frame) takeFrame(frame);
    expectMessage("Error: Alignment could not complete due to high uncertainty");
    job.expectNothing();
    expectStored(job); // the old pose
}

// The sensor was mounted anew.
TEST_F(EyeHandTest, BeginsAnewWhenTheJobIsLoadedOrChosenAgain) {
    const Scratch scratch;
    const std::string path = scratch.path("job.bcd");
    ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
    const auto align = [&] {
        for (z32s frame = 0; frame < frameCount; ++frame) {
            takeFrame(frame);
            if (frame + 1 < frameCount) expectMessage("Scan " + std::to_string(frame + 1) + " of 6");
        }
        expectStored(job);
    };
    align();
    sensor.tx += 10;
    makeJob();
    align();
    for (const z32s frame : {0, 1}) takeFrame(frame); // broken off
    sensor.tx += 10;
    ASSERT_EQ(RvoElement_LoadConfigration(job, path.c_str()), 1);
    align();
}

TEST_F(EyeHandTest, TakesNoBarFromAnEarlierRun) {
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoElement_ElementMap(job))) {
        if (item->block.Command != RvoCommand_EyeHandAlign || referencesOf(*item).count == 0) continue;
        ASSERT_EQ(RvoElementItem_SetMeasureStatus(item, 1), 1);
        ASSERT_EQ(RvoElement_RunBallBarPlaneEyeHandCalib(job, item), 1);
        EXPECT_FALSE(RvoElementItem_IsMeasured(item));
        EXPECT_EQ(job.message().find("Scan 1"), std::string::npos) << job.message();
        return;
    }
    FAIL();
}

// A jaw, posts or a hand beside the bar, and places without data.
TEST_F(EyeHandTest, IsRightAmongOtherThings) {
    const bool isSweep = std::getenv("SWEEP");
    for (z64u seed = 1; seed <= (isSweep ? 100 : 3); ++seed) {
        SCOPED_TRACE(seed);
        const auto random = [=](z64u n, z64f from, z64f to) {
            return from + (to - from) * randomAt(seed + 40, n);
        };
        if (seed > 1) {
            job.startOver();
            makeJob();
        }
        sensor = RvoGeomCommon_GetZYX_Trans({random(1, -80, 80), random(2, -80, 80), random(3, 80, 160),
                                             random(4, -15, 15), random(5, -15, 15), random(6, -180, 180)});
        body = RvoGeomCommon_GetZYX_Trans({random(7, 300, 700), random(8, -200, 200), random(9, 0, 100),
                                           random(10, -3, 3), random(11, -3, 3), random(12, -180, 180)});
        for (z64u frame = 1; frame < frameCount; ++frame)
            for (z64u i = 0; i < 2; ++i) tilts[frame][i] = random(20 + 2 * frame + i, -25, 25);
        scan.missing = seed % 3 ? 0 : 0.2;
        addOthers = [&] {
            if (seed % 2 == 0) return;
            const z64f side = random(40, 0, 1) < 0.5 ? -1 : 1;
            if (seed % 8 < 3)
                scan.add(Box{random(41, 20, 50), 20, random(42, 10, 30)},
                         {.X = random(43, -40, 40), .Y = side * 35});
            else if (seed % 8 < 6)
                for (const z64f x : {-25, 20}) scan.add(Box{5, 5, 40}, {.X = x, .Y = side * 25});
            else
                for (const z64f x : {-20, 0, 20})
                    scan.add(Cylinder{8, 40}, {.X = x, .Y = side * 45, .Z = 8, .A = 90, .B = 90});
        };
        for (z32s frame = 0; frame < frameCount; ++frame) takeFrame(frame);
        const bool isMeasured = job.value("X Origin") != notMeasured;
        const RvoTransform3D found =
            RvoGeomCommon_Transform3d(RvoSensorConfig_RobotParams(RvoElement_SensorConfig(job)).EffectorPose);
        const z64f error = lengthOf(originOf(found) - originOf(sensor));
        if (isSweep)
            std::printf("rig %3d  %8.4f  %.120s\n", int(seed), isMeasured ? error : -1,
                        job.message().c_str());
        EXPECT_TRUE(isMeasured || isSweep) << job.message();
        EXPECT_TRUE(error < 0.2 || !isMeasured) << error;
    }
}
