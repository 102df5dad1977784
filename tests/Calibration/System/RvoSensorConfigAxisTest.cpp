/*
 * Checks how a sensor configuration keeps its axis settings and positions and turns them into
 * transforms of the part and the sensors. The fixture links a configuration to its parameters, and
 * tests switch axes on with an order: positive orders move the part, negative ones the sensors.
 * Expected motions are built by moving points one axis at a time, so they don't depend on the
 * matrix products under test. A derived fixture describes a machine with slightly skewed axes,
 * where poses are solved for and then checked by carrying them out. There, the transform of the
 * linear axes must be refreshed after a change of axes.
 */
#include "Library.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Job/RvoGlobalParams.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

void expectNear(zPoint3d64f a, zPoint3d64f b, z64f tolerance = 1e-9) {
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}
void expectNear(const RvoTransform3D& a, const RvoTransform3D& b) {
    expectNear(axisX(a), axisX(b));
    expectNear(axisY(a), axisY(b));
    expectNear(axisZ(a), axisZ(b));
    expectNear(originOf(a), originOf(b));
}

// A point turned about a line by the right-hand rule (Rodrigues).
zPoint3d64f turned(zPoint3d64f p, zPoint3d64f centre, zPoint3d64f direction, z64f degrees) {
    const z64f c = std::cos(degrees * radiansPerDegree), s = std::sin(degrees * radiansPerDegree);
    const zPoint3d64f v = p - centre;
    // The direction has to be of unit length. With centre zero, (1, 0, 0) turned by 90 degrees
    // about z gives cross(z, x) = (0, 1, 0).
    return centre + c * v + s * cross(direction, v) + ((1 - c) * dot(direction, v)) * direction;
}

class AxisTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
        RvoSensorConfig_SetGlobalParams(config, params);
        setCounts(1, 3);
    }
    void setCounts(z32s sensors, z32s frames) {
        RvoGlobalParams_SetSensorCount(params, sensors);
        RvoGlobalParams_SetFrameCount(params, frames, 100, 1);
    }
    // The position goes straight into the array of current positions. The setter would do more for
    // stage axes such as YY, which drive other axes and don't keep the value themselves.
    void use(z32s axis, z32s order, z64f position = 0) {
        RvoSensorConfig_SetAxisUsed(config, axis, 1);
        RvoSensorConfig_SetAxisOrderIndex(config, axis, order);
        RvoSensorConfig_AxisCurrentPositions(config)[axis] = position;
    }
    void setTravel(z32s frame, z32s axis, z64f start, z64f end) {
        RvoSensorConfig_SetFrameProfileStartPosition(config, frame, axis, start);
        RvoSensorConfig_SetFrameProfileEndPosition(config, frame, axis, end);
    }
    // This is the configuration's own direction, so the motion tests check order, centres and
    // amounts, but not how the two angles become a direction.
    zPoint3d64f directionOf(z32s axis) { return RvoSensorConfig_AxisNormalDirection(config, axis); }

    Owned<RvoGlobalParams> params;
    Owned<RvoSensorConfig> config;
};

// ---- settings

TEST_F(AxisTest, AxisNineStandsForTheSensorOnDisplay) {
    setCounts(3, 1);
    // The value is dropped, so sensor 2 still has its step of 0.1.
    RvoSensorConfig_SetAxisStep(config, 9, 0.25); // nothing is on display
    EXPECT_EQ(RvoSensorConfig_SensorAxisStep(config, 2), 0.1);
    RvoSensorConfig_SetDisplaySensorIndex(config, 2, 0);
    EXPECT_EQ(RvoSensorConfig_AxisStep(config, 9), 0.1);
    RvoSensorConfig_SetAxisStep(config, 9, 0.5);
    RvoSensorConfig_SetAxisCoordinateX(config, 9, 7);
    RvoSensorConfig_SetAxisDirection(config, 9, 10, 20);
    EXPECT_EQ(RvoSensorConfig_SensorAxisStep(config, 2), 0.5);
    EXPECT_EQ(RvoSensorConfig_SensorAxisStep(config, 1), 0.1);
    EXPECT_EQ(RvoSensorConfig_SensorAxisDirectionB(config, 2), 20);
    // Setting the whole coordinate fills the entry of slot nine itself, while reading goes to the
    // sensor on display. So X stays 7 here and reads as 1 once sensor 2 no longer counts.
    RvoSensorConfig_SetAxisCoordinate(config, 9, {1, 2, 3});
    EXPECT_EQ(RvoSensorConfig_AxisCoordinate(config, 9).X, 7);

    setCounts(2, 1); // it isn't in use any more
    EXPECT_EQ(RvoSensorConfig_AxisStep(config, 9), 0.5);
    EXPECT_EQ(RvoSensorConfig_AxisCoordinate(config, 9).X, 1);
    // The use flag isn't kept to one sensor: sensors 0 to 2 take the value 4 and sensor 3 keeps 0.
    RvoSensorConfig_SetAxisUsed(config, 9, 4);
    for (z32s s = 0; s < 4; ++s) EXPECT_EQ(RvoSensorConfig_SensorAxisUsed(config, s), s < 3 ? 4 : 0);
}

