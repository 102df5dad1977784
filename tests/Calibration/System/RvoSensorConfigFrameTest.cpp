#include "Library.h"

#include "Calibration/System/RvoSensorConfig.h"

#include <cmath>

namespace {

class FrameTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1); }
    void use(z32s axis, z32s order, z64f start, z64f end) {
        RvoSensorConfig_SetAxisUsed(config, axis, 1);
        RvoSensorConfig_SetAxisOrderIndex(config, axis, order);
        RvoSensorConfig_SetFrameProfileStartPosition(config, 4, axis, start);
        RvoSensorConfig_SetFrameProfileEndPosition(config, 4, axis, end);
    }
    zPoint3d64f moved(z64f fraction, zPoint3d64f p, z32s scaled = 0, z32s frame = 4) {
        return pointToOuter(RvoSensorConfig_FrameTransform(config, frame, fraction, scaled), p);
    }

    Owned<RvoSensorConfig> config;
};

void expectNear(zPoint3d64f a, zPoint3d64f b) {
    EXPECT_NEAR(a.x, b.x, 1e-9);
    EXPECT_NEAR(a.y, b.y, 1e-9);
    EXPECT_NEAR(a.z, b.z, 1e-9);
}

TEST_F(FrameTest, PositionsThatDontExistReadTheFirstOne) {
    RvoSensorConfig_SetFrameProfileStartPosition(config, 0, 0, 1.5);
    RvoSensorConfig_SetFrameProfileStartPosition(config, 5, 10, 2.5);
    RvoSensorConfig_SetFrameProfileStartPosition(config, 100, 0, 9);
    RvoSensorConfig_SetFrameProfileStartPosition(config, 5, 11, 9); // would be an end position
    EXPECT_EQ(RvoSensorConfig_FrameProfileStartPosition(config, 5, 10), 2.5);
    EXPECT_EQ(RvoSensorConfig_FrameProfileStartPosition(config, 5, 11), 1.5);
    EXPECT_EQ(RvoSensorConfig_FrameProfileStartPosition(config, 100, 3), 1.5);
    EXPECT_EQ(RvoSensorConfig_FrameProfileEndPosition(config, 5, 0), 0);
    RvoSensorConfig_SetEditFrameScanMode(config, 256);
    EXPECT_EQ(RvoSensorConfig_EditFrameScanMode(config), 1);
    RvoSensorConfig_SetEditFrameScanMode(config, -3);
    EXPECT_EQ(RvoSensorConfig_EditFrameScanMode(config), 0);
}

TEST_F(FrameTest, TheActiveAxisTravelsFurthest) {
    z64f start = -1, end = -1;
    z32s axis = -1;
    use(RvoAxisSlot_X, 0, 5, 5);
    EXPECT_EQ(RvoSensorConfig_FrameActiveAxisRange(config, 4, &start, &end, &axis), 0);
    EXPECT_EQ(axis, -1);
    use(RvoAxisSlot_Y, 1, 20, 10);
    use(RvoAxisSlot_Z, 2, 0, 10); // as far: the first one counts
    EXPECT_EQ(RvoSensorConfig_FrameActiveAxisRange(config, 4, &start, &end, &axis), 1);
    EXPECT_EQ(axis, RvoAxisSlot_Y);
    EXPECT_EQ(start - end, 10);
    EXPECT_EQ(RvoSensorConfig_FrameActiveAxisRange(config, 100, &start, &end, &axis), 0);
}

