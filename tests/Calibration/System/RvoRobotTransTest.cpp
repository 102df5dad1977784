/*
 * Checks the transforms that place each frame of a scan, worked out from a few robot poses. The
 * fixture owns the robot object and the parameters linked to it. A test puts poses into the
 * parameters, directly or through a text file, calls setup, and compares single frames with poses
 * computed separately. Poses and mounting have to be set before setup, which turns them into
 * frames. The last tests cover the height map transform, which is made from finished frames and
 * rewrites them.
 */
#include "Library.h"
#include "Scratch.h"

#include "Calibration/System/RvoRobotTrans.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Utilities/Geometry/Vector.h"

#include <cmath>

namespace {

RvoCoordinate pose(z64f x, z64f y, z64f z, z64f a, z64f b, z64f c) {
    return {x, y, z, a, b, c, RvoCoordinateMode_EulerZYX};
}

class RobotTest : public testing::Test {
protected:
    // A fatal failure in SetUp keeps the test body from running, so no test works with half-built
    // objects. The mounting starts as a zero pose on the robot, which makes the expected frames
    // equal to the robot's own poses.
    void SetUp() override {
        ASSERT_EQ(RvoRobotTrans_Construct(robot.out(), nullptr), 1);
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        RvoRobotTrans_SetGlobalParams(robot, params);
        mount({}, true);
    }
    void mount(const RvoCoordinate& sensor, bool onRobot) {
        RvoRobotTrans_SetSensorCoordinate(robot, &sensor, onRobot);
    }
    // Mode 1 is used with a start and an end while the centre stays empty; mode 2 takes the centre
    // as well. Mode 0, set by setupFromFile, reads the poses from a file instead.
    void setPoses(z32s mode, const RvoCoordinate& start, const RvoCoordinate& centre,
                  const RvoCoordinate& end) {
        RvoGlobalParams_SetRobotScanMode(params, mode, 0);
        RvoGlobalParams_SetRobotStartCoordinate(params, &start);
        RvoGlobalParams_SetRobotCenterCoordinate(params, &centre);
        RvoGlobalParams_SetRobotEndCoordinate(params, &end);
    }
    // Setup has to return 1 even when the poses are of no use; whether there are frames shows in
    // the pointer from RvoRobotTrans_Frames. The tests of bad files rely on this difference.
    bool setup(z32u frames) {
        EXPECT_EQ(RvoRobotTrans_Setup(robot, frames, &scale, &offset), 1);
        return RvoRobotTrans_Frames(robot) != nullptr;
    }
    bool setupFromFile(const std::string& lines, z32u frames) {
        scratch.write("frames.txt", lines);
        RvoGlobalParams_SetRobotScanMode(params, 0, 0);
        RvoGlobalParams_SetLiveFrameInputName(params, scratch.path("frames.txt").c_str());
        return setup(frames);
    }

    // A frame places raw values where the pose places the lengths that they stand for.
    void expectFrame(z32s index, const RvoTransform3D& expected, z64f tolerance = 1e-8) {
        const RvoTransform3D* frame = RvoRobotTrans_FrameAt(robot, index);
        ASSERT_TRUE(frame) << index;
        // Three points settle the origin, the x axis and the z axis. With the fixture's scale and
        // offset, raw (100, 0) stands for x = 100 * 0.5 - 3 = 47 and z = 20, and raw (0, 100) for
        // x = -3 and z = 100 * 0.25 + 20 = 45. The frame's y axis isn't compared.
        for (const auto& [x, z] : {std::pair(0.0, 0.0), std::pair(100.0, 0.0), std::pair(0.0, 100.0)}) {
            const zPoint3d64f is = originOf(*frame) + x * axisX(*frame) + z * axisZ(*frame);
            const zPoint3d64f should = originOf(expected) + (x * scale.x + offset.x) * axisX(expected) +
                                       (z * scale.z + offset.z) * axisZ(expected);
            EXPECT_NEAR(lengthOf(is - should), 0, tolerance) << index << ": " << x << " " << z;
        }
    }
    void expectFrame(z32s index, const RvoCoordinate& expected, z64f tolerance = 1e-8) {
        expectFrame(index, RvoGeomCommon_GetZYX_Trans(expected), tolerance);
    }