TEST_F(AxisTest, AFullTurnOfASensorMayGoBeyondItsEnds) {
    RvoSensorConfig_SetDisplaySensorIndex(config, 0, 0);
    EXPECT_EQ(RvoSensorConfig_AxisStart(config, 9), -100);
    // The move mode is written as a byte straight into the parameter block, so this offset has to
    // follow any change of the block's layout.
    static_cast<z8u*>(RvoSensorConfig_Params(config))[49648 + 1136 + 204] = RvoAxisMoveMode_Rotary;
    // A travel of exactly 360 degrees gains 180 at both ends: 0 to 360 becomes -180 to 540, and
    // backwards 540 to -180. A travel of 359 stays as it is. The stored end position isn't
    // widened.
    for (const auto& [start, end, low, high] :
         {std::tuple(0, 360, -180, 540), {0, 359, 0, 359}, {360, 0, 540, -180}}) {
        RvoSensorConfig_SetAxisStart(config, 9, start);
        RvoSensorConfig_SetAxisEndPosition(config, 9, end);
        EXPECT_EQ(RvoSensorConfig_AxisStart(config, 9), low);
        EXPECT_EQ(RvoSensorConfig_AxisEnd(config, 9), high);
        EXPECT_EQ(RvoSensorConfig_AxisEndPosition(config, 9), end);
    }
}

TEST_F(AxisTest, AxesThatDontExistChangeNothing) {
    const RvoCoordinate before = RvoSensorConfig_AxisCoordinate(config, 0);
    // Setters ignore these indices, and getters answer with fixed substitutes, which differ from
    // one getter to the next.
    for (const z32s axis : {-1, 11}) {
        RvoSensorConfig_SetAxisStep(config, axis, 5);
        RvoSensorConfig_SetAxisCoordinateA(config, axis, 5);
        RvoSensorConfig_SetAxisCurrentPosition(config, axis, 5);
        EXPECT_EQ(RvoSensorConfig_AxisStart(config, axis), -200); // that of axis X
        EXPECT_EQ(RvoSensorConfig_AxisStep(config, axis), 35);
        EXPECT_EQ(RvoSensorConfig_AxisStartPosition(config, axis), 0);
        EXPECT_EQ(RvoSensorConfig_AxisScaling(config, axis), 1);
        EXPECT_EQ(RvoSensorConfig_AxisCorrectionCoeffsZ(config, axis), nullptr);
        EXPECT_EQ(RvoSensorConfig_AxisNormalDirection(config, axis).z, 1);
    }
    // A write that slipped through to slot 0 would show here or in the use flags.
    EXPECT_EQ(RvoSensorConfig_AxisCoordinate(config, 0).A, before.A);
    EXPECT_EQ(RvoSensorConfig_HasAxisUsed(config), 0);
}

TEST_F(AxisTest, TheStagesActualValuesFollowItsNominalOnesUntilTheyAreCorrected) {
    RvoSensorConfig_SetX1X2Y_AxseTargetThetaY(config, 50);
    EXPECT_EQ(RvoSensorConfig_X1X2Y_AxseTargetThetaY(config, 0), 50);
    // Argument 1 reads the nominal value and 0 the actual one. Once this flag is set, a new
    // nominal value of 60 leaves the actual one at 50.
    static_cast<z8u*>(RvoSensorConfig_Params(config))[78640] = 1;
    RvoSensorConfig_SetX1X2Y_AxseTargetThetaY(config, 60);
    EXPECT_EQ(RvoSensorConfig_X1X2Y_AxseTargetThetaY(config, 0), 50);
    EXPECT_EQ(RvoSensorConfig_X1X2Y_AxseTargetThetaY(config, 1), 60);
    EXPECT_EQ(RvoSensorConfig_X1X2Y_AxseTargetThetaX2(config, 0), 225);
}

