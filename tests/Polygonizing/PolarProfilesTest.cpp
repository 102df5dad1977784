// Bars between two, three and four sensors.
#include "Library.h"

#include "Platform/Class.h"
#include "Polygonizing/RoundParts/RvoPassiveRobotStitching.h"
#include "Polygonizing/RoundParts/RvoPolarProfiles.h"
#include "Polygonizing/RoundParts/RvoTopBottonProfiles.h"

#include <cmath>
#include <numbers>
#include <vector>

namespace {

constexpr z64f radius = 10, pitch = 0.05, unit = 0.01; // mm
constexpr z32s points = 500, columns = 720, rows = 40;

// Of a bar around (x, z), from a sensor whose z axis leans by `angle` towards x.
std::vector<zPoint16s> profileOf(z64f angle, z64f offsetZ, z64f x = 0, z64f z = 0) {
    const z64f c = std::cos(angle * radiansPerDegree), s = std::sin(angle * radiansPerDegree);
    const z64f across = c * x - s * z, up = s * x + c * z;
    std::vector<zPoint16s> profile;
    for (z32s i = 0; i < points; ++i) {
        const z64f at = (i - points / 2) * pitch, d = at - across;
        const z64f height =
            std::abs(d) < radius * 0.98 ? up + std::sqrt(radius * radius - d * d) - offsetZ : 1e9;
        profile.push_back(
            {z16s(i - points / 2), height < 1e8 ? z16s(std::lround(height / 0.001)) : z16s(-32768)});
    }
    return profile;
}

template <class Tool> void setSensor(Tool* tool, z32s s, z64f angle, z64f offsetZ);
#define SET_SENSOR(Class)                                                                                    \
    template <> void setSensor(Class* tool, z32s s, z64f angle, z64f offsetZ) {                              \
        Class##_SetInputScale(tool, {pitch, 0.1, 0.001}, s);                                                 \
        Class##_SetInputOffset(tool, {0, 0, offsetZ}, s);                                                    \
        Class##_SetProfileCount(tool, points, s);                                                            \
        Class##_SetAffineCoordinate(tool, {.B = angle, .Mode = RvoCoordinateMode_AffineYZX}, s);             \
    }                                                                                                        \
    void setUp(Class* tool, z32s sensors, z64f offsetZ, bool isFixed) {                                      \
        Class##_SetSensorCount(tool, sensors);                                                               \
        for (z32s s = 0; s < sensors; ++s) setSensor(tool, s, 360. * s / sensors, offsetZ);                  \
        Class##_SetOutputProfileCount(tool, columns);                                                        \
        Class##_SetOutputScanLength(tool, rows);                                                             \
        Class##_SetOutputScale(tool, {unit, 0.1, unit});                                                     \
        Class##_SetStepDistanceY(tool, 0.1);                                                                 \
        Class##_SetUseFixCenter(tool, 0, isFixed);                                                           \
        ASSERT_EQ(Class##_Setup(tool), 1);                                                                   \
        ASSERT_TRUE(Class##_IsOK(tool));                                                                     \
    }
SET_SENSOR(RvoPolarProfiles)
SET_SENSOR(RvoPassiveRobotStitching)
SET_SENSOR(RvoTopBottonProfiles)

// How many columns are filled, and the worst radius.
std::pair<z32s, z64f> check(const zPoint16s* row) {
    z32s filled = 0;
    z64f worst = 0;
    for (z32s c = 0; c < columns; ++c) {
        if (row[c].x == -32768) continue;
        ++filled;
        worst = std::max(worst, std::abs(std::hypot(row[c].x, row[c].y) * unit - radius));
        const z64f turn = std::atan2(row[c].y, row[c].x) / (2 * std::numbers::pi) * columns - c;
        EXPECT_LT(std::abs(std::remainder(turn, columns)), 0.1);
    }
    return {filled, worst};
}

TEST(PolarProfiles, BarsKeepTheirRadius) {
    for (const z32s sensors : {2, 3, 4})
        for (const z64f offsetZ : {0., -20.}) {
            SCOPED_TRACE(testing::Message() << sensors << " sensors, " << offsetZ << " mm");
            Owned<RvoPolarProfiles> tool;
            ASSERT_EQ(RvoPolarProfiles_Construct(tool.out(), nullptr), 1);
            setUp(tool, sensors, offsetZ, true);
            for (z32s p = 0; p < 10; ++p)
                for (z32s s = 0; s < sensors; ++s)
                    ASSERT_EQ(RvoPolarProfiles_Add(tool, profileOf(360. * s / sensors, offsetZ).data(),
                                                   nullptr, s, p),
                              1);
            ASSERT_EQ(RvoPolarProfiles_CreateIndexProfile(tool, 5 + rows / 2), 1);
            const auto [filled, worst] = check(static_cast<zPoint16s*>(RvoPolarProfiles_OutputProfile(tool)));
            EXPECT_GE(filled, sensors == 2 ? columns * 0.86 : columns);
            EXPECT_LT(worst, 0.71 * unit); // both coordinates are rounded
            ASSERT_EQ(RvoPolarProfiles_CreateIndexProfile(tool, 5 + rows / 2), 1); // it has been taken
            EXPECT_EQ(check(static_cast<zPoint16s*>(RvoPolarProfiles_OutputProfile(tool))).first, 0);
        }
}

TEST(PolarProfiles, TheMiddleFollowsThePart) {
    Owned<RvoPolarProfiles> tool;
    ASSERT_EQ(RvoPolarProfiles_Construct(tool.out(), nullptr), 1);
    setUp(tool, 4, 0, false);
    for (z32s p = 0; p < 18; ++p) {
        for (z32s s = 0; s < 4; ++s)
            RvoPolarProfiles_Add(tool, profileOf(90. * s, 0, 1 + 0.02 * p, -2).data(), nullptr, s, p);
        RvoPolarProfiles_BodyCenter(tool);
    }
    ASSERT_EQ(RvoPolarProfiles_CreateIndexProfile(tool, 12 + rows / 2), 1);
    const auto [filled, worst] = check(static_cast<zPoint16s*>(RvoPolarProfiles_OutputProfile(tool)));
    EXPECT_EQ(filled, columns);
    EXPECT_LT(worst, 0.05); // the rows beside it lie 0.02 mm off
}

template <class Tool, class Construct, class Add, class Complete, class Output>
void checkWhole(Construct construct, Add add, Complete complete, Output output) {
    Owned<Tool> tool;
    ASSERT_EQ(construct(tool.out(), nullptr), 1);
    EXPECT_EQ(add(tool, profileOf(0, 0).data(), nullptr, 0, 0), 0);
    setUp(tool, 4, 0, true);
    EXPECT_EQ(add(tool, profileOf(0, 0).data(), nullptr, 4, 0), 1);
    for (const z32s profile : {rows / 2, rows + 3}) { // the last one is read
        for (z32s s = 0; s < 4; ++s)
            ASSERT_EQ(add(tool, profileOf(90. * s, 0).data(), nullptr, s, profile), 1);
        ASSERT_EQ(complete(tool), 1);
        const auto [filled, worst] = check(output(tool));
        EXPECT_EQ(filled, columns);
        EXPECT_LT(worst, 0.71 * unit);
    }
}
TEST(PolarProfiles, WholeMapsComeFromBothOthers) {
    checkWhole<RvoPassiveRobotStitching>(RvoPassiveRobotStitching_Construct, RvoPassiveRobotStitching_Add,
                                         RvoPassiveRobotStitching_CompleteMap,
                                         RvoPassiveRobotStitching_OutputProfile16s);
    checkWhole<RvoTopBottonProfiles>(RvoTopBottonProfiles_Construct, RvoTopBottonProfiles_Add,
                                     RvoTopBottonProfiles_CompleteMap, RvoTopBottonProfiles_OutputProfile16s);
}

}
