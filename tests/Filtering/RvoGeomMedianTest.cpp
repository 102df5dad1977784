/*
 * Compares RvoGeomMedian with slowMedian, a plain version of the same cascade of medians of three.
 * Both take rows first and columns second, repeat the pair, and leave a margin at the map's edges
 * unfiltered. Smaller tests add what the comparison on integers doesn't show: conversion of floats
 * and bytes, a single channel of an item, and a huge number of passes. The filter overwrites its
 * map, so tests that need the original copy it first.
 */
#include "Filtering/TestMaps.h"

#include "Filtering/RvoGeomMedian.h"

namespace {

constexpr z32s rows = 19, columns = 26;

z32s middle(z32s a, z32s b, z32s c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

struct Region {
    z32s x0, y0, x1, y1;
};

// The filter step by step, on whole copies of the map.
std::vector<z32s> slowMedian(std::vector<z32s> map, const Region& region, z32s w, z32s repeat) {
    const auto line = [&](const std::vector<z32s>& from, z32s pixel, z32s stride) {
        z32s v = from[pixel];
        // Not a true median of the window but a running one, so the order of the steps decides the
        // result. The last step reaches w + 1 pixels ahead and w back; with w = 0 the pixel stays
        // as it is.
        for (z32s i = 1; i <= w; ++i) {
            v = middle(v, from[pixel + i * stride], from[pixel - i * stride]);
            v = middle(v, from[pixel + (i + 1) * stride], from[pixel - i * stride]);
        }
        return v;
    };
    const auto column = [&](const std::vector<z32s>& from, z32s pixel) {
        const auto step = [&](z32s v, z32s below, z32s above) {
            return middle(v, from[pixel + below * columns], from[pixel - above * columns]);
        };
        // Columns have an order of their own for radius 1 to 3; other radii use the same steps as
        // rows.
        if (w < 1 || w > 3) return line(from, pixel, columns);
        z32s v = step(from[pixel], 1, 1);
        if (w == 1) return v;
        v = step(step(step(v, 2, 1), 1, 2), 2, 2);
        return w == 2 ? v : step(step(step(v, 2, 3), 3, 2), 3, 3);
    };
    for (z32s pass = 0; pass < repeat; ++pass) {
        // Neighbours must come from the map as it was before this half of the pass; reading from
        // map would mix in pixels already filtered.
        auto before = map;
        for (z32s y = region.y0; y < region.y1; ++y)
            for (z32s x = std::max(region.x0, w + 1); x < std::min(region.x1, columns - w - 1); ++x)
                map[y * columns + x] = line(before, y * columns + x, 1);
        before = map;
        // Keeps w + 1 rows free at both ends for the reach of the cascade. With 19 rows and w = 8
        // only row 9 is left, and from w = 9 on there is none.
        for (z32s y = std::max(region.y0, w + 1); y < std::min(region.y1, rows - w - 1); ++y)
            for (z32s x = region.x0; x < region.x1; ++x)
                map[y * columns + x] = column(before, y * columns + x);
    }
    return map;
}

class MedianTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoGeomMedian_Construct(filter.out(), nullptr), 1); }

    Random random;
    Owned<RvoGeomMedian> filter;
};

TEST_F(MedianTest, FollowsTheCascadeForEveryRadiusRegionAndNumberOfWorkers) {
    const auto original =
        mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(-2147483647, 2147483647); });
    for (const z64u threads : {0, 1, 2, 7}) {
        const Owned<RvoJobQueue> queue = makeQueue(threads);
        RvoGeomMedian_SetJobQueue(filter, queue);
        for (const Region& region :
             {Region{0, 0, columns, rows}, Region{3, 2, 21, 9}, Region{9, 7, columns, rows}})
            for (const z32s radius : {0, 1, 2, 3, 4, 7, 8, 13, 1000}) {
                Owned<zArray2> map;
                makeMap<z32s>(map, rows, columns);
                zArray2_Assign(map, original);
                RvoGeomMedian_SetROI(filter, region.x0, region.y0, region.x1, region.y1);
                ASSERT_EQ(RvoGeomMedian_Run(filter, map, radius, 2, 6), 1);
                ASSERT_EQ(valuesOf<z32s>(map), slowMedian(valuesOf<z32s>(original), region, radius, 2))
                    << radius << " " << region.x0 << " " << threads;
            }
    }
}