// ---- positions

TEST_F(AxisTest, CoordinatesHoldThePositionsOfSixAxes) {
    // The slots aren't in the order of the coordinate's fields: C = 6 goes to slot 3, and A and B
    // follow in slots 4 and 5.
    RvoSensorConfig_SetCurrentAxisPosition(config, {1, 2, 3, 4, 5, 6}, 0);
    const z64f expected[] = {1, 2, 3, 6, 4, 5}; // X, Y, Z, R, RX, RY
    EXPECT_TRUE(std::ranges::equal(expected, Items<z64f>{RvoSensorConfig_AxisCurrentPositions(config), 6}));
    use(RvoAxisSlot_RY, 5);
    RvoSensorConfig_SetCurrentAxisPoisition(config, {10, 20, 30, 40, 50, 60}, 1); // only those in use
    const RvoCoordinate work = RvoSensorConfig_CurrentAxisPosition(config, 1);
    // The sum is 5000 only with B = 50 and A and X at zero, so RY alone took its value. The last
    // argument chooses one of two sets of positions, and set 0 keeps its A of 4.
    EXPECT_EQ(work.B * 100 + work.A + work.X, 5000);
    EXPECT_EQ(RvoSensorConfig_CurrentAxisPosition(config, 0).A, 4);
}

TEST_F(AxisTest, StageAxesMoveTheOthers) {
    use(RvoAxisSlot_X, 0);
    use(RvoAxisSlot_R, 3);
    setTravel(1, RvoAxisSlot_X, 10, 30);
    setTravel(1, RvoAxisSlot_R, 90, 80);
    setTravel(1, RvoAxisSlot_Y, 5, 6); // not in use
    RvoSensorConfig_SetFrameIndex(config, 1);
    RvoSensorConfig_SetAxisEnd(config, RvoAxisSlot_YY, 8);
    const auto x = [&] { return RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X); };
    // The position is taken as a share of the end of YY: 2 / 8 = 0.25 puts X at 10 + 0.25 * (30 -
    // 10) = 15. Shares below 0 or above 1 are held at the ends, so -3 gives 10 and 100 gives 30.
    for (const auto& [position, expected] : {std::pair(2.0, 15.0), {-3, 10}, {100, 30}}) {
        RvoSensorConfig_SetAxisCurrentPosition(config, RvoAxisSlot_YY, position);
        EXPECT_EQ(x(), expected);
    }
    // R runs backwards from 90 to 80. Y has a travel but isn't in use and stays put, and YY itself
    // keeps no position.
    EXPECT_EQ(RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_R), 80);
    EXPECT_EQ(RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_Y), 0);
    EXPECT_EQ(RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_YY), 0);
    RvoSensorConfig_SetAxisEnd(config, RvoAxisSlot_YY, 0.05); // too short to move anything
    // Position 0 would bring X back to 10 if the stage still moved it.
    RvoSensorConfig_SetAxisCurrentPosition(config, RvoAxisSlot_YY, 0);
    RvoSensorConfig_SetFrameCurrentAxisPoisition(config, 1, 1.5, 0);
    EXPECT_EQ(x(), 30);
    // X1 drives the second set of positions: 1 / 4 of the travel gives 15 there, while the first
    // set stays at 30.
    RvoSensorConfig_SetAxisEnd(config, RvoAxisSlot_X1, 4);
    RvoSensorConfig_SetAxisCurrentPosition(config, RvoAxisSlot_X1, 1);
    EXPECT_EQ(RvoSensorConfig_CurrentAxisPosition(config, 1).X, 15);
    EXPECT_EQ(x(), 30);

    RvoSensorConfig_SetAxisZeroPosition(config, RvoAxisSlot_X, 2);
    RvoSensorConfig_SetSensorAxisZeroPosition(config, 5, 3);
    // Frame 7 is beyond the three frames and is held at 3. The reset sends axes and sensors to
    // their zero positions rather than to 0.
    RvoSensorConfig_ResetAxisPosition(config, 7);
    EXPECT_EQ(RvoSensorConfig_FrameIndex(config), 3);
    EXPECT_EQ(x(), 2);
    EXPECT_EQ(RvoSensorConfig_SensorCurrentPosition(config, 5), 3);
}

