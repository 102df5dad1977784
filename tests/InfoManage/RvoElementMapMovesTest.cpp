/*
 * Runs two smoothing functions over made-up data whose true curve is known and measures how far
 * the result is from it. Both work in place, so the tests read the result from the list or array
 * they passed in.
 */
#include "InfoManage/MapStore.h"

#include <cmath>

namespace {

Owned<zArrayList> makePlan(z64s count, z64f (*angleAt)(z64f)) {
    Owned<zArrayList> plan;
    EXPECT_EQ(makeList<RvoCoordinate>(plan), 1);
    for (z64s i = 0; i < count; ++i) {
        const RvoCoordinate axes = {.X = z64f(i % 3), .B = angleAt(z64f(i) / z64f(count)), .Mode = z32u(i)};
        zArrayList_Add(plan, &axes);
    }
    return plan;
}

z64f slow(z64f t) { return 20 * t + 5 * t * t; }
z64f noisy(z64f t) { return slow(t) + 0.5 * std::sin(2000 * t); }

TEST(MapMovesTest, SmoothingKeepsTheCurveAndDropsTheNoise) {
    for (const z32s level : {0, 1, 3, 6}) {
        const Owned<zArrayList> plan = makePlan(600, noisy);
        ASSERT_EQ(RvoElementMapIO_TiefpassdProfileTransform6f(plan, 0.01, level, 16, 3), 1);
        const Items<RvoCoordinate> axes = itemsOf<RvoCoordinate>(plan.get());
        // The first and last 20 points are left out, so nothing is demanded of the ends of the
        // curve.
        for (z64s i = 20; i < 580; ++i) EXPECT_NEAR(axes[i].B, slow(z64f(i) / 600), 0.1) << level << " " << i;
        EXPECT_EQ(axes[301].X, 1); // wasn't selected
    }
}

TEST(MapMovesTest, RobustSmoothingKeepsALine) {
    Owned<zArray1> records;
    ASSERT_EQ(zArray1_Construct(records.out(), zBytes_GetType(56), 150, nullptr), 1);
    // A record of 56 bytes is seven z64f: the input is number 0, the smoothed value number 3.
    auto* values = static_cast<z64f*>(zArray_Data(records));
    for (z32s i = 0; i < 150; ++i) values[7 * i] = 3 - 0.25 * i;
    ASSERT_EQ(RvoElementMapIO_RobustTiefpassdProfile(records, 3), 1);
    for (z32s i = 0; i < 150; ++i) {
        EXPECT_NEAR(values[7 * i + 3], 3 - 0.25 * i, 1e-9);
        EXPECT_NEAR(values[7 * i + 1], 0, 1e-9); // the rest
    }
}

}
