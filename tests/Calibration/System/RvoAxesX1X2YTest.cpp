#include "Utilities/GeomChecks.h"

#include "Calibration/System/RvoAxesX1X2Y.h"
#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"

namespace {

class AxesX1X2YTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        ASSERT_EQ(RvoAxesX1X2Y_Construct(stage.out(), nullptr), 1);
        EXPECT_EQ(RvoAxesX1X2Y_PlateItem(stage), nullptr);
        ASSERT_EQ(RvoAxesX1X2Y_SetSensorConfig(stage, config), 1);
        ASSERT_EQ(RvoAxesX1X2Y_Setup(stage), 1);
    }
    void setContacts(z64f x1, z64f x2, z64f y) {
        RvoSensorConfig_SetX1X2Y_AxseTargetThetaX1(config, x1);
        RvoSensorConfig_SetX1X2Y_AxseTargetThetaX2(config, x2);
        RvoSensorConfig_SetX1X2Y_AxseTargetThetaY(config, y);
        ASSERT_EQ(RvoAxesX1X2Y_Setup(stage), 1);
    }

    Owned<RvoSensorConfig> config;
    Owned<RvoAxesX1X2Y> stage;
};

}

TEST_F(AxesX1X2YTest, DrivesFollowThePlatesEdges) {
    expectNear(RvoAxesX1X2Y_XYR_To_X1X2Y(stage, {1, 2, 0.5}), {-0.25346346, 2.27732820, 3.26219033}, 1e-8);
    expectNear(RvoAxesX1X2Y_XYR_To_X1X2Y(stage, {}), {}, 0);
}

TEST_F(AxesX1X2YTest, PosesComeBackForEveryArrangementOfTheDrives) {
    constexpr z64f contacts[][3] = {
        {135, 225, 45}, {225, 135, 45}, {120, 210, 45}, {180, 270, 45}, {20, 290, 100}};
    for (const auto& [x1, x2, y] : contacts) {
        SCOPED_TRACE(x1);
        setContacts(x1, x2, y);
        for (const zPoint3d64f pose : {zPoint3d64f{}, {1, 2, 0.5}, {-5, 8, -4}})
            expectNear(RvoAxesX1X2Y_X1X2Y_To_XYR(stage, RvoAxesX1X2Y_XYR_To_X1X2Y(stage, pose)), pose, 1e-10);
    }
}

// Two drives at the same height push the plate without turning it.
TEST_F(AxesX1X2YTest, APoseThatDrivesDontTellStays) {
    expectNear(RvoAxesX1X2Y_X1X2Y_To_XYR(stage, {3, 3, 4}), {3, 4, 0}, 1e-12);
    setContacts(45, 135, 45);
    RvoAxesX1X2Y_XYR_To_X1X2Y(stage, {7, 8, 2});
    expectNear(RvoAxesX1X2Y_X1X2Y_To_XYR(stage, {1, 5, 1}), {3, 4, 2}, 1e-12);
}

TEST_F(AxesX1X2YTest, ReadsWhereTheAxesStand) {
    z64f* const positions = RvoSensorConfig_AxisCurrentPositions(config);
    positions[RvoAxisSlot_X1] = positions[RvoAxisSlot_X2] = 3;
    positions[RvoAxisSlot_YY] = -4;
    zPoint3d64f pose, drives;
    ASSERT_EQ(RvoAxesX1X2Y_CurrentTransformParams(stage, &pose, &drives), 1);
    expectNear(drives, {3, 3, -4}, 0);
    expectNear(pose, {3, -4, 0}, 1e-12);
    EXPECT_NE(RvoAxesX1X2Y_CurrentTransformParams(stage, nullptr, &drives), 1);
}

TEST_F(AxesX1X2YTest, ShowsThePlateAndItsDrives) {
    ASSERT_EQ(RvoAxesX1X2Y_Setup(stage), 1); // replaces the first elements
    RvoElementItem* plate = RvoAxesX1X2Y_PlateItem(stage);
    EXPECT_STREQ(RvoElementItem_Name(plate), "Box_0");
    EXPECT_NEAR(RvoElementItem_CoordinateZ(plate), -30.77, 0.01);
    expectNear(RvoElementItem_Dimension(plate), {430.63, 430.63, 21.53}, 0.01);

    const auto parts = itemsOf<RvoElementItem*>(RvoElementItem_RefTab(plate));
    ASSERT_EQ(parts.count, 11);
    EXPECT_STREQ(RvoElementItem_Label(parts[2]), "Rectangle 3"); // of X1
    EXPECT_NEAR(RvoElementItem_CoordinateX(parts[2]), -145, 1e-9);
    EXPECT_NEAR(RvoElementItem_CoordinateY(parts[2]), 145, 1e-9);
    expectNear(RvoElementItem_Dimension(parts[2]), {10.77, 140.63, 0}, 0.01);
    EXPECT_STREQ(RvoElementItem_Name(parts[8]), "Rectangle_9"); // of Y
    expectNear(RvoElementItem_Dimension(parts[8]), {140.63, 10.77, 0}, 0.01);
    EXPECT_STREQ(RvoElementItem_Name(parts[10]), "Circle_11");
    EXPECT_EQ(RvoElementItem_Color(parts[10]), 0xFF00FF00);
}