Owned<zArrayList> planOf(std::vector<RvoCoordinate> entries) {
    Owned<zArrayList> list;
    // An ASSERT can't be used here, because it returns without a value and so needs a void
    // function.
    EXPECT_EQ(makeList<RvoCoordinate>(list), 1);
    for (const RvoCoordinate& entry : entries) zArrayList_Add(list, &entry);
    return list;
}

TEST_F(AxisTest, TheMovePlanIsTheConfigurationsOwn) {
    {
        // The list is gone at the end of this block, so the positions read below have to come from
        // data that the configuration holds itself.
        const Owned<zArrayList> plan = planOf({{0}, {1}, {2}, {3}, {4, 0, 0, 0, 0, 0, 10}});
        RvoSensorConfig_SetAxisMovePlan(config, plan, 0.5);
    }
    EXPECT_EQ(RvoSensorConfig_AxisUsed(config, RvoAxisSlot_X2), 1);
    // The end of X2 is the number of entries, five, while the last usable index is 4.
    EXPECT_EQ(RvoSensorConfig_AxisEnd(config, RvoAxisSlot_X2), 5);
    // Positions are rounded to the nearest entry and held within the list: 2.4 gives entry 2, 2.5
    // gives 3, and 1e300 gives 4. NaN compares false with everything and has to end at entry 0. X
    // follows although it isn't in use yet.
    for (const auto& [position, entry] :
         {std::pair(2.4, 2.0), {2.5, 3}, {-0.7, 0}, {10, 4}, {1e300, 4}, {std::nan(""), 0}}) {
        RvoSensorConfig_SetAxisCurrentPosition(config, RvoAxisSlot_X2, position);
        EXPECT_EQ(RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_X), entry) << position;
    }

    Owned<zArray1> transforms;
    ASSERT_EQ(makeArray<RvoTransform3D>(transforms, 4), 1);
    // An array of four is refused, since each of the five entries needs a transform.
    EXPECT_EQ(RvoSensorConfig_SetAxisMoveTransform(config, transforms, 0), 0);
    ASSERT_EQ(makeArray<RvoTransform3D>(transforms, 5), 1);
    use(RvoAxisSlot_X, 0);
    EXPECT_EQ(RvoSensorConfig_SetAxisMoveTransform(config, transforms, 0), 1);
    EXPECT_EQ(itemsOf<RvoTransform3D>(transforms)[3].tx, 0); // order 0 moves part and sensor alike
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_X, 1);
    RvoSensorConfig_SetAxisMoveTransform(config, transforms, 0);
    // With order 1 the part moves, so the transform of entry 3 carries that entry's X of 3.
    EXPECT_NEAR(itemsOf<RvoTransform3D>(transforms)[3].tx, 3, 1e-12);

    // A null plan removes the old one: X2 goes out of use, and transforms can't be made any more.
    RvoSensorConfig_SetAxisMovePlan(config, nullptr, 0);
    EXPECT_EQ(RvoSensorConfig_AxisUsed(config, RvoAxisSlot_X2), 0);
    EXPECT_EQ(RvoSensorConfig_SetAxisMoveTransform(config, transforms, 0), 0);
}

// ---- motions, against points that are moved one axis after the other

