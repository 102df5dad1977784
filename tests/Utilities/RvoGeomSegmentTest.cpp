#include "Utilities/Maps/RvoGeomSegment.h"
#include "Maps.h"

#include <random>

namespace {

using Labels = std::vector<std::vector<z32s>>;
using Classes = std::vector<std::vector<z16s>>;

// The sweeps as they are defined: every pixel looks at the 2 x 2 block towards `dx` and `dy`.
void sweepSlowly(Labels& labels, const Classes& classes, bool negatives, int y, int x, int dy, int dx) {
    const int height = int(labels.size()), width = int(labels[0].size());
    z32s& own = labels[y][x];
    z32s highest = own, lowest = own;
    for (const auto& [py, px] : {std::pair(y, x + dx), {y + dy, x}, {y + dy, x + dx}}) {
        const int row = (py + height) % height, column = (px + width) % width;
        if (classes[row][column] != classes[y][x]) continue;
        highest = std::max(highest, labels[row][column]);
        lowest = std::min(lowest, labels[row][column]);
    }
    if (own > 0)
        own = highest;
    else if (own < 0 && negatives)
        own = lowest;
}

class GeomSegmentTest : public testing::Test {
protected:
    // Labels of both signs with background between them, and three classes.
    GeomSegmentTest() {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const int kind = int(random() % 10), label = y * width + x;
                labels[y][x] = kind < 6 ? label : kind < 8 ? -label : 0;
                classes[y][x] = z16s(random() % 3);
            }
    }

    static constexpr int height = 17, width = 23;
    std::mt19937 random{5};
    Labels labels = Labels(height, std::vector<z32s>(width));
    Classes classes = Classes(height, std::vector<z16s>(width)), one = classes;
};

TEST_F(GeomSegmentTest, SpreadsLabelsInAWindow) {
    const int x0 = 2, y0 = 1, x1 = 20, y1 = 15;
    for (const int mode : {0, 1, 2, 3}) { // plain, with negatives, masked, masked with 0
        SCOPED_TRACE(mode);
        const Owned<zArray2> map = mapOfRows(labels), mask = mapOfRows(classes);
        if (mode < 2)
            RvoGeomCommon_LinkSegmentMap(map, x0, y0, x1, y1, 2, mode);
        else
            RvoGeomCommon_LinkMaskSegmentMap(map, mask, x0, y0, x1, y1, 2, mode == 3);

        Labels expected = labels;
        const auto sweep = [&](int y, int x, int dy, int dx) {
            if (mode != 2 || classes[y][x])
                sweepSlowly(expected, mode < 2 ? one : classes, mode > 0, y, x, dy, dx);
        };
        for (int pass = 0; pass < 2; ++pass) {
            for (int y = y1 - 2; y >= y0; --y) {
                for (int x = x1 - 2; x >= x0; --x) sweep(y, x, 1, 1);
                for (int x = x0 + 1; x < x1; ++x) sweep(y, x, 1, -1);
            }
            for (int y = y0 + 1; y < y1; ++y) {
                for (int x = x1 - 2; x >= x0; --x) sweep(y, x, -1, 1);
                for (int x = x0 + 1; x < x1; ++x) sweep(y, x, -1, -1);
            }
        }
        EXPECT_EQ(rowsOf<z32s>(map), expected);
    }
}

TEST_F(GeomSegmentTest, SpreadsLabelsAcrossTheSeams) {
    const Owned<zArray2> aroundX = mapOfRows(labels), aroundY = mapOfRows(labels);
    RvoGeomCommon_LinkCirclarMapX(aroundX, 3, 16, 1);
    RvoGeomCommon_LinkCirclarMapY(aroundY, 4, 21, 1);
    Labels x = labels, y = labels;
    const auto sweepX = [&](int row, int dy) {
        for (int column = width - 2; column >= 0; --column) sweepSlowly(x, one, false, row, column, dy, 1);
        for (int column = 0; column < width; ++column) sweepSlowly(x, one, false, row, column, dy, -1);
    };
    for (int row = 14; row >= 3; --row) sweepX(row, 1);
    for (int row = 4; row < 16; ++row) sweepX(row, -1);
    const auto sweepY = [&](int row, int dy) {
        for (int column = 19; column >= 4; --column) sweepSlowly(y, one, false, row, column, dy, 1);
        for (int column = 5; column < 21; ++column) sweepSlowly(y, one, false, row, column, dy, -1);
    };
    for (int row = height; row >= 0; --row) sweepY(row % height, 1);
    for (int row = 0; row < height; ++row) sweepY(row, -1);
    EXPECT_EQ(rowsOf<z32s>(aroundX), x);
    EXPECT_EQ(rowsOf<z32s>(aroundY), y);
}

