/*
 * Checks two tables of whole-number weights for the cells around a sample, one round and one
 * elliptic. Setters change the shape, Setup or CheckSetup builds a copy per worker, and Data hands
 * out a copy by worker number. `weightAt` knows the layout of both tables and has to change with
 * it.
 */
#include "Library.h"

#include "Utilities/Maps/RvoSubPixEllipseLut.h"
#include "Utilities/Maps/RvoSubPixLut.h"

#include <cmath>

namespace {

// The weight at cell (i, j) for a sample at position (x, y).
z32s weightAt(zArray1* table, z32s width, z32s reachX, z32s reachY, z32s x, z32s y, z32s i, z32s j) {
    // Each position has a block of rows times columns weights, and the blocks run by x, then by y.
    // Cells count from -reach, so with a reach of 2, cell (0, 0) at position (0, 0) is item 2 * 5
    // + 2 = 12.
    const z32s columns = 2 * reachX + 1, rows = 2 * reachY + 1;
    return itemsOf<z16s>(table)[((y * width + x) * rows + j + reachY) * columns + i + reachX];
}

TEST(SubPixLutTest, WeightsFallWithTheSquaredDistanceFromTheCorner) {
    Owned<RvoSubPixLut> lut;
    ASSERT_EQ(RvoSubPixLut_Construct(lut.out(), nullptr), 1);
    ASSERT_EQ(RvoSubPixLut_Setup(lut, 1), 1);
    zArray1* table = RvoSubPixLut_Data(lut, 0);
    // 32 * 32 positions times 5 * 5 cells.
    ASSERT_EQ(zArray_Count(table), 25600);
    // Position 16 of 32 lies half a cell along, so the weight of the next cell rises from 341 to
    // 683.
    const struct {
        z32s x, y, i, j, weight;
    } cases[] = {{0, 0, 0, 0, 1024}, {0, 0, 1, 0, 341},  {0, 0, 0, -1, 341},
                 {0, 0, -1, 1, 120}, {0, 0, -2, 0, 0},   {16, 0, 1, 0, 683},
                 {0, 16, 0, 1, 683}, {0, 16, 0, -1, 93}, {8, 24, 1, 2, 106}};
    for (const auto& [x, y, i, j, weight] : cases)
        EXPECT_EQ(weightAt(table, 32, 2, 2, x, y, i, j), weight) << x << " " << y << " " << i << " " << j;
}

TEST(SubPixLutTest, EllipticWeightsHalveAtSigmaFromTheCentre) {
    Owned<RvoSubPixEllipseLut> lut;
    ASSERT_EQ(RvoSubPixEllipseLut_Construct(lut.out(), nullptr), 1);
    RvoSubPixEllipseLut_SetSigmaX(lut, 2);
    RvoSubPixEllipseLut_SetThickX(lut, 3);
    RvoSubPixEllipseLut_SetThickY(lut, 1);
    RvoSubPixEllipseLut_SetWidthShift(lut, 3);
    ASSERT_EQ(RvoSubPixEllipseLut_Setup(lut, 1), 1);
    zArray1* table = RvoSubPixEllipseLut_Data(lut, 0);
    ASSERT_EQ(zArray_Count(table), 8 * 8 * 7 * 3);
    // These weights follow 1024 * 2^-((dx / 2)^2 + dy^2), measured from the middle of the cell,
    // position 4 of 8. At x = 0 and i = -1 the distance is half a cell, which gives 1024 *
    // 2^(-1/16) = 981.
    const struct {
        z32s x, y, i, j, weight;
    } cases[] = {{4, 4, 0, 0, 1024}, {4, 4, 2, 0, 512},  {4, 4, 0, -1, 512},
                 {4, 4, -2, 1, 256}, {0, 4, -1, 0, 981}, {4, 0, 0, -1, 861}};
    for (const auto& [x, y, i, j, weight] : cases)
        EXPECT_EQ(weightAt(table, 8, 3, 1, x, y, i, j), weight) << x << " " << y << " " << i << " " << j;
}

TEST(SubPixLutTest, EachWorkerHasItsCopy) {
    Owned<RvoSubPixLut> lut;
    ASSERT_EQ(RvoSubPixLut_Construct(lut.out(), nullptr), 1);
    EXPECT_EQ(RvoSubPixLut_Data(lut, 0), nullptr);
    // The number of copies is held within 1 and 32.
    const struct { z32s requested, built; } cases[] = {{0, 1}, {-3, 1}, {3, 3}, {40, 32}};
    for (const auto& [requested, built] : cases) {
        ASSERT_EQ(RvoSubPixLut_CheckSetup(lut, requested), 1);
        EXPECT_EQ(RvoSubPixLut_Data(lut, built), nullptr);
        EXPECT_EQ(RvoSubPixLut_Data(lut, -1), nullptr);
        const Items<z16s> first = itemsOf<z16s>(RvoSubPixLut_Data(lut, 0));
        const Items<z16s> last = itemsOf<z16s>(RvoSubPixLut_Data(lut, built - 1));
        ASSERT_EQ(last.count, 25600);
        EXPECT_TRUE(std::equal(first.begin(), first.end(), last.begin()));
    }
}

TEST(SubPixLutTest, BuildsAgainOnlyAfterAChange) {
    Owned<RvoSubPixLut> lut;
    ASSERT_EQ(RvoSubPixLut_Construct(lut.out(), nullptr), 1);
    // What was written into the table by hand is gone when it was built again.
    const auto isBuiltAgain = [&] {
        itemsOf<z16s>(RvoSubPixLut_Data(lut, 0))[0] = -7;
        EXPECT_EQ(RvoSubPixLut_CheckSetup(lut, 2), 1);
        return itemsOf<z16s>(RvoSubPixLut_Data(lut, 0))[0] != -7;
    };
    ASSERT_EQ(RvoSubPixLut_Setup(lut, 2), 1);
    RvoSubPixLut_SetSigma(lut, 2);
    RvoSubPixLut_SetThreshold(lut, 5);
    EXPECT_FALSE(isBuiltAgain());
    RvoSubPixLut_SetSigma(lut, 3);
    // The repeated value changes nothing, but it must not hide the change made just before.
    RvoSubPixLut_SetSigma(lut, 3);
    EXPECT_TRUE(isBuiltAgain());
    RvoSubPixLut_SetMaxValue(lut, 1025);
    // A new maximum sets both to half of it, rounded down.
    EXPECT_EQ(RvoSubPixLut_Threshold(lut), 512);
    EXPECT_EQ(RvoSubPixLut_WeightPow(lut), 512);
    EXPECT_TRUE(isBuiltAgain());
    RvoSubPixLut_SetWidthShift(lut, 3);
    EXPECT_TRUE(isBuiltAgain());
    EXPECT_EQ(zArray_Count(RvoSubPixLut_Data(lut, 1)), 64 * 25);

    // After a failed build the old tables must be out of reach, as they no longer fit the
    // settings.
    RvoSubPixLut_SetWidthShift(lut, 40);
    EXPECT_LT(RvoSubPixLut_CheckSetup(lut, 2), 1);
    EXPECT_EQ(RvoSubPixLut_Data(lut, 0), nullptr);
    // The width is valid again, so the reach alone makes this fail: it asks for 131071 * 131071
    // cells at each of 1024 positions.
    RvoSubPixLut_SetWidthShift(lut, 5);
    RvoSubPixLut_SetThick(lut, 65535);
    EXPECT_LT(RvoSubPixLut_CheckSetup(lut, 2), 1);
}

}