TEST_F(AxisTest, APartIsTurnedByTheLastRotaryAxisFirst) {
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, {100, 20, 0, 15, 40, 77});
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_RX, {3, -50, 8, 80, -10, 0});
    RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Y, 85, 95);
    RvoSensorConfig_SetAxisZeroPosition(config, RvoAxisSlot_Y, 2);
    RvoSensorConfig_SetAxisZeroPosition(config, RvoAxisSlot_R, -5);
    // Zero positions are taken off first: R turns by 25 - (-5) = 30 and Y travels 12 - 2 = 10.
    use(RvoAxisSlot_R, 7, 25);
    use(RvoAxisSlot_RX, 1, -40);
    use(RvoAxisSlot_Y, 4, 12);
    use(RvoAxisSlot_YY, 2, 99); // moves nothing by itself
    const zPoint3d64f p = {7, -3, 11};
    zPoint3d64f moved = turned(p, {100, 20, 0}, directionOf(RvoAxisSlot_R), 30);
    moved = turned(moved, {3, -50, 8}, directionOf(RvoAxisSlot_RX), -40);
    // Y has order 4, between R with 7 and RX with 1, but its travel isn't turned by RX. It is
    // added as it is, after the rotations.
    moved += 10 * directionOf(RvoAxisSlot_Y);
    expectNear(pointToOuter(RvoSensorConfig_BodyAxisPosition(config, 0), p), moved);
    expectNear(RvoSensorConfig_SensorAxisPosition(config, 0, 0), unitTransform);
    expectNear(RvoSensorConfig_AxisPosition(config, 0, 0), unitTransform);
    // The first number limits the orders that take part. Up to 3 there are RX and the idle YY, but
    // neither Y nor R, and a limit of 0 leaves nothing.
    expectNear(pointToOuter(RvoSensorConfig_AxisPosition(config, 3, 0), p),
               turned(p, {3, -50, 8}, directionOf(RvoAxisSlot_RX), -40));
    expectNear(pointToOuter(RvoSensorConfig_IndexAxisTrans(config, RvoAxisSlot_R, 0), p),
               turned(p, {100, 20, 0}, directionOf(RvoAxisSlot_R), 30));

    // On the sensors' side the lowest order comes first, so the same axes turn in the other sequence.
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_R, -7);
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_RX, -1);
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_Y, -11); // too low for any place
    // RX with order -1 now turns first and R with -7 second. Y adds nothing, so its travel of 10
    // is missing here.
    moved = turned(p, {3, -50, 8}, directionOf(RvoAxisSlot_RX), -40);
    moved = turned(moved, {100, 20, 0}, directionOf(RvoAxisSlot_R), 30);
    expectNear(pointToOuter(RvoSensorConfig_SensorAxisPosition(config, 3, 0), p), moved);
}

TEST_F(AxisTest, OfTwoAxesWithOneOrderTheLastMoves) {
    use(RvoAxisSlot_X, 1, 10);
    use(RvoAxisSlot_Z, 1, 20);
    // Z comes after X in the slots and replaces it, so the 10 of X is lost instead of being added.
    expectNear(originOf(RvoSensorConfig_BodyAxisPosition(config, 0)), {0, 0, 20});
}

TEST_F(AxisTest, AMovedPoseKeepsItsConvention) {
    use(RvoAxisSlot_R, 1, 90);
    for (const z32u mode : {0u, 1u, 2u, 3u, 4u}) {
        const RvoCoordinate pose = {10, 0, 5, 20, 30, 40, mode};
        const RvoCoordinate moved = RvoSensorConfig_UpdateAxisMoveCoordinate(config, &pose, 10);
        EXPECT_EQ(moved.Mode, mode);
        // The poses are compared as transforms, because their angles change with the turn and mean
        // something else in each mode.
        expectNear(RvoGeomCommon_Transform3dUseMode(moved, mode),
                   aboutZ(90 * radiansPerDegree) * RvoGeomCommon_Transform3dUseMode(pose, mode));
    }
    const RvoCoordinate plane = {10, 0, 5, 0, 30, 0, RvoCoordinateMode_Top2D}; // can't hold every pose
    const RvoCoordinate moved = RvoSensorConfig_UpdateAxisMoveCoordinate(config, &plane, 10);
    // The result falls back to mode 0, so it is read as a full pose while the expected one is
    // still built from the flat pose.
    EXPECT_EQ(moved.Mode, 0u);
    expectNear(RvoGeomCommon_Transform3d(moved),
               aboutZ(90 * radiansPerDegree) * RvoGeomCommon_Transform2d(plane, 1));
}

TEST_F(AxisTest, ASensorSeesThePartThroughBothChains) {
    RvoSensorConfig_SetSensorPoseCoordinate(config, 0, {30, -20, 400, 170, 25, 10});
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, {10, 20, 0, 5, 60, 0});
    use(RvoAxisSlot_R, 2, 33);
    use(RvoAxisSlot_Z, -3, 45);
    const zPoint3d64f p = {7, -3, 11};
    // The sensor and the turned part meet in the machine's coordinates.
    const zPoint3d64f inMachine = turned(p, {10, 20, 0}, directionOf(RvoAxisSlot_R), 33);
    // Order 2 turns the part and order -3 lifts the sensor, so the local transform has to contain
    // the part's chain and the inverse of the sensor's.
    const zPoint3d64f seen = pointToOuter(RvoSensorConfig_SensorAxisPositionLocal(config, 0, 0), p);
    // The way back goes from the sensor to its resting pose and then up by the 45 that Z has moved
    // it. Both ways must meet at the same machine point.
    const zPoint3d64f sensorToMachine =
        pointToOuter(RvoSensorConfig_SensorDisplayTransformMatrix(config, 0), seen) + zPoint3d64f{0, 0, 45};
    expectNear(sensorToMachine, inMachine);

    // These are the current positions of Z and R, given by hand, so the transform for stated
    // positions must equal the one for current positions.
    const RvoCoordinate positions = {0, 0, 45, 0, 0, 33};
    expectNear(RvoSensorConfig_SensorAxisTransform(config, positions, 0),
               RvoSensorConfig_SensorAxisPositionLocal(config, 0, 0));
    EXPECT_NEAR(RvoSensorConfig_SensorAxisCoordinate(config, positions, 0).Z,
                RvoSensorConfig_SensorAxisPositionLocal(config, 0, 0).tz, 1e-9);
}