TEST_F(GeomSegmentTest, NumbersTheRegionsOfEachClass) {
    const Owned<zArray2> map = mapOfRows<z32s>({{0, 1, 2, 3}, {4, 5, 6, 7}, {8, 9, 99, -5}});
    const Owned<zArray2> kinds = mapOfRows<z8u>({{1, 1, 2, 2}, {1, 3, 3, 2}, {1, 3, 4, 4}});
    Owned<zArray2> counts;
    ASSERT_EQ(makeMap<z32s>(counts, 3, 4), 1);
    EXPECT_EQ(RvoGeomCommon_SegmentMap(map, counts, kinds, 2), 4); // labels 0, 7, 8 and 9
    EXPECT_EQ(rowsOf<z32s>(map), (Labels{{0, 2, 1, 1}, {2, 3, 3, 1}, {2, 3, 99, -5}}));
    ASSERT_EQ(makeMap<z32s>(counts, 3, 3), 1);
    EXPECT_NE(RvoGeomCommon_SegmentMap(map, counts, kinds, 2), 4); // too small
}

TEST_F(GeomSegmentTest, KeepsTheLargestRegionOfAValue) {
    using Rows = std::vector<std::vector<z16s>>;
    const Owned<zArray2> map =
        mapOfRows<z16s>({{7, 0, 7, 7, 0}, {0, 0, 0, 7, 0}, {7, 0, 0, 0, 7}, {7, 7, 0, 7, 3}});
    RvoGeomCommon_FindMaxSegment(map, 7, 9, 0); // of two equal ones that with the lower last pixel
    EXPECT_EQ(rowsOf<z16s>(map), (Rows{{9, 0, 7, 7, 0}, {0, 0, 0, 7, 0}, {9, 0, 0, 0, 7}, {9, 9, 0, 7, 3}}));
    // One that winds through the whole map hangs together as well.
    constexpr z64s rows = 61, columns = 40;
    const Owned<zArray2> winding = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) {
        return z16s(y % 4 < 2 || x == (y % 8 < 4 ? 0 : columns - 1) ? 7 : 0);
    });
    const Rows before = rowsOf<z16s>(winding);
    RvoGeomCommon_FindMaxSegment(winding, 7, 1, 0);
    EXPECT_EQ(rowsOf<z16s>(winding), before);
    const Owned<zArray2> single = mapOfRows<z16s>({{0, 7, 0, 7}});
    RvoGeomCommon_FindMaxSegment(single, 7, 1, 0);
    EXPECT_EQ(rowsOf<z16s>(single), (Rows{{0, 1, 0, 1}}));
}

TEST_F(GeomSegmentTest, NumbersTheLargestRegionsFirst) {
    // Four blocks; the last one lies across the seam.
    const auto blockAt = [](z64s y, z64s x) {
        if (y >= 2 && y < 22 && x >= 10 && x < 40) return 1;  // 600 pixels
        if (y >= 30 && y < 60 && x >= 10 && x < 40) return 2; // 900
        if (y >= 30 && y < 50 && x >= 50 && x < 70) return 3; // 400
        if (y >= 2 && y < 22 && (x < 5 || x >= 70)) return 4; // 100 + 600
        return 0;
    };
    const struct {
        z32s wanted, wrap, count;
        z32s numbers[5]; // of the blocks
    } cases[] = {{20, 0, 3, {0, 3, 1, 0, 2}}, {1, 0, 1, {0, 0, 1, 0, 0}}, {20, 1, 3, {0, 3, 1, 0, 2}}};
    for (const auto& [wanted, wrap, found, numbers] : cases) {
        SCOPED_TRACE(testing::Message() << wanted << ' ' << wrap);
        const Owned<zArray2> map =
            mapFrom<z32s>(70, 100, [&](z64s y, z64s x) { return blockAt(y, x) ? y * 100 + x : 0; });
        z32s count = wanted;
        ASSERT_EQ(RvoGeomCommon_FindMaxSegment32s(map, 1, &count, wrap), 1);
        EXPECT_EQ(count, found);
        const Map<z32s> labels = mapOf<z32s>(map);
        EXPECT_EQ(labels.at(10, 20), numbers[1]);
        EXPECT_EQ(labels.at(59, 39), numbers[2]);
        EXPECT_EQ(labels.at(40, 60), numbers[3]);
        EXPECT_EQ(labels.at(21, 80), numbers[4]);
        EXPECT_EQ(labels.at(5, 2), wrap ? numbers[4] : 0);
        EXPECT_EQ(labels.at(25, 25), 0);
    }
}