TEST_F(FrameTest, AxesMoveThePartInTheirOrder) {
    use(RvoAxisSlot_X, 2, 10, 20);
    expectNear(moved(0.5, {1, 2, 3}), {16, 2, 3});
    use(RvoAxisSlot_R, 1, 90, 90); // first a quarter turn about (100, 0), then the move
    RvoSensorConfig_SetAxisCoordinateX(config, RvoAxisSlot_R, 100);
    expectNear(moved(0, {200, 0, 3}), {110, 100, 3});
    // After the move, the axis has been carried along.
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_R, 3);
    expectNear(moved(0, {200, 0, 3}), {110, 100, 3});
    // A second rotary axis is carried by the first: RX turns about what was the x axis.
    use(RvoAxisSlot_RX, 4, 90, 90);
    RvoSensorConfig_SetAxisCoordinateX(config, RvoAxisSlot_R, 0);
    expectNear(moved(0, {0, 0, 5}), {15, 0, 0});

    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_R, 0);
    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_RX, 0);
    RvoSensorConfig_SetAxisScaling(config, RvoAxisSlot_X, 1.1);
    expectNear(moved(1, {}, 1), {20, 0, 0});
    RvoSensorConfig_SetFitAxisPosition(config, RvoAxisSlot_X, 1);
    expectNear(moved(1, {}, 1), {22, 0, 0});
    expectNear(moved(1, {}, 0), {20, 0, 0});
    expectNear(moved(1, {}, 0, -1), {200, 0, 0}); // no frame: the axis's own travel
}

TEST_F(FrameTest, LinearAxesMoveFromTheirZeroPositionToTheMiddle) {
    use(RvoAxisSlot_X, 0, 10, 20);
    use(RvoAxisSlot_Z, 2, 1, 3);
    use(RvoAxisSlot_R, 3, 50, 60);
    RvoSensorConfig_SetAxisZeroPosition(config, RvoAxisSlot_X, 5);
    zPoint3d64f translation = {7, 7, 7};
    EXPECT_EQ(RvoSensorConfig_SetTranslatePosition(config, &translation, 4), 1);
    expectNear(translation, {10, 0, 2});
    EXPECT_EQ(RvoSensorConfig_SetTranslatePosition(config, &translation, 100), 1);
    expectNear(translation, {});
}

TEST_F(FrameTest, APlacementIsWhatTheFramesTransformGives) {
    for (const z64f tilt : {3.0, 177.0}) { // the rotary axis may point down
        RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, {40, -30, 0, tilt, 20});
        RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_X, 90, 4);
        RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Y, 90, 85);
        use(RvoAxisSlot_R, 1, 0, 0);
        use(RvoAxisSlot_X, 2, 0, 0);
        use(RvoAxisSlot_Y, 3, 0, 0);
        for (const z32s axis : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_R}) {
            RvoSensorConfig_SetFitAxisPosition(config, axis, 1);
            RvoSensorConfig_SetAxisScaling(config, axis, 1.25 + axis);
        }
        EXPECT_EQ(RvoSensorConfig_SetXYRMovement(config, 4, 12, 34, 25, 1), 1);
        const RvoTransform3D placed = RvoSensorConfig_FrameTransform(config, 4, 0.7, 1);
        EXPECT_NEAR(placed.tx, 12, 1e-9);
        EXPECT_NEAR(placed.ty, 34, 1e-9);
        EXPECT_NEAR(std::atan2(placed.r10, placed.r00) * degreesPerRadian, 25, 0.1);
    }
    EXPECT_EQ(RvoSensorConfig_SetXYRMovement(config, 100, 12, 34, 25, 1), 1);
}

TEST_F(FrameTest, AResetGivesTheAxesTheirDirections) {
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_Y, {1, 2, 3, 4, 5, 6});
    RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_YY, 4, 5);
    RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Robot, 4, 5);
    RvoSensorConfig_ResetCalibrationParameter(config);
    expectNear(RvoSensorConfig_AxisNormalDirection(config, RvoAxisSlot_Y), {0, 1, 0});
    expectNear(RvoSensorConfig_AxisNormalDirection(config, RvoAxisSlot_YY), {0, 1, 0});
    EXPECT_EQ(RvoSensorConfig_AxisCoordinateA(config, RvoAxisSlot_Robot), 4);
    EXPECT_EQ(RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_Y).C, 6);
}

}