TEST_F(AxisTest, AScansYAxisRunsAlongItsTravel) {
    RvoTransform3D transform = {};
    z64f length = -1;
    // Without any travel there is no scan direction: the call returns 0 and leaves the length
    // untouched.
    EXPECT_EQ(RvoSensorConfig_SensorAxisFrameTransform(config, 0, 0, 1, &transform, &length), 0);
    EXPECT_EQ(length, -1);

    setTravel(0, RvoAxisSlot_Y, 0, 100);
    use(RvoAxisSlot_Y, -1);
    EXPECT_EQ(RvoSensorConfig_SensorAxisFrameTransform(config, 0, 0, 1, &transform, &length), 1);
    EXPECT_NEAR(length, 100, 1e-9);
    // Travel 0 to 100 becomes -50 to 50, so the middle of the scan is the origin: y = 0 goes to
    // -50 and y = 100 to 50.
    expectNear(transform, {1, 0, 0, 0, 0, 1, 0, -50, 0, 0, 1, 0});
    // With argument 1 the length becomes the end of X1, and YY keeps its 250. With argument 0,
    // further down, YY gets it. The axis positions themselves are left as they were.
    EXPECT_NEAR(RvoSensorConfig_AxisEnd(config, RvoAxisSlot_X1), 100, 1e-9);
    EXPECT_EQ(RvoSensorConfig_AxisEnd(config, RvoAxisSlot_YY), 250);
    EXPECT_EQ(RvoSensorConfig_AxisCurrentPosition(config, RvoAxisSlot_Y), 0);

    use(RvoAxisSlot_Y, 1); // now the part moves, so the sensor goes backwards over it
    RvoSensorConfig_SensorAxisFrameTransform(config, 0, 0, 1, &transform, &length);
    // Over the part, the sensor now runs from y = 0 to y = -100, and -y - 50 again makes that -50
    // to 50.
    expectNear(transform, {1, 0, 0, 0, 0, -1, 0, -50, 0, 0, 1, 0});

    RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Y, 90, 60); // a travel that isn't square
    RvoSensorConfig_SetAxisOrderIndex(config, RvoAxisSlot_Y, -1);
    RvoSensorConfig_SensorAxisFrameTransform(config, 0, 0, 0, &transform, &length);
    // The travel direction at 60 degrees from x must become the y axis while x stays x. That is a
    // shear, which a plain rotation couldn't give.
    expectNear(vectorToOuter(transform, {0.5, std::sqrt(0.75), 0}), {0, 1, 0});
    expectNear(vectorToOuter(transform, {1, 0, 0}), {1, 0, 0});
    EXPECT_NEAR(RvoSensorConfig_AxisEnd(config, RvoAxisSlot_YY), 100, 1e-9);
    // A quarter of the travel is 25 along (0.5, 0.866, 0), which is 12.5 in x.
    expectNear(originOf(RvoSensorConfig_SensorAxisFramePosition(config, 0, 0.25, 0)),
               {12.5, 25 * std::sqrt(0.75), 0});
}

// ---- five-axis machines

