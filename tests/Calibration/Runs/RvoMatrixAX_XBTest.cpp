#include "Utilities/GeomChecks.h"

#include "Calibration/Runs/Machines/RvoMatrixAX_XB.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/SeededRandom.h"

#include <cstring>
#include <functional>
#include <numbers>
#include <string>
#include <vector>

namespace {

// Millimetres and degrees, standard deviations.
struct Noise {
    z64f place = 0, angle = 0;
};

struct Frames {
    RvoTransform3D sensor = RvoGeomCommon_GetZYX_Trans({60, -25, 120, 5, -8, 90}); // on the flange
    Noise robot, scan;
    z64u seed = 1;
    std::vector<RvoTransform3D> robots, bodies;

    // The flange stands about 300 mm above the body and turns about `axis` by `degrees`, from there.
    void add(zPoint3d64f axis, z64f degrees) {
        const RvoTransform3D down = aboutX(std::numbers::pi);
        const RvoTransform3D body = {1, 0, 0, 500, 0, 1, 0, 40, 0, 0, 1, 30};
        const RvoTransform3D turned =
            RvoGeomCommon_RotationAroundAxis(normalized(axis), degrees * radiansPerDegree);
        RvoTransform3D robot = turned * down;
        const zPoint3d64f way = vectorToOuter(turned, {0, 0, 300 + 60 * evenAt(0)});
        robot.tx = 440 + way.x + 50 * evenAt(1), robot.ty = 30 + way.y + 50 * evenAt(2), robot.tz = way.z;
        robots.push_back(disturb(robot, robot_(3)));
        bodies.push_back(disturb(rigidInverse(robot * sensor) * body, scan_(9)));
        ++seed;
    }
    void addMany(z64s count, z64f degrees) {
        const zPoint3d64f axes[] = {{0, 0, 1},   {1, 0, 0},   {0, 1, 0},   {-1, 0.5, 0}, {0.5, -1, 0.6},
                                    {-1, -1, 0}, {1, 1, 0.5}, {0, -1, -1}, {1, -0.3, 1}, {-0.2, 1, 0.8}};
        for (z64s i = 0; i < count; ++i) add(axes[i % 10], i == 0 ? 0 : degrees);
    }

private:
    z64f evenAt(z64u index) const { return 2 * randomAt(seed, index) - 1; }
    z64f normalAt(z64u index) const {
        z64f sum = 0;
        for (z64u i = 0; i < 12; ++i) sum += randomAt(seed + 1000, 12 * index + i);
        return sum - 6;
    }
    struct Shift {
        zPoint3d64f place, turn;
    };
    Shift shiftOf(const Noise& noise, z64u index) const {
        const auto three = [&](z64f size, z64u i) {
            return zPoint3d64f{size * normalAt(i), size * normalAt(i + 1), size * normalAt(i + 2)};
        };
        return {three(noise.place, index), three(noise.angle, index + 3)};
    }
    Shift robot_(z64u index) const { return shiftOf(robot, index); }
    Shift scan_(z64u index) const { return shiftOf(scan, index); }
    static RvoTransform3D disturb(RvoTransform3D pose, const Shift& shift) {
        pose = pose * RvoGeomCommon_GetZYX_Trans({0, 0, 0, shift.turn.x, shift.turn.y, shift.turn.z});
        pose.tx += shift.place.x, pose.ty += shift.place.y, pose.tz += shift.place.z;
        return pose;
    }
};

class HandEyeTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        ASSERT_EQ(RvoElementItem_SetGlobalParams(item, params), 1);
    }
    // Whether the result was sound.
    bool solve(const Frames& frames) {
        EXPECT_EQ(RvoMatrixAX_XB_Construct(solver.out(), nullptr), 1);
        EXPECT_EQ(RvoMatrixAX_SetSensorConfig(solver, config), 1);
        for (z64u i = 0; i < frames.robots.size(); ++i)
            EXPECT_EQ(RvoMatrixAX_XB_AddMatirx(solver, &frames.bodies[i], &frames.robots[i]), 1);
        return run();
    }
    bool run() {
        RvoElementItem_SetMeasureStatus(item, 0);
        RvoGlobalParams_ResetErrorMessage(params);
        EXPECT_EQ(RvoMatrixAX_XB_Run(solver, item), 1);
        return RvoElementItem_IsMeasured(item);
    }
    std::string message() const { return RvoGlobalParams_ErrorMessage(params); }
    RvoCoordinate stored() const { return RvoSensorConfig_RobotParams(config).EffectorPose; }

    // How far the result is off.
    z64f shiftFrom(const RvoTransform3D& truth) const {
        return lengthOf(originOf(RvoMatrixAX_XB_MatrixEffector(solver)) - originOf(truth));
    }
    z64f turnFrom(const RvoTransform3D& truth) const {
        const RvoTransform3D left = rigidInverse(truth) * RvoMatrixAX_XB_MatrixEffector(solver);
        return std::asin(lengthOf({left.r21 - left.r12, left.r02 - left.r20, left.r10 - left.r01}) / 2) /
               radiansPerDegree;
    }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
    Owned<RvoElementItem> item;
    Owned<RvoMatrixAX_XB> solver;
};

}