    Scratch scratch;
    Owned<RvoRobotTrans> robot;
    Owned<RvoGlobalParams> params;
    // The x and z parts differ, so mixing them up would shift the frames. The y parts don't enter
    // expectFrame.
    zPoint3d64f scale = {0.5, 7, 0.25};
    zPoint3d64f offset = {-3, 7, 20};
};

TEST_F(RobotTest, TwoPosesGiveAStraightScan) {
    setPoses(1, pose(10, 0, 5, 0, 10, 170), {}, pose(50, 8, -3, 20, 10, 90));
    ASSERT_TRUE(setup(5));
    // Five frames make four steps, so x grows by (50 - 10) / 4 = 10 and C by (90 - 170) / 4 = -20
    // per frame. Frame 2 is at pose(30, 4, 1, 10, 10, 130).
    for (z32s f = 0; f < 5; ++f) expectFrame(f, pose(10 + 10 * f, 2 * f, 5 - 2 * f, 5 * f, 10, 170 - 20 * f));
    EXPECT_EQ(RvoRobotTrans_FrameAt(robot, -1), nullptr);
    EXPECT_EQ(RvoRobotTrans_FrameAt(robot, 5), nullptr);
    // A single frame has no step to divide by and takes the start pose.
    ASSERT_TRUE(setup(1));
    expectFrame(0, pose(10, 0, 5, 0, 10, 170));
}

TEST_F(RobotTest, TheRobotTurnsTheShortWay) {
    const struct {
        zPoint3d64f start, step; // of the angles, for each of four steps
    } scans[] = {
        {{0, 10, 170}, {0, 0, 5}},     // through 180 degrees
        {{-179, 0, 20}, {-0.5, 0, 0}}, // a sensor that looks down
        {{20, 80, 30}, {0, 5, 0}},     // its x axis passes the vertical
        {{0, 0, 0}, {0, 0, 45}},       // half a turn
    };
    for (const auto& [start, step] : scans) {
        // Angles are passed on unwrapped: the first scan ends at C = 170 + 4 * 5 = 190. In the
        // last one both ways round are equally long, and the positive one is expected.
        const auto at = [&](z32s f) {
            const zPoint3d64f angles = start + f * step;
            return pose(10 * f, 0, 0, angles.x, angles.y, angles.z);
        };
        setPoses(1, at(0), {}, at(4));
        ASSERT_TRUE(setup(5));
        for (z32s f = 0; f < 5; ++f) expectFrame(f, at(f));
    }
}

TEST_F(RobotTest, TheSensorRidesOnTheRobotOrLooksAtThePart) {
    const RvoCoordinate start = pose(100, 20, 30, 10, 20, 30), sensor = pose(1, 2, 3, 40, 50, 60);
    setPoses(1, start, {}, pose(200, 20, 30, 10, 20, 30));
    const RvoTransform3D flange = RvoGeomCommon_GetZYX_Trans(start),
                         mounting = RvoGeomCommon_GetZYX_Trans(sensor);
    // On the robot, the mounting is chained after the flange with AxB. Off the robot, ATxB applies
    // the flange the other way round, as the part moves and the sensor stands still.
    mount(sensor, true);
    ASSERT_TRUE(setup(3));
    expectFrame(0, RvoGeomCommon_Matrix_AxB(flange, mounting));
    mount(sensor, false);
    ASSERT_TRUE(setup(3));
    expectFrame(0, RvoGeomCommon_Matrix_ATxB(flange, mounting));
}

TEST_F(RobotTest, RobotsMayUseAnyAngles) {
    for (const z32u mode :
         {RvoCoordinateMode_Standard, RvoCoordinateMode_EulerXYZ, RvoCoordinateMode_Top2D}) {
        // Both ends share their angles, so this checks how the angles are read in each mode and
        // not how they are interpolated.
        const RvoCoordinate start = {10, 20, 30, 40, 50, 60, mode}, end = {90, 20, 30, 40, 50, 60, mode};
        setPoses(1, start, {}, end);
        ASSERT_TRUE(setup(3));
        expectFrame(0, RvoGeomCommon_Transform3dUseMode(start, mode));
        expectFrame(2, RvoGeomCommon_Transform3dUseMode(end, mode));
    }
}

TEST_F(RobotTest, ThreePosesGiveAnArcInAnyPlane) {
    // A sensor held still on an arm that turns about the z axis of some frame.
    const RvoTransform3D arm = RvoGeomCommon_GetZYX_Trans(pose(100, 0, 0, 15, -25, 80));
    for (const RvoCoordinate& plane : {pose(0, 0, 0, 0, 0, 0), pose(300, -200, 50, 0, 0, 130),
                                       pose(300, -200, 50, 180, 0, 0), pose(300, -200, 50, 100, 40, -70)}) {
        const RvoTransform3D axis = RvoGeomCommon_GetZYX_Trans(plane);
        const auto turned = [&](z64f degrees) {
            return RvoGeomCommon_Matrix_AxB(
                axis,
                RvoGeomCommon_Matrix_AxB(RvoGeomCommon_GetZYX_Trans(pose(0, 0, 0, 0, 0, degrees)), arm));
        };
        const auto at = [&](z64f degrees) { return RvoGeomCommon_GetZYX_Coord(turned(degrees)); };
        // The centre lies 30 of 100 degrees along the arc, not halfway, yet the frames stay evenly
        // spaced at 10 degrees. The centre settles the circle, and frame 3 falls on it: 20 + 3 *
        // 10 = 50.
        setPoses(2, at(20), at(50), at(120));
        ASSERT_TRUE(setup(11));
        for (z32s f = 0; f <= 10; ++f) expectFrame(f, turned(20 + 10 * f));
    }
}

TEST_F(RobotTest, ThreePosesNearlyOnALineKeepTheirSpeed) {
    const auto at = [](z32s f) { return pose(5 * f, f == 1 ? 0.1 : 0, 0, 0, 0, 2 * f); };
    setPoses(2, at(0), at(1), at(4));
    ASSERT_TRUE(setup(5));
    // The circle through x = 0, 5 and 20 with a bump of 0.1 bulges by about 0.1 * 10 * 10 / (5 *
    // 15) = 0.13 at x = 10, which the tolerance of 0.2 allows.
    for (z32s f = 0; f < 5; ++f) expectFrame(f, at(f), 0.2);
}

TEST_F(RobotTest, ThreePosesMayLeadStraightAhead) {
    const auto at = [](z32s f) { return pose(5 * f, -3 * f, 100, 170, 10, 30); };
    // No circle passes through three points on one line, so this has to work without a radius. The
    // middle pose lies a quarter of the way along.
    setPoses(2, at(0), at(1), at(4));
    ASSERT_TRUE(setup(5));
    for (z32s f = 0; f < 5; ++f) expectFrame(f, at(f));
}

TEST_F(RobotTest, ProfilesAlongTheAxisOfAnArcBearNoise) {
    // Two of the three angles are undefined there, but for the noise.
    const auto at = [](z64f degrees, z64f noiseX, z64f noiseY) {
        const RvoTransform3D arm = RvoGeomCommon_GetZYX_Trans(pose(100, 0, 0, noiseX, 90 + noiseY, 0));
        return RvoGeomCommon_GetZYX_Coord(
            RvoGeomCommon_Matrix_AxB(RvoGeomCommon_GetZYX_Trans(pose(0, 0, 0, 0, 0, degrees)), arm));
    };
    constexpr z64f noises[] = {0.01, -0.01};
    // The six lowest bits of i choose the signs of the six noises, so 64 rounds cover every
    // combination. For i = 5, bits 0 and 2 give -0.01 and the others 0.01.
    for (z32s i = 0; i < 64; ++i) {
        const auto noise = [&](z32s bit) { return noises[i >> bit & 1]; };
        setPoses(2, at(0, noise(0), noise(1)), at(45, noise(2), noise(3)), at(90, noise(4), noise(5)));
        ASSERT_TRUE(setup(11));
        for (z32s f = 0; f <= 10; ++f) expectFrame(f, RvoGeomCommon_GetZYX_Trans(at(9 * f, 0, 0)), 0.2);
    }
}

TEST_F(RobotTest, MorePosesLieAtTheirFrames) {
    // On parabolas, which the frames then follow; one angle passes 180 degrees.
    const auto at = [](z64f f) { return pose(f * f, 100 - 3 * f, 0.5 * f, f, -0.02 * f * f, 165 + f); };
    std::string lines;
    for (const z32s f : {0, 10, 16, 30}) {
        const RvoCoordinate p = at(f);
        char line[256];
        // 17 digits bring a double back exactly. At f = 16 the angle C is 181 and is written as
        // -179, so the reader has to undo the jump. The seventh number counts from 100, and the
        // first pose still becomes frame 0.
        zStrPrintf(line, sizeof line, "%.17g\t%.17g\t%.17g\t%.17g\t%.17g\t%.17g\t%d\n", p.X, p.Y, p.Z, p.A,
                   p.B, p.C > 180 ? p.C - 360 : p.C, 100 + f);
        lines += line;
    }
    ASSERT_TRUE(setupFromFile(lines, 31));
    for (z32s f = 0; f <= 30; ++f) expectFrame(f, at(f));
    // Only the poses at 0 and 10 lie within 12 frames, but the later ones still shape the curve up
    // to frame 11.
    ASSERT_TRUE(setupFromFile(lines, 12)); // the rest of the scan is missing
    expectFrame(11, at(11));
}

TEST_F(RobotTest, TwoOrThreePosesMayNameTheirFrames) {
    for (const char* const file :
         {"0 0 0 0 0 0 5\n10 0 0 0 0 0 15\n", "0 0 0 0 0 0 5\n5 0 0 0 0 0 10\n10 0 0 0 0 0 15\n"}) {
        ASSERT_TRUE(setupFromFile(file, 31));
        // Number 5 becomes frame 0, so the poses cover frames 0 to 10. Frame 11 exists without a
        // pose, which shows as a z axis of zero length.
        expectFrame(4, pose(4, 0, 0, 0, 0, 0));
        EXPECT_EQ(lengthOf(axisZ(*RvoRobotTrans_FrameAt(robot, 11))), 0);
        ASSERT_TRUE(setupFromFile(file, 6)); // the rest of the scan is missing
        expectFrame(5, pose(5, 0, 0, 0, 0, 0));
    }
    ASSERT_TRUE(setupFromFile("0 0 0 0 0 0\n10 0 0 0 0 0\n", 31)); // without numbers they are those of all
    expectFrame(30, pose(10, 0, 0, 0, 0, 0));
}

TEST_F(RobotTest, SkipsPosesInTheWrongOrder) {
    ASSERT_TRUE(setupFromFile("0 0 0 0 0 0 0\n10 0 0 0 0 0 10\n5 0 0 0 0 0 5\n30 0 0 0 0 0 30\n", 31));
    expectFrame(10, pose(10, 0, 0, 0, 0, 0));
    // Number 5 goes back behind 10. Frame 10 keeps its pose and frame 11 has none, so the row with
    // number 30 doesn't extend the scan either.
    EXPECT_EQ(lengthOf(axisZ(*RvoRobotTrans_FrameAt(robot, 11))), 0);
    // Four poses of which only the first has a number give no frames. A repeated number or one far
    // beyond the range of an integer still leaves a scan.
    EXPECT_FALSE(setupFromFile("0 0 0 0 0 0 3\n1 0 0 0 0 0\n2 0 0 0 0 0\n4 0 0 0 0 0\n", 31));
    EXPECT_TRUE(setupFromFile("0 0 0 0 0 0 0\n1 0 0 0 0 0 1\n2 0 0 0 0 0 1\n4 0 0 0 0 0 1e300\n", 31));
}

TEST_F(RobotTest, ReadsPoseFiles) {
    // Each of them scans from x = 1 to x = 9, or not at all.
    const struct {
        // Spaces, tabs, semicolons and commas separate numbers, and a backslash at the end of a
        // line joins the next one to it. Rows with text, too few numbers, nan or inf are passed
        // over. A blank line after a pose ends the list, so a row behind it doesn't count.
        const char* lines;
        bool isValid;
    } cases[] = {
        {"1;0;0;0;0;0;5\r\n9,0,0,0,0,0\r\n", true},
        {"# X Y Z A B C\n 1 0 0  0 0 0\n1,2,3,4,5\nnonsense\n9\t0\t0\t0\t0\t0", true},
        {"1;0;0;\\\n0;0;0\n9 0 0 0 0 0 \\\n2\n", true},
        {"1 0 0 0 0 0\t; start\n9 0 0 0 0 0\n\n5 0 0 0 0 0\n", true},
        {"1 0 0 0 0 0\n5 0 nan 0 0 0\n5 0 0 0 0 0 inf\n9 0 0 0 0 0\n", true},
        {"X;Y;Z;A;B;C\n1;0;0;0;0;0\n9;0;0;0;0;0\n", true},
        {"1,000\t0,0\t0,0\t0,0\t0,0\t0,0\n9,0;0,0;0,0;0,0;0,0;0,0\n", true},
        {"1,0 0,0 0,0 0,0 0,0 0,0\n9,0 0 0 0 0 0\n", true},
        {"X 1, Y 0, Z 0, A 0, B 0, C 0\nX 9, Y 0, Z 0, A 0, B 0, C 0\n", false},
        {"1 0 0 0 0 0\n\n9 0 0 0 0 0\n", false},
        {"1 0 0 0 0 0\n", false},
        {"", false},
    };
    for (const auto& [lines, isValid] : cases) {
        EXPECT_EQ(setupFromFile(lines, 3), isValid) << lines;
        if (!isValid) continue;
        expectFrame(0, pose(1, 0, 0, 0, 0, 0));
        expectFrame(2, pose(9, 0, 0, 0, 0, 0));
    }
    // A comma is a decimal sign where the row has another separator: "9;0,125;-3,5" starts with 9,
    // 0.125 and -3.5. Each row is judged by itself.
    ASSERT_TRUE(setupFromFile("1,5 2,25 0 0 0 0\n9;0,125;-3,5;0;0;0\n", 3));
    expectFrame(0, pose(1.5, 2.25, 0, 0, 0, 0));
    expectFrame(2, pose(9, 0.125, -3.5, 0, 0, 0));
    RvoGlobalParams_SetLiveFrameInputName(params, scratch.path("missing.txt").c_str());
    EXPECT_FALSE(setup(3));
    // A long blank line ahead of the first pose doesn't end the list.
    EXPECT_TRUE(setupFromFile(std::string(5000, ' ') + "\n" + cases[0].lines, 3));
}

TEST_F(RobotTest, TheHeightMapLooksAlongTheMeanDirection) {
    setPoses(1, pose(10, 0, 5, 20, 10, 0), {}, pose(50, 8, -3, 40, 30, 0));
    ASSERT_TRUE(setup(9));
    // The copy has to be taken before the update, which replaces the frames by ones relative to
    // the map.
    const std::vector<RvoTransform3D> before(RvoRobotTrans_Frames(robot), RvoRobotTrans_Frames(robot) + 9);
    ASSERT_EQ(RvoRobotTrans_UpdateHeightMapSensorTransform(robot), 1);
    const RvoTransform3D map = RvoRobotTrans_SensorHeightmapTransMatrix(robot);
    zPoint3d64f direction{}, position{};
    for (z32s f = 0; f < 9; ++f) {
        const RvoTransform3D frame = *RvoRobotTrans_FrameAt(robot, f);
        direction += axisZ(frame);
        position += originOf(frame);
        // Map times new frame must give the old frame again, so no position is lost by the change.
        const RvoTransform3D back = RvoGeomCommon_Matrix_AxB(map, frame);
        EXPECT_NEAR(lengthOf(originOf(back) - originOf(before[size_t(f)])), 0, 1e-9);
        EXPECT_NEAR(lengthOf(axisX(back) - axisX(before[size_t(f)])), 0, 1e-12);
    }
    // Origins that add up to zero put the map's origin at their mean. A summed z axis without x
    // and y parts means the map looks along the mean direction.
    EXPECT_NEAR(lengthOf(position), 0, 1e-9);
    EXPECT_NEAR(std::hypot(direction.x, direction.y), 0, 1e-12);
    EXPECT_GT(direction.z, 0);
}

TEST_F(RobotTest, TheHeightMapLiesAmidTheWayHoweverManyPosesTellIt) {
    for (const z32s poses : {2, 3, 5, 9, 17}) {
        std::string lines;
        for (z32s i = 0; i < poses; ++i) {
            const z64f u = z64f(i) / (poses - 1);
            lines += std::to_string(80 * u) + " 0 500 0 0 0 " + std::to_string(16 * u) + "\n";
        }
        // The offset shifts the frames' origins away from the poses, so it is cleared to make the
        // expected centre plainly (40, 0, 500).
        offset = {};
        ASSERT_TRUE(setupFromFile(lines, 17));
        ASSERT_EQ(RvoRobotTrans_UpdateHeightMapSensorTransform(robot), 1);
        EXPECT_NEAR(
            lengthOf(originOf(RvoRobotTrans_SensorHeightmapTransMatrix(robot)) - zPoint3d64f{40, 0, 500}), 0,
            1e-6)
            << poses;
    }
}

}