class FiveAxisTest : public AxisTest {
protected:
    void SetUp() override {
        AxisTest::SetUp();
        for (z32s axis = 0; axis < 6; ++axis) use(axis, axis);
        // The directions are a few degrees off square, so a solution that took them as
        // perpendicular would fail the checks.
        RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_X, 88, 3);
        RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Y, 91, 92);
        RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, {5, -8, 0, 2, 30, 0});
        RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_RY, {-20, 0, 60, 89, 93, 0});
        for (const z32s axis : {RvoAxisSlot_R, RvoAxisSlot_RY}) {
            RvoSensorConfig_SetAxisStart(config, axis, -180);
            RvoSensorConfig_SetAxisEnd(config, axis, 180);
        }
        // This comes after the directions are set, because it prepares the inverse of the linear
        // axes that RvoSensorConfig_ZX0YRYRZ_MoveXYZ uses.
        RvoSensorConfig_SetXYZTransform(config);
    }
    // C turns the part about the line of R first, then B about the line of RY. So the line of RY
    // stays fixed in the machine, and R is carried along by it.
    zPoint3d64f turnedPoint(zPoint3d64f p, const RvoCoordinate& pose) {
        p = turned(p, {5, -8, 0}, directionOf(RvoAxisSlot_R), pose.C);
        return turned(p, {-20, 0, 60}, directionOf(RvoAxisSlot_RY), pose.B);
    }
    zPoint3d64f turnedVector(zPoint3d64f v, const RvoCoordinate& pose) {
        // The difference of two turned points cancels the positions of both lines and leaves the
        // rotation alone.
        return turnedPoint(v, pose) - turnedPoint({}, pose);
    }
    zPoint3d64f movedPoint(zPoint3d64f p, const RvoCoordinate& pose) {
        // The linear travels are added after the turns, along directions that the rotary axes
        // don't change.
        return turnedPoint(p, pose) + pose.X * directionOf(0) + pose.Y * directionOf(1) +
               pose.Z * directionOf(2);
    }
};

TEST_F(FiveAxisTest, ANormalIsTurnedTowardsTheSensorAndItsPointMovedThere) {
    const RvoCoordinate direction = {0, 0, 0, 20, 35};
    // Mode -1 marks a pose without a predecessor, so the last argument decides between the two
    // solutions: 0 takes the lower B and 1 the higher.
    const RvoCoordinate free = {0, 0, 0, 0, 0, 0, z32u(-1)};
    const zPoint3d64f normal = normalized({0.3, -0.5, 0.7}), point = {12, 34, -5};
    const z32f sample[] = {12, 34, -5, z32f(normal.x), z32f(normal.y), z32f(normal.z)};
    const RvoCoordinate low = RvoSensorConfig_ZX0YRYRZ_BC(config, &direction, &free, sample, 0);
    const RvoCoordinate high = RvoSensorConfig_ZX0YRYRZ_BC(config, &direction, &free, sample, 1);
    EXPECT_LT(low.B, high.B - 1);
    for (RvoCoordinate pose : {low, high}) {
        expectNear(turnedVector(normal, pose), RvoGeomCommon_Normal_FromAB(20, 35), 1e-6);
        // The pose first carries the sample's point in X, Y and Z, hence the 34. MoveXYZ needs it
        // there and replaces it with the travels that bring this point to the target.
        EXPECT_EQ(pose.Y, 34);
        const zPoint3d64f target = {1, 2, 300};
        EXPECT_EQ(RvoSensorConfig_ZX0YRYRZ_MoveXYZ(config, &target, &pose), 1);
        expectNear(movedPoint(point, pose), target);
    }
    // The next pose follows the one before, also across half a turn.
    RvoCoordinate before = high;
    before.Mode = 7;
    before.C += 355;
    const RvoCoordinate next = RvoSensorConfig_ZX0YRYRZ_BC(config, &direction, &before, sample, 0);
    // With a predecessor, its neighbourhood counts and not the preference for the lower B. From
    // high.C + 355, a full turn further is 5 degrees away and high.C itself 355, so C continues at
    // high.C + 360.
    EXPECT_NEAR(next.C, high.C + 360, 1e-9);
    EXPECT_NEAR(next.B, high.B, 1e-9);
    EXPECT_EQ(next.Mode, 7u);
}