TEST_F(HandEyeTest, FindsTheSensorOnTheRobot) {
    const struct {
        const char* name;
        z64s count;
        z64f degrees;
        Noise robot, scan;
        z64f shift, turn; // allowed
    } scenes[] = {
        {"three poses", 3, 35, {}, {}, 1e-9, 1e-9},
        {"ten poses", 10, 35, {}, {}, 1e-9, 1e-9},
        {"a scan's noise", 10, 35, {}, {0.005, 0.02}, 0.4, 0.1},
        {"a good robot", 10, 30, {0.05, 0.01}, {0.005, 0.002}, 0.25, 0.05},
        {"a good robot, four poses", 4, 30, {0.05, 0.01}, {0.005, 0.002}, 0.6, 0.1},
        {"a worn robot", 16, 30, {0.3, 0.05}, {0.005, 0.002}, 1.2, 0.2},
        {"a robot that is true to 1 mm", 10, 30, {1, 0.1}, {0.005, 0.002}, 4, 0.6},
    };
    for (const auto& scene : scenes)
        for (const RvoCoordinate mount : {RvoCoordinate{60, -25, 120, 5, -8, 90}, {0, 80, 40, 0, 90, 0}})
            for (z64u seed = 1; seed < 200; seed += 20) {
                SCOPED_TRACE(scene.name);
                Frames frames = {.robot = scene.robot, .scan = scene.scan, .seed = seed};
                frames.sensor = RvoGeomCommon_GetZYX_Trans(mount);
                frames.addMany(scene.count, scene.degrees);
                ASSERT_TRUE(solve(frames)) << message();
                EXPECT_LT(shiftFrom(frames.sensor), scene.shift);
                EXPECT_LT(turnFrom(frames.sensor), scene.turn);
                EXPECT_FALSE(RvoGlobalParams_HasErrorMessage(params)) << message();
            }
}

TEST_F(HandEyeTest, StoresThePoseAndTellsHowWellTheFramesAgree) {
    Frames frames = {.robot = {0.05, 0.01}};
    frames.addMany(6, 35);
    ASSERT_TRUE(solve(frames));
    const RvoRobotParams robot = RvoSensorConfig_RobotParams(config);
    EXPECT_EQ(robot.EffectorCalibrated, 1);
    const RvoTransform3D found = RvoGeomCommon_Transform3d(robot.EffectorPose);
    EXPECT_LT(lengthOf(originOf(found) - originOf(frames.sensor)), 0.2);
    expectNear(RvoMatrixAX_XB_CoordinateCenter(solver), {500, 40, 30}, 0.2);

    const RvoCoordinate body = RvoMatrixAX_XB_MatrixWorldTransform6D(solver, 5);
    EXPECT_NEAR(body.Y, 40, 0.3);
    EXPECT_EQ(RvoMatrixAX_XB_MatrixWorldTransform6D(solver, 6).Y, 0);
    z64f squares = 0, most = 0, mean = 0;
    for (z32s i = 0; i < 6; ++i) mean += RvoMatrixAX_XB_MatrixWorld(solver, i).tx / 6;
    for (z32s i = 0; i < 6; ++i) {
        const z64f way = std::abs(RvoMatrixAX_XB_MatrixWorld(solver, i).tx - mean);
        squares += way * way / 6;
        most = std::max(most, way);
    }
    EXPECT_GT(most, 0.01);
    EXPECT_NEAR(RvoMatrixAX_XB_StandardDeviation(solver).X, std::sqrt(squares), 1e-9);
    EXPECT_NEAR(RvoMatrixAX_XB_MaximumDeviation(solver).X, most, 1e-9);

    ASSERT_TRUE(run());
    const RvoCoordinate first = stored();
    EXPECT_EQ(std::memcmp(&first, &robot.EffectorPose, sizeof first), 0);
}

// One or two poses that don't belong to their scans must not spoil the others.
TEST_F(HandEyeTest, LeavesOutWhatDoesNotFit) {
    const struct {
        const char* name;
        std::function<void(Frames&)> spoil;
        const char* message;
    } faults[] = {
        {"a wrong digit", [](Frames& frames) { frames.robots[4].tx += 36; },
         "1 of 10 robot poses don't fit the others and were left out"},
        {"an angle that isn't a number", [](Frames& frames) { frames.robots[4].r00 = NAN; },
         "1 of 10 robot poses don't fit the others and were left out"},
        {"a robot that was still moving", [](Frames& frames) { frames.robots[0].ty += 2; },
         "1 of 10 robot poses don't fit the others and were left out"},
        {"a body that is seen the wrong way round",
         [](Frames& frames) { frames.bodies[7] = frames.bodies[7] * aboutZ(std::numbers::pi); },
         "1 of 10 robot poses don't fit the others and were left out"},
        {"two of them",
         [](Frames& frames) {
             frames.robots[2].tz -= 10;
             frames.robots[8] = frames.robots[8] * aboutX(0.1);
         },
         "2 of 10 robot poses don't fit the others and were left out"},
    };
    for (const auto& fault : faults)
        for (z64u seed = 1; seed < 200; seed += 20) {
            SCOPED_TRACE(fault.name);
            Frames frames = {.robot = {0.05, 0.01}, .scan = {0.005, 0.002}, .seed = seed};
            frames.addMany(10, 30);
            fault.spoil(frames);
            ASSERT_TRUE(solve(frames)) << message();
            EXPECT_LT(shiftFrom(frames.sensor), 0.3);
            EXPECT_NE(message().find(fault.message), std::string::npos) << message();
            EXPECT_LT(RvoMatrixAX_XB_MaximumDeviation(solver).X, 0.5);
        }
}