// ---- growing and shrinking

TEST(GeomGrowTest, GrowsBySquaresUpToOtherValues) {
    const auto start = [](z64s y, z64s x) { return y == 4 && x == 3 ? 5 : x == 5 ? 8 : 1; };
    for (const int passes : {0, 1, 2, 3}) {
        const Owned<zArray2> map = mapFrom<z16s>(9, 11, start);
        RvoGeomCommon_ExpandSegment(map, 5, 1, passes);
        const Owned<zArray2> expected = mapFrom<z16s>(9, 11, [&](z64s y, z64s x) {
            return x < 5 && std::abs(y - 4) <= passes && std::abs(x - 3) <= passes ? 5 : start(y, x);
        });
        EXPECT_EQ(rowsOf<z16s>(map), rowsOf<z16s>(expected)) << passes;
    }
}

TEST(GeomGrowTest, ShrinksWeightsByRowsAndColumns) {
    const Owned<zArray2> map =
        mapFrom<z32s>(12, 14, [](z64s y, z64s x) { return y >= 2 && y < 10 && x >= 3 && x < 12; });
    RvoGeomCommon_ShrinkWeightMap(map, 1, 2, 1);
    const Owned<zArray2> expected =
        mapFrom<z32s>(12, 14, [](z64s y, z64s x) { return y >= 3 && y < 9 && x >= 5 && x < 10; });
    EXPECT_EQ(rowsOf<z32s>(map), rowsOf<z32s>(expected));
}

TEST(GeomGrowTest, HigherVerticesCoverLowerOnes) {
    const Owned<zArray2> heights = mapOfRows<z32f>({{9.6f, 10, 9, 50, 1}}),
                         mask = mapOfRows<z16s>({{1, 2, 3, 4, 5}}),
                         indexes = mapOfRows<z32s>({{11, 12, 13, 0, 15}});
    RvoGeomCommon_ExpandHeightIndexMask32f(heights, indexes, mask, 0.5f, 1);
    EXPECT_EQ(rowsOf<z32s>(indexes), (Labels{{11, 12, 12, 13, 15}}));
    EXPECT_EQ(rowsOf<z32f>(heights), (std::vector<std::vector<z32f>>{{9.6f, 10, 10, 9, 1}}));
    EXPECT_EQ(rowsOf<z16s>(mask), (std::vector<std::vector<z16s>>{{1, 2, 2, 3, 5}}));
}

TEST(GeomGrowTest, NarrowsARangeOfHeights) {
    const auto selected = [](z64s, z64s x) { return x % 2 ? 3 : 1; };
    const auto limits = [&](z64s factor, z32s low, z32s high, z64f lowPercentage, z64f highPercentage) {
        const Owned<zArray2> heights = mapFrom<z32s>(1, 202, [&](z64s, z64s x) { return x / 2 * factor; });
        const Owned<zArray2> mask = mapFrom<z16s>(1, 202, selected);
        EXPECT_EQ(
            RvoGeomCommon_FindHeightmapNewLimit(heights, mask, 3, &low, &high, lowPercentage, highPercentage),
            1);
        return std::pair(low, high);
    };
    EXPECT_EQ(limits(1, 0, 101, 5, 95), std::pair(3, 94));
    EXPECT_EQ(limits(1, 0, 101, 2, 98), std::pair(0, 97));
    EXPECT_EQ(limits(1, 0, 1, 5, 95), std::pair(3, 94));           // the heights' own range, 0 to 100
    EXPECT_EQ(limits(100, 0, 10100, 5, 95), std::pair(397, 9496)); // bins of 2.02
    EXPECT_EQ(limits(0, 7, 7, 2, 98), std::pair(0, 0));
    EXPECT_EQ(limits(1, 500, 600, 2, 98), std::pair(500, 599)); // no height there
}

}
