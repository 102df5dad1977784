// Robots, axes and the profiles that they carry.
#include "Utilities/GeomChecks.h"

#include "Calibration/System/RvoAxesControl.h"
#include "Calibration/System/RvoRobotKinematics.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "Calibration/System/RvoXyzrTransform.h"

#include <vector>

TEST(RobotKinematicsTest, TellsWhatTheFirstJointDoesToEachAxis) {
    Owned<RvoSensorConfig> config;
    ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
    const RvoRobotParams params = {.EffectorPose = {10, 20, 30, 15, 40, -20},
                                   .JointOffset = {5, -180, 90, 0, 0, 0},
                                   .LinkTwist = {-90, 180, 90, -90, 90, 0},
                                   .LinkLength = {77, 52, 66, 0, 0, 0},
                                   .LinkOffset = {81, 0, 0, 409, 0, 180}};
    ASSERT_EQ(RvoSensorConfig_SetRobotParams(config, &params), 1);
    Owned<RvoRobotKinematics> robot;
    ASSERT_EQ(RvoRobotKinematics_Construct(robot.out(), nullptr), 1);
    expectNear(RvoRobotKinematics_WorldTransformMatrix(robot, unitTransform), unitTransform, 1e-9);
    ASSERT_EQ(RvoRobotKinematics_SetSensorConfig(robot, config), 1);
    expectNear(RvoRobotKinematics_WorldTransformMatrix(robot, aboutX(0.3)),
               aboutX(0.3) * RvoGeomCommon_Transform3d(params.EffectorPose), 1e-9);

    // At its offset, the first joint turns nothing, whatever the others do.
    ASSERT_EQ(RvoRobotKinematics_SetCurrentAxisPosition(robot, {5, 12, 34, 56, 78, 90}), 1);
    for (z32s joint = -1; joint < 7; ++joint)
        expectNear(RvoRobotKinematics_WorldAxisTransformMatrix(robot, joint), unitTransform, 1e-9);

    // Its axis is the y axis of its own frame, since the link is twisted by -90 degrees, and 77 mm away.
    ASSERT_EQ(RvoRobotKinematics_SetCurrentAxisPosition(robot, {35, 12, 34, 56, 78, 90}), 1);
    const RvoTransform3D first = RvoRobotKinematics_WorldAxisTransformMatrix(robot, 0);
    expectNear(axisY(first), {0, 1, 0}, 1e-9);
    expectNear(pointToOuter(first, {-77, 5, 0}), {-77, 5, 0}, 1e-9);
    EXPECT_NEAR(axisX(first).x, std::sqrt(0.75), 1e-9);
    const RvoTransform3D last = RvoRobotKinematics_WorldAxisTransformMatrix(robot, 5);
    EXPECT_NEAR(last.r00 + last.r11 + last.r22, 1 + 2 * std::sqrt(0.75), 1e-9); // the same angle
    EXPECT_GT(lengthOf(originOf(last)), 10);
}

TEST(AxesControlTest, TakesAnyConfigurationAndAxis) {
    Owned<RvoSensorConfig> config;
    ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
    Owned<RvoAxesControl> control;
    ASSERT_EQ(RvoAxesControl_Construct(control.out(), nullptr), 1);
    EXPECT_EQ(RvoAxesControl_Setup(control, nullptr), 0);
    for (z32s axis = 0; axis < 11; ++axis) {
        RvoSensorConfig_SetAxisUsed(config, axis, 1);
        RvoSensorConfig_SetAxisOrderIndex(config, axis, axis % 2 ? 100 * axis : -100 * axis);
    }
    EXPECT_EQ(RvoAxesControl_Setup(control, config), 1);
    for (const z32s axis : {-1, 0, 10, 11, 1 << 30})
        EXPECT_EQ(RvoAxesControl_SetAxisPosition(control, 5, axis), 1);
}

class XyzrTransformTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoXyzrTransform_Construct(transform.out(), nullptr), 1); }

    template <class Point> std::vector<Point> move(std::vector<Point> points, z64f x = 0, z64f r = 0) {
        Owned<zArray1> profile;
        EXPECT_EQ(makeArray<Point>(profile, z64s(points.size())), 1);
        const Items<Point> items = itemsOf<Point>(profile.get());
        std::copy(points.begin(), points.end(), items.begin());
        EXPECT_EQ(RvoXyzrTransform_TransformProfile(transform, profile, x, 0, 0, r, 2), 1);
        return {items.begin(), items.end()};
    }
    Owned<RvoXyzrTransform> transform;
};

TEST_F(XyzrTransformTest, PlacesProfilesByTheirMountingAndTheAxes) {
    const zPoint3d64f at = {100, 20, 5};
    const z64f tilts[] = {0, 30}, alongX[] = {90, 0};
    constexpr z64f missing = std::numeric_limits<z64f>::lowest();
    expectNear(move<zPoint3d64f>({{1, 5, 2}})[0], {1, 0, 2}, 1e-12);
    ASSERT_EQ(RvoXyzrTransform_SetSensorParams(transform, &at, tilts, 2), 1);
    ASSERT_EQ(RvoXyzrTransform_SetAxisX_Params(transform, alongX, 10), 1);
    const z64f c = std::sqrt(0.75);
    std::vector<zPoint3d64f> moved = move<zPoint3d64f>({{50, 7, 0}, {0, 7, 10}, {missing, 1, 2}}, 15);
    expectNear(moved[0], {105 + 50 * c, 20, 5 - 25}, 1e-9); // it stays in its plane
    expectNear(moved[1], {105 + 5, 20, 5 + 10 * c}, 1e-9);
    EXPECT_EQ(moved[2].y, 1);

    // The part turns, so the sensor goes round it the other way.
    ASSERT_EQ(RvoXyzrTransform_SetAxisR_Params(transform, 30), 1);
    expectNear(move<zPoint3d64f>({{0, 0, 0}}, 15, 120)[0], {20, -105, 5}, 1e-9);
    expectNear(originOf(RvoXyzrTransform_TransformMatrix(transform, 15, 0, 0, 120, 2)), {20, -105, 5}, 1e-9);
    for (const z32s sensor : {-1, 8}) {
        expectNear(RvoXyzrTransform_TransformMatrix(transform, 15, 0, 0, 120, sensor), unitTransform, 0);
        EXPECT_NE(RvoXyzrTransform_SetSensorParams(transform, &at, tilts, sensor), 1);
    }
}

TEST_F(XyzrTransformTest, GivesIntegersAGridThatHoldsThem) {
    ASSERT_EQ(RvoXyzrTransform_SetScale(transform, {0.5, 0.25, 2}), 1);
    const zPoint3d64f far = {1000, 0, -300};
    const z64f straight[] = {0, 0};
    ASSERT_EQ(RvoXyzrTransform_SetSensorParams(transform, &far, straight, 2), 1);
    const std::vector<zPoint3d32s> whole = move<zPoint3d32s>({{3, 9, 101}, {-2147483647 - 1, 0, 5}});
    EXPECT_EQ(whole[0].x, 2006);
    EXPECT_EQ(whole[0].z, -100); // -99.5
    EXPECT_EQ(whole[1].z, 5);

    const std::vector<zPoint3d16s> given = {{-32767, 0, 10}, {32767, 0, -20}, {100, -32768, 3}, {0, 0, 0}};
    const std::vector<zPoint3d16s> moved = move(given);
    const zPoint3d64f scale = RvoXyzrTransform_Scale(transform), offset = RvoXyzrTransform_Offset(transform);
    for (const z64u i : {0, 1, 3}) {
        EXPECT_NEAR(moved[i].x * scale.x + offset.x, given[i].x + 1000, scale.x / 2 + 1e-9);
        EXPECT_NEAR(moved[i].z * scale.z + offset.z, given[i].z - 300, scale.z / 2 + 1e-9);
    }
    EXPECT_EQ(moved[2].x, 100);
    EXPECT_LT(scale.x, 1.03);
}