// In a cell without room to tilt, the sensor comes out half a millimetre off.
TEST_F(HandEyeTest, WarnsWhenTheSensorWasHardlyTilted) {
    const struct {
        z64s count;
        z32s tilt;
    } cases[] = {{10, 5}, {5, 20}};
    for (const auto [count, tilt] : cases) {
        Frames frames = {.robot = {0.05, 0.01}, .scan = {0.005, 0.002}, .seed = 3};
        frames.addMany(count, tilt);
        ASSERT_TRUE(solve(frames)) << message();
        EXPECT_EQ(message().find("tilt it by 20 degrees") != std::string::npos, tilt == 5)
            << tilt << message();
    }
}

// As a job shows it that turns the surface round for sensors of another kind.
TEST_F(HandEyeTest, FindsTheSensorInMirroredPictures) {
    Frames frames = {.robot = {0.05, 0.01}, .scan = {0.005, 0.002}};
    frames.addMany(10, 30);
    for (RvoTransform3D& body : frames.bodies) { // y is negative there, and the body's z axis follows
        const auto flip = [](zPoint3d64f v) { return zPoint3d64f{v.x, -v.y, v.z}; };
        const zPoint3d64f x = flip(axisX(body)), y = flip(axisY(body));
        body = transformOf(x, y, cross(x, y), flip(originOf(body)));
    }
    ASSERT_TRUE(solve(frames)) << message();
    EXPECT_LT(shiftFrom(frames.sensor), 0.25);
    EXPECT_LT(turnFrom(frames.sensor), 0.05);
}

TEST_F(HandEyeTest, RefusesWhatCannotBeTold) {
    Frames good;
    good.addMany(10, 30);
    ASSERT_TRUE(solve(good));
    const RvoCoordinate before = stored();

    const std::string uncertain = "Error: Alignment could not complete due to high uncertainty";
    const std::string noElement = "Error: A required element does not appear to be properly detected.";
    const auto shiftPairs = [](Frames& frames) {
        std::rotate(frames.bodies.begin(), frames.bodies.begin() + 1, frames.bodies.end());
    };
    const auto moveBody = [](Frames& frames, z64u from, z64f way) {
        for (z64u i = from; i < frames.bodies.size(); ++i)
            frames.bodies[i] = frames.bodies[i] * RvoTransform3D{1, 0, 0, way, 0, 1, 0, way / 2, 0, 0, 1, 0};
    };
    const struct {
        const char* name;
        std::function<void(Frames&)> make;
        std::string message;
    } scenes[] = {
        {"two frames", [](Frames& frames) { frames.addMany(2, 30); },
         "Error: At least 3 frames are required."},
        {"no turns", [](Frames& frames) { frames.addMany(10, 0); }, noElement},
        {"turns about one axis",
         [](Frames& frames) {
             for (z32s i = 0; i < 10; ++i) frames.add({1, 2, 0}, 7 * i);
         },
         noElement},
        {"turns that are too small for the robot",
         [](Frames& frames) {
             frames.robot = {0.3, 0.05};
             frames.addMany(10, 2);
         },
         uncertain},
        {"scans that belong to the next pose",
         [&](Frames& frames) {
             frames.addMany(10, 30);
             shiftPairs(frames);
         },
         uncertain},
        {"a few scans that belong to the next pose",
         [&](Frames& frames) {
             frames.addMany(4, 30);
             shiftPairs(frames);
         },
         uncertain},
        {"turns almost about one axis",
         [](Frames& frames) {
             for (z32s i = 0; i < 6; ++i) frames.add({1, 0.05 * (i % 2), 0.05 * (i % 3 - 1)}, 12 * i - 30);
         },
         uncertain},
        {"a body that was moved meanwhile",
         [&](Frames& frames) {
             frames.addMany(10, 30);
             moveBody(frames, 5, 3);
         },
         uncertain},
    };
    for (const auto& scene : scenes)
        for (z64u seed = 1; seed < 100; seed += 10) {
            SCOPED_TRACE(scene.name);
            Frames frames = {.robot = {0.05, 0.01}, .scan = {0.005, 0.002}, .seed = seed};
            scene.make(frames);
            EXPECT_FALSE(solve(frames));
            EXPECT_NE(message().find(scene.message), std::string::npos) << message();
            const RvoCoordinate after = stored();
            EXPECT_EQ(std::memcmp(&before, &after, sizeof before), 0);
            EXPECT_EQ(shiftFrom(unitTransform), 0);
        }
}
