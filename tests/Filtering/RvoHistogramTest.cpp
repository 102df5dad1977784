#include "Filtering/TestMaps.h"

#include "Filtering/RvoHistogram.h"

namespace {

constexpr z64s rows = 60, columns = 80;
constexpr z16s used = 10, notUsed = 20;

class HistogramTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoHistogram_Construct(histogram.out(), nullptr), 1);
        RvoHistogram_SetValidMaskRange(histogram, 1, 1025);
        RvoHistogram_SetUsedMaskRange(histogram, used, notUsed);
    }

    Owned<RvoHistogram> histogram;
};

TEST_F(HistogramTest, KeepsTheLargeAreasOfTheMiddleHeights) {
    // A tilted surface with a raised part, a hole and a small island, all of them clear of each other.
    const auto isIn = [](z64s y, z64s x, z64s top, z64s left, z64s size) {
        return y >= top && y < top + size && x >= left && x < left + size;
    };
    const z32s base = 1000000; // heights far from 0 are measured as exactly
    const auto heights = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
        const z32s surface = base + z32s(x / 2 + y % 2);
        return isIn(y, x, 10, 10, 12)   ? surface + 400
               : isIn(y, x, 30, 40, 12) ? surface - 400
               : isIn(y, x, 48, 60, 8)  ? surface - 60
                                        : surface;
    });
    const auto mask = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) {
        const bool island = isIn(y, x, 48, 60, 8);
        const bool moat = !island && isIn(y, x, 44, 56, 16);
        return moat || y == 5 ? 0 : 5;
    });
    ASSERT_EQ(RvoHistogram_UpdateMaskMapUsedRange(histogram, heights, mask, 0.036, 0.036), 1);
    EXPECT_NEAR(RvoHistogram_HeightmapMinimum(histogram), base + 20 - 400, 3);
    const Map<z16s> marks = mapOf<z16s>(mask);
    EXPECT_EQ(marks.at(40, 20), 5); // stays: below the mark of pixels that aren't used
    EXPECT_EQ(marks.at(16, 16), notUsed);
    EXPECT_EQ(marks.at(36, 46), notUsed);
    EXPECT_EQ(marks.at(52, 64), notUsed);
    EXPECT_EQ(marks.at(5, 30), 0);
    EXPECT_EQ(marks.at(0, 0), notUsed); // beside the region: nothing judges it

    // A second run takes up again what is like its surroundings.
    marks.at(40, 20) = notUsed;
    ASSERT_EQ(RvoHistogram_UpdateMaskMapUsedRange(histogram, heights, mask, 0, 0), 1);
    EXPECT_EQ(marks.at(40, 20), used);
    EXPECT_EQ(marks.at(16, 16), notUsed);
}

TEST_F(HistogramTest, CutsTheFractionsOffTheHeights) {
    // Ten stairs, of which the lowest goes and the two highest. Without fractions all stay.
    RvoHistogram_SetROI(histogram, 10, 5, 60, 25);
    for (const bool cuts : {true, false}) {
        const auto heights =
            mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return z32s(500 + 1000 * ((x - 10) / 5)); });
        const auto mask = mapFrom<z16s>(rows, columns, [](z64s, z64s) { return 5; });
        ASSERT_EQ(RvoHistogram_UpdateMaskMapUsedRange(histogram, heights, mask, cuts * 0.1, cuts * 0.2), 1);
        for (z64s x = 10; x < 60; ++x)
            EXPECT_EQ(mapOf<z16s>(mask).at(12, x), !cuts || (x >= 15 && x < 50) ? 5 : notUsed) << x;
    }
}

TEST_F(HistogramTest, WithoutCandidatesNothingIsUsed) {
    const auto heights = mapFrom<z32s>(rows, columns, [](z64s, z64s) { return 3; });
    const auto mask = mapFrom<z16s>(rows, columns, [](z64s, z64s) { return 0; });
    ASSERT_EQ(RvoHistogram_UpdateMaskMapUsedRange(histogram, heights, mask, 0.1, 0.1), 1);
    EXPECT_EQ(RvoHistogram_HeightmapMinimum(histogram), -5);
    for (const z16s mark : itemsOf<z16s>(mask)) ASSERT_EQ(mark, 0);
    for (const z64s size : {1, 2, 3, 4, 7}) { // no room for the neighbours
        const auto small = mapFrom<z32s>(size, 9, [](z64s, z64s x) { return z32s(x); });
        const auto smallMask = mapFrom<z16s>(size, 9, [](z64s, z64s) { return 5; });
        EXPECT_EQ(RvoHistogram_UpdateMaskMapUsedRange(histogram, small, smallMask, 0, 0), 1);
    }
}

TEST_F(HistogramTest, MeasuresTheVolumeOfABowl) {
    // A paraboloid 400 units deep with a radius of 25 pixels, in a plane at 0.
    constexpr z64f radius = 25, deep = 400, pi = 3.141592653589793;
    const auto heights = mapFrom<z32s>(rows, columns, [](z64s y, z64s x) {
        const z64f distance = z64f((y - 30) * (y - 30) + (x - 40) * (x - 40)) / (radius * radius);
        return distance < 1 ? z32s(deep * (distance - 1)) : 0;
    });
    const auto mask = mapFrom<z16s>(rows, columns, [](z64s, z64s) { return 1; });
    const zPoint3d64f scale = {0.1, 0.2, 0.01};
    RvoHistogram_SetScale(histogram, scale);
    Owned<zArray1> table;
    ASSERT_EQ(RvoHistogram_CalculateBowlVolume(histogram, heights, mask, table.out(), 0.02, 1), 1);
    const Items<zPoint3d64f> levels = itemsOf<zPoint3d64f>(table);
    ASSERT_EQ(levels.count, 41);
    for (z64s i = 0; i < levels.count; ++i) {
        const z64f height = 10 * z64f(i) / deep; // of the paraboloid up to this level
        EXPECT_NEAR(levels[i].x, (10 * z64f(i) - deep) * scale.z, 1e-9);
        EXPECT_NEAR(levels[i].z, height * height * deep / 2 * pi * radius * radius * 0.1 * 0.2 * 0.01, 1)
            << i;
        if (i == 40) break; // the plane around the bowl lies at this level
        EXPECT_NEAR(levels[i].y, height * pi * radius * radius * 0.1 * 0.2, 1) << i;
    }
    EXPECT_EQ(mapOf<z16s>(mask).at(30, 40), 1);
    EXPECT_EQ(mapOf<z16s>(mask).at(2, 2), 2);
}

TEST_F(HistogramTest, ABowlWithoutPixelsHasNoVolume) {
    const auto heights = mapFrom<z32s>(rows, columns, [](z64s, z64s) { return -50; });
    const auto mask = mapFrom<z16s>(rows, columns, [](z64s y, z64s) { return y == 0 ? 3 : 0; });
    Owned<zArray1> table;
    ASSERT_EQ(RvoHistogram_CalculateBowlVolume(histogram, heights, mask, table.out(), 1000, 3), 1);
    ASSERT_EQ(zArray_Count(table), 1);
    const zPoint3d64f level = itemsOf<zPoint3d64f>(table)[0];
    EXPECT_EQ(level.x, 0);
    EXPECT_EQ(level.y, 0);
    EXPECT_EQ(level.z, 0);
    EXPECT_EQ(mapOf<z32s>(heights).at(20, 20), 0);
    EXPECT_EQ(mapOf<z16s>(mask).at(0, 20), 4);
}

}
