/*
 * Checks that the tracker, given the pattern around a boss in one height map, finds the boss in
 * maps where it lies elsewhere, and that it leaves a place alone when it has nothing to go by. The
 * tracker keeps its pattern between calls, so one must be set before Tracking can move a place.
 */
#include "SurfaceGeometry/Patterns/RvoElemMeanshift.h"

#include "Filtering/TestMaps.h"

#include <cmath>

namespace {

// A boss on a table.
Owned<zArray2> bossAt(z64f x, z64f y, unsigned seed, z64f roughness = 2) {
    std::mt19937 random(seed);
    std::normal_distribution<z64f> noise;
    return mapFrom<z32s>(200, 240, [&](z64s row, z64s column) {
        const z64f distance = std::hypot(z64f(column) - x, z64f(row) - y);
        // 500 within 22 pixels of the centre and 0 outside, plus noise, cut towards zero to a
        // whole number.
        return z32s(500 * (distance < 22) + roughness * noise(random));
    });
}

class MeanshiftTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoElemMeanshift_Construct(tracker.out(), nullptr), 1); }

    Owned<RvoElemMeanshift> tracker;
};

TEST_F(MeanshiftTest, FollowsAPatternToItsNewPlace) {
    for (const z64f roughness : {0, 2}) {
        SCOPED_TRACE(roughness);
        const Owned<zArray2> first = bossAt(90, 80, 1, roughness);
        ASSERT_EQ(RvoElemMeanshift_CreateReferencePattern(tracker, first, {90, 80}, 50), 1);
        for (int i = 0; i < 12; ++i) {
            const z64f x = 120 + i, y = 100 - 2 * i, angle = i, tolerance = roughness > 0 ? 1.5 : 0.02;
            // The seeds differ from the pattern's 1, so the noise can't help to find the place.
            const Owned<zArray2> next = bossAt(x, y, 10U + unsigned(i), roughness);
            // Starts 3 to 8 pixels off, each time in another direction, as the angle is i in
            // radians.
            zPoint64f found = {x + (3 + i % 6) * std::cos(angle), y + (3 + i % 6) * std::sin(angle)};
            ASSERT_EQ(RvoElemMeanshift_Tracking(tracker, next, &found), 1);
            EXPECT_NEAR(found.x, x, tolerance);
            EXPECT_NEAR(found.y, y, tolerance);
            zPoint3d64f checked = {x, y, 0};
            // 4 is above both limits below, 3 and 0.04, so the test fails unless the call writes
            // the deviation.
            z64f deviation = 4;
            ASSERT_EQ(RvoElemMeanshift_CheckReliability(tracker, next, &checked, &deviation, 5), 1);
            EXPECT_EQ(checked.z, 8);
            EXPECT_LT(deviation, 2 * tolerance);
        }
    }
}

TEST_F(MeanshiftTest, StaysWhereItIsWithoutAPatternOrAMap) {
    const Owned<zArray2> map = bossAt(90, 80, 1), flat = mapFrom<z32s>(30, 30, [](z64s, z64s) { return 7; }),
                         notSquare = mapFrom<z32s>(30, 31, [](z64s, z64s) { return 7; });
    // 5 pixels beside the boss, so that tracking it would show in x.
    zPoint64f place = {85, 80};
    EXPECT_EQ(RvoElemMeanshift_Tracking(tracker, map, &place), 1);
    EXPECT_EQ(RvoElemMeanshift_SetReferencePattern(tracker, notSquare), 0);
    EXPECT_EQ(RvoElemMeanshift_SetReferencePattern(tracker, nullptr), 1);
    EXPECT_EQ(RvoElemMeanshift_Tracking(tracker, map, &place), 1);
    EXPECT_EQ(place.x, 85);

    EXPECT_EQ(RvoElemMeanshift_SetReferencePattern(tracker, flat), 1); // all heights are the same
    EXPECT_EQ(RvoElemMeanshift_Tracking(tracker, nullptr, &place), 1);
    EXPECT_EQ(place.x, 85);
    zPoint64f outside = {1e9, -1e12};
    EXPECT_EQ(RvoElemMeanshift_Tracking(tracker, map, &outside), 1);
    EXPECT_EQ(outside.x, 1e9);
}

}