TEST_F(AxesX1X2YTest, ACopyOutlivesItsSource) {
    Owned<RvoAxesX1X2Y> copy;
    ASSERT_EQ(RvoAxesX1X2Y_Clone(stage, copy.out()), 1);
    stage.reset();
    expectNear(RvoAxesX1X2Y_XYR_To_X1X2Y(copy, {1, 2, 0.5}), {-0.25346346, 2.27732820, 3.26219033}, 1e-8);
    EXPECT_NE(RvoAxesX1X2Y_PlateItem(copy), nullptr);

    Owned<RvoAxesX1X2Y> unlinked;
    ASSERT_EQ(RvoAxesX1X2Y_Construct(unlinked.out(), nullptr), 1);
    EXPECT_NE(RvoAxesX1X2Y_Setup(unlinked), 1);
}

// The plate carries targets. A stage that isn't built as planned moves them elsewhere.
TEST_F(AxesX1X2YTest, FindsItsContactsByTargetsOnThePlate) {
    constexpr z64f turns[] = {0, 3, -3, 1, 2, -1, -2, 0.5};
    constexpr z32s positions = 8, targets = 6;
    Owned<zArray2> seen;
    Owned<zArray1> places, drives;
    ASSERT_EQ(makeMap<zPoint3d64f>(seen, positions, targets), 1);
    ASSERT_EQ(makeArray<zPoint3d64f>(places, targets), 1);
    ASSERT_EQ(makeArray<zPoint3d64f>(drives, positions), 1);
    const auto scan = [&](z64f turning, z64f noise) {
        setContacts(135, 225, 45);
        for (z32s i = 0; i < targets; ++i)
            itemsOf<zPoint3d64f>(places.get())[i] = {60.0 * (i % 3) - 60, 80.0 * (i / 3) - 40, 0};
        for (z32s p = 0; p < positions; ++p) {
            const zPoint3d64f pose = {5.0 * (p % 3) - 5, 4.0 * (p % 4) - 6, turning * turns[p]};
            itemsOf<zPoint3d64f>(drives.get())[p] = RvoAxesX1X2Y_XYR_To_X1X2Y(stage, pose);
            const z64f c = std::cos(pose.z * radiansPerDegree), s = std::sin(pose.z * radiansPerDegree);
            for (z32s i = 0; i < targets; ++i) {
                const zPoint3d64f way =
                    itemsOf<zPoint3d64f>(places.get())[i] - zPoint3d64f{pose.x, pose.y, 0};
                const z64f error = noise * ((p * 7 + i * 5) % 11 - 5) / 5;
                mapOf<zPoint3d64f>(seen).at(p, i) = {way.x * c + way.y * s + error,
                                                     way.y * c - way.x * s - error, 0};
            }
        }
        mapOf<zPoint3d64f>(seen).at(2, 3) = {999, 999, std::numeric_limits<z64f>::lowest()};
    };
    const zPoint3d64f pose = {4, -3, 2.5};
    const auto errorAfter = [&] {
        setContacts(135, 225, 45);
        const zPoint3d64f truth = RvoAxesX1X2Y_XYR_To_X1X2Y(stage, pose);
        setContacts(134.2, 225.9, 46); // as the configuration has it
        EXPECT_EQ(RvoAxesX1X2Y_Calibration(stage, seen, places, drives), 1);
        return lengthOf(RvoAxesX1X2Y_X1X2Y_To_XYR(stage, truth) - pose);
    };
    const auto errorBefore = [&] {
        setContacts(135, 225, 45);
        const zPoint3d64f truth = RvoAxesX1X2Y_XYR_To_X1X2Y(stage, pose);
        setContacts(134.2, 225.9, 46);
        return lengthOf(RvoAxesX1X2Y_X1X2Y_To_XYR(stage, truth) - pose);
    };
    scan(1, 0);
    EXPECT_LT(errorAfter(), 1e-8);
    scan(1, 0.005);
    EXPECT_LT(errorAfter(), 0.005);
    const z64f before = errorBefore();
    EXPECT_GT(before, 0.05);
    scan(0.1, 0.005); // the plate hardly turns
    EXPECT_EQ(errorAfter(), before);
}