TEST_F(MedianTest, RemovesASpikeAndKeepsAnEdge) {
    const auto map = mapFrom<z32s>(rows, columns, [](z64s y, z64s x) {
        return y == 8 && x == 6 ? 900 : x < 13 ? 10 : 50;
    });
    // At the spike the first step is middle(900, 10, 10) = 10. In column 13, next to the edge, 50
    // meets 50 and 10 and stays 50.
    ASSERT_EQ(RvoGeomMedian_Run(filter, map, 1, 1, 6), 1);
    for (z32s i = 0; i < rows * columns; ++i) ASSERT_EQ(itemsOf<z32s>(map)[i], i % columns < 13 ? 10 : 50);
}

TEST_F(MedianTest, FloatsBecomeMultiplesOfTheirStep) {
    const auto map = mapFrom<z32f>(rows, columns, [](z64s, z64s x) { return x < 13 ? 1.00004f : -2.00006f; });
    // The step is 0.0001, rounded to the nearest: 1.00004 is 10000.4 steps and becomes 1, while
    // -2.00006 is 20000.6 steps below zero and becomes -2.0001.
    ASSERT_EQ(RvoGeomMedian_Run(filter, map, 1, 1, 0), 1);
    for (z32s i = 0; i < rows * columns; ++i)
        ASSERT_EQ(itemsOf<z32f>(map)[i], i % columns < 13 ? 1.0f : z32f(-2.0001));
}

TEST_F(MedianTest, FiltersOneChannelOfAnItem) {
    const auto map = mapFrom<zPoint3d16s>(rows, columns, [&](z64s, z64s) {
        return zPoint3d16s{z16s(random(-32768, 32767)), 5, z16s(random(-32768, 32767))};
    });
    const auto before = valuesOf<zPoint3d16s>(map);
    std::vector<z32s> z;
    for (const zPoint3d16s& normal : before) z.push_back(normal.z);
    ASSERT_EQ(RvoGeomMedian_Run(filter, map, 2, 1, 17), 1);
    z = slowMedian(z, {0, 0, columns, rows}, 2, 1);
    for (size_t i = 0; i < z.size(); ++i) {
        const zPoint3d16s& normal = itemsOf<zPoint3d16s>(map)[z64s(i)];
        ASSERT_EQ(normal.x, before[i].x);
        ASSERT_EQ(normal.y, 5);
        ASSERT_EQ(normal.z, z[i]);
    }
}

TEST_F(MedianTest, NeverWritesTheLowestByte) {
    const auto map = mapFrom<z8s>(rows, columns, [](z64s, z64s) { return z8s(-128); });
    // Even the margin that the cascade skips must become -127, so the change can't come from a
    // median alone.
    ASSERT_EQ(RvoGeomMedian_Run(filter, map, 1, 1, 18), 1);
    for (const z8s value : itemsOf<z8s>(map)) ASSERT_EQ(value, -127);
}

}

// A user may type any number of passes.
TEST_F(MedianTest, EndsWithAnyNumberOfPasses) {
    const auto map = mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(-1000, 1000); });
    Owned<zArray2> filtered, often;
    for (Owned<zArray2>* copy : {&filtered, &often}) {
        makeMap<z32s>(*copy, rows, columns);
        zArray2_Assign(*copy, map);
    }
    // These 45 passes serve as the measure: the call below with 2147483647 must give the same map,
    // and it can't take the time to work through them one by one.
    EXPECT_EQ(RvoGeomMedian_Run(filter, filtered, 2, rows + columns, 6), 1);
    EXPECT_EQ(RvoGeomMedian_Run(filter, often, 2, 2147483647, 6), 1);
    EXPECT_EQ(valuesOf<z32s>(often), valuesOf<z32s>(filtered));
}