TEST_F(FiveAxisTest, AnglesStayWithinTheTravelOfTheirAxis) {
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, {});
    RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_RY, {0, 0, 0, 90, 90});
    RvoSensorConfig_SetXYZTransform(config);
    const RvoCoordinate direction, free = {0, 0, 0, 0, 0, 0, z32u(-1)};
    const z32f tilted[] = {0, 0, 0, 0.6f, 0, 0.8f}; // needs B = -36.9
    const auto angleB = [&](z64f start, z64f end, z32s preferLarger) {
        RvoSensorConfig_SetAxisStart(config, RvoAxisSlot_RY, start);
        RvoSensorConfig_SetAxisEnd(config, RvoAxisSlot_RY, end);
        return RvoSensorConfig_ZX0YRYRZ_BC(config, &direction, &free, tilted, preferLarger).B;
    };
    // This is 36.87 degrees. Turning C by 180 degrees tips the normal to the other side, so B =
    // 36.87 solves the task as well as -36.87.
    const z64f tilt = std::acos(0.8) * degreesPerRadian;
    EXPECT_NEAR(angleB(-180, 180, 0), -tilt, 1e-5);
    EXPECT_NEAR(angleB(-180, 180, 1), tilt, 1e-5);
    // In a travel of 0 to 360 the angle -36.87 is taken a full turn further, to 323.13, which is
    // then the larger one.
    EXPECT_NEAR(angleB(0, 360, 1), 360 - tilt, 1e-5);
    // The lower solution, -36.87, lies outside -20 to 90 and is held at the near end.
    EXPECT_EQ(angleB(-20, 90, 0), -20);
}

TEST_F(FiveAxisTest, APartsFrameIsLaidOntoASensors) {
    // Turning a frame back from the sensor's by known angles gives one that can be laid onto it exactly.
    const RvoCoordinate sensorPose = {3, 4, 250, 25, 10, -15, RvoCoordinateMode_AffineYZX};
    RvoSensorConfig_SetSensorCoordinate(config, 1, sensorPose);
    const RvoTransform3D sensor = RvoGeomCommon_SetSensorAffineMatrix(sensorPose);
    for (const auto& [b, c] : {std::pair(20.0, 50.0), {-70, 160}, {110, -35}}) {
        const RvoCoordinate back = {0, 0, 0, 0, b, c};
        const RvoTransform3D turn = transformOf(turnedVector({1, 0, 0}, back), turnedVector({0, 1, 0}, back),
                                                turnedVector({0, 0, 1}, back));
        // Turning the part by b and c multiplies by turn from the left, which cancels the inverse
        // and leaves the sensor's axes.
        RvoTransform3D part = rigidInverse(turn) * sensor;
        // The position is set freely afterwards, so the linear axes have to bring (11, -7, 9) to
        // the sensor's (3, 4, 250).
        part.tx = 11, part.ty = -7, part.tz = 9;
        const RvoCoordinate pose = RvoSensorConfig_ZX0YRYRZ_SensorPose(config, &part, 1);
        // The pose is judged by what it does to the part and not by comparing its angles with b
        // and c. With x and y in place, z follows.
        expectNear(turnedVector(axisX(part), pose), axisX(sensor));
        expectNear(turnedVector(axisY(part), pose), axisY(sensor));
        expectNear(movedPoint({11, -7, 9}, pose), {3, 4, 250});
    }
}

TEST_F(FiveAxisTest, TheInverseOfTheLinearAxesStaysWhenOneIsMissing) {
    for (z32s axis = 0; axis < 3; ++axis) RvoSensorConfig_SetAxisOrderIndex(config, axis, axis == 2 ? -2 : 1);
    const zPoint3d64f target = {1, 2, 3};
    RvoSensorConfig_SetXYZTransform(config);
    RvoCoordinate pose;
    RvoSensorConfig_ZX0YRYRZ_MoveXYZ(config, &target, &pose);
    pose.Z = -pose.Z; // an axis that moves the sensors takes the part the other way
    expectNear(movedPoint({}, pose), target);
    // Two directions don't span space, so there is no new inverse to compute, and the one from
    // before stays in force.
    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_Z, 0);
    RvoSensorConfig_SetXYZTransform(config);
    RvoCoordinate again;
    RvoSensorConfig_ZX0YRYRZ_MoveXYZ(config, &target, &again);
    // The sign of pose.Z was turned above for the check, so turning it back gives the travel that
    // was first computed.
    EXPECT_EQ(again.Z, -pose.Z);
}

TEST_F(AxisTest, AxesInUseAreListed) {
    for (const z32s axis : {0, 2, 3}) RvoSensorConfig_SetAxisUsed(config, axis, 1);
    EXPECT_EQ(RvoSensorConfig_UpdateAxesOrder(config), 3);
    const z32s* table = RvoSensorConfig_AxesOrderTable(config);
    // The three entries are packed into one number: 0 * 100 + 2 * 10 + 3 = 23, so the axes must be
    // listed as 0, 2, 3.
    EXPECT_EQ(table[0] * 100 + table[1] * 10 + table[2], 23);
}

}
