/*
 * Checks the RvoAverageMap filter in two ways. Means over windows are compared with slowAverage,
 * which adds up each window anew from a copy taken before the run, as the filter overwrites the
 * map it is given. Filling gaps and levelling a plane are checked against heights that can be
 * worked out by hand. The fixture passes region and fill flag before each averaging run, while
 * mask, repeat count and queue stay set on the filter until a test changes them.
 */
#include "Filtering/TestMaps.h"

#include "Filtering/RvoAverageMap.h"

namespace {

constexpr z64s rows = 23, columns = 31;

struct Settings {
    // Half-open, so x1 and y1 lie one past the last pixel; the defaults cover the whole map.
    z32s x0 = 0, y0 = 0, x1 = columns, y1 = rows;
    z32s radiusX = 3, radiusY = 1;
    bool fill = false;
};

// The mean of each window, pixel by pixel. Heights are rounded toward the mean of the region.
template <class T>
std::vector<T> slowAverage(const std::vector<T>& before, const z16s* mask, const Settings& s) {
    // The same limit of 2 that the tests give to RvoAverageMap_SetMaskMap when they compare with
    // this function; without a mask all pixels are valid.
    const auto valid = [&](z64s y, z64s x) { return !mask || mask[y * columns + x] >= 2; };
    // Pixels outside the region don't count, so windows shrink at its border. Integer division
    // drops the fraction toward zero, and taking the offset off first turns that into toward the
    // offset: 97 and 98 with offset 100 give -5 / 2 = -2 and so 98, where a plain 195 / 2 gives
    // 97.
    const auto meanOf = [&](z64s y0, z64s y1, z64s x0, z64s x1, z64s offset, bool& any) {
        z64s sum = 0, count = 0;
        for (z64s y = std::max<z64s>(y0, s.y0); y < std::min<z64s>(y1, s.y1); ++y)
            for (z64s x = std::max<z64s>(x0, s.x0); x < std::min<z64s>(x1, s.x1); ++x)
                if (valid(y, x)) sum += before[y * columns + x] - offset, ++count;
        any = count > 0;
        return any ? sum / count + offset : 0;
    };
    bool any;
    // Only four-byte heights get an offset, the mean of the valid pixels in the region. Bytes and
    // 16-bit values round toward zero.
    const z64s offset = sizeof(T) == 4 ? meanOf(s.y0, s.y1, s.x0, s.x1, 0, any) : 0;
    std::vector<T> after = before;
    for (z64s y = s.y0; y < s.y1; ++y)
        for (z64s x = s.x0; x < s.x1; ++x) {
            const z64s mean =
                meanOf(y - s.radiusY, y + s.radiusY + 1, x - s.radiusX, x + s.radiusX + 1, offset, any);
            // A window without a valid pixel leaves the old value, even with fill on. Without
            // fill, invalid pixels keep theirs too.
            if (any && (s.fill || valid(y, x))) after[y * columns + x] = T(mean);
        }
    return after;
}

class AverageMapTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoAverageMap_Construct(filter.out(), nullptr), 1); }

    zResult run(zArray2* map, const Settings& s, z32s mode) {
        RvoAverageMap_SetRange(filter, s.x0, s.y0, s.x1, s.y1);
        RvoAverageMap_SetFillInvalid(filter, s.fill);
        return RvoAverageMap_Run(filter, map, s.radiusX, s.radiusY, mode);
    }

    // Has to stand before mask, whose initializer draws numbers from it, as members are
    // initialized in the order of their declaration.
    Random random;
    Owned<RvoAverageMap> filter;
    // Valid from 2 on; no pixel of one corner is.
    Owned<zArray2> mask =
        mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return y + x < 12 ? 1 : random(-1, 4); });
};

TEST_F(AverageMapTest, GivesTheMeanOfTheValidPixelsOfEachWindow) {
    const Settings cases[] = {
        {},
        {.radiusX = 0, .radiusY = 0},
        {.radiusX = 0, .radiusY = 5, .fill = true},
        {.radiusX = 100, .radiusY = 2},
        {.x0 = 5, .y0 = 3, .x1 = 17, .y1 = 20, .radiusX = 2, .radiusY = 4, .fill = true},
    };
    for (const Settings& s : cases)
        for (zArray2* used : {static_cast<zArray2*>(nullptr), mask.get()}) {
            RvoAverageMap_SetMaskMap(filter, used, 2);
            // A 7 x 3 window of heights near -2000000000 sums to about -42000000000, far beyond 32
            // bits, so a narrow sum would show here.
            const auto heights =
                mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(-2000000000, 5); });
            const auto expected = slowAverage(valuesOf<z32s>(heights), itemsOf<z16s>(used).data, s);
            ASSERT_EQ(run(heights, s, 6), 1);
            EXPECT_EQ(valuesOf<z32s>(heights), expected) << s.radiusX << " " << s.radiusY;

            const auto image = mapFrom<z8u>(rows, columns, [&](z64s, z64s) { return z8u(random(0, 255)); });
            const auto expectedImage = slowAverage(valuesOf<z8u>(image), itemsOf<z16s>(used).data, s);
            ASSERT_EQ(run(image, s, 19), 1);
            EXPECT_EQ(valuesOf<z8u>(image), expectedImage);
        }
}

TEST_F(AverageMapTest, FiltersOneChannelOfAnItem) {
    const auto normals = mapFrom<zPoint3d16s>(rows, columns, [&](z64s, z64s) {
        return zPoint3d16s{z16s(random(-1024, 1024)), z16s(random(-1024, 1024)), z16s(random(-1024, 1024))};
    });
    std::vector<z16s> channels[3];
    for (const zPoint3d16s& normal : itemsOf<zPoint3d16s>(normals)) {
        channels[0].push_back(normal.x);
        channels[1].push_back(normal.y);
        channels[2].push_back(normal.z);
    }
    // Mode 16 picks y of the three values; x and z must come out as they were.
    ASSERT_EQ(run(normals, {}, 16), 1);
    channels[1] = slowAverage(channels[1], nullptr, {});
    for (size_t i = 0; i < channels[0].size(); ++i) {
        const zPoint3d16s& normal = itemsOf<zPoint3d16s>(normals)[z64s(i)];
        ASSERT_EQ(normal.x, channels[0][i]);
        ASSERT_EQ(normal.y, channels[1][i]);
        ASSERT_EQ(normal.z, channels[2][i]);
    }
}

TEST_F(AverageMapTest, RepeatsAndGivesTheSameOnEveryNumberOfWorkers) {
    RvoAverageMap_SetMaskMap(filter, mask, 2);
    const auto heights = mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(-100000, 100000); });
    auto expected = valuesOf<z32s>(heights);
    // Each pass reads the result of the one before, and the offset for rounding is found anew each
    // time.
    for (int pass = 0; pass < 3; ++pass) expected = slowAverage(expected, itemsOf<z16s>(mask).data, {});
    RvoAverageMap_SetRepeat(filter, 3);
    for (const z64u threads : {0, 1, 3, 32}) {
        const Owned<RvoJobQueue> queue = makeQueue(threads);
        RvoAverageMap_SetJobQueue(filter, queue);
        Owned<zArray2> map;
        makeMap<z32s>(map, rows, columns);
        zArray2_Assign(map, heights);
        ASSERT_EQ(run(map, {}, 6), 1);
        EXPECT_EQ(valuesOf<z32s>(map), expected) << threads;
    }
}

TEST_F(AverageMapTest, RefusesMapsThatDoNotFitAndLeavesUnknownModesAlone) {
    const auto heights = mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(0, 9); });
    const auto before = valuesOf<z32s>(heights);
    // These modes report success yet touch nothing, which the comparison at the end shows, whereas
    // mode 9 fails on a map of this type.
    for (const z32s mode : {-1, 0, 20}) EXPECT_EQ(run(heights, {}, mode), 1);
    EXPECT_NE(run(heights, {}, 9), 1);
    const auto smallMask = mapFrom<z16s>(rows - 1, columns, [](z64s, z64s) { return 1; });
    RvoAverageMap_SetMaskMap(filter, smallMask, 1);
    EXPECT_NE(run(heights, {}, 6), 1);
    EXPECT_EQ(valuesOf<z32s>(heights), before);
}

TEST_F(AverageMapTest, ClosesGapsAlongTheSurface) {
    const auto slope = [](z64s y, z64s x) { return z32s(100 * x - 40 * y); };
    const auto inHole = [](z64s y, z64s x) { return y >= 8 && y < 13 && x >= 20 && x < 25; };
    const auto heights =
        mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) { return inHole(y, x) ? 7 : slope(y, x); });
    // 0 marks a gap to be filled and becomes 1; column 0 with -1 is left out and must keep both
    // its mark and its height.
    const auto marks = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) {
        return inHole(y, x) ? 0 : x == 0 ? -1 : 1;
    });
    RvoAverageMap_SetRepeat(filter, 9);
    ASSERT_EQ(RvoAverageMap_FillInvalidMap(filter, heights, marks, 10, 10, 1), 1);
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            ASSERT_EQ(mapOf<z16s>(marks).at(y, x), x == 0 ? -1 : 1);
            ASSERT_NEAR(mapOf<z32s>(heights).at(y, x), slope(y, x), inHole(y, x) ? 150 : 0) << y << " " << x;
        }
}

TEST_F(AverageMapTest, FillsAGapWithTheLineThroughTwoWindows) {
    // The mean is 10 in the 3 x 3 window and 30 in the 5 x 5 window.
    const struct {
        z32s radius, height;
        z16s mark;
    } cases[] = {{5, -10, 1}, {3, -6, 0}};
    for (const auto& c : cases) {
        // Without the centre, eight pixels of 10 and sixteen of 40 give 720 / 24 = 30. From radius
        // 2 to radius 1 the mean falls by 20, and another 20 down to radius 0 gives -10. With 3 as
        // the radius argument the pixel stays marked 0 and gets -6, one less than the lowest
        // height in the map, -5.
        const auto heights = mapFrom<z32s>(rows, columns, [](z64s y, z64s x) {
            const z64s distance = std::max(std::abs(y - 10), std::abs(x - 10));
            return distance == 0 ? 999 : distance == 1 ? 10 : distance == 2 ? 40 : -5;
        });
        const auto marks = mapFrom<z16s>(rows, columns, [](z64s y, z64s x) { return y != 10 || x != 10; });
        ASSERT_EQ(RvoAverageMap_FillInvalidMap(filter, heights, marks, c.radius, 7, 1), 1);
        EXPECT_EQ(mapOf<z32s>(heights).at(10, 10), c.height);
        EXPECT_EQ(mapOf<z16s>(marks).at(10, 10), c.mark);
    }
}

TEST_F(AverageMapTest, LeavesTheHeightAboveTheSemiPlane) {
    const auto raised = [](z64s y, z64s x) { return y >= 9 && y < 12 && x >= 8 && x < 11; };
    const auto sunk = [](z64s y, z64s x) { return y >= 9 && y < 12 && x >= 20 && x < 23; };
    const struct {
        z32s low, high, up, down;
    } cases[] = {{0, 0, 30, -20}, {1, -1, 30, -20}, {5, 0, 30, 0}, {0, -5, 0, -20}};
    for (const auto& c : cases) {
        const auto heights = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
            return 1000 + (raised(y, x) ? 30 : sunk(y, x) ? -20 : 0);
        });
        const auto marks =
            mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return raised(y, x) || sunk(y, x) ? 3 : 2; });
        // With 5 and 0 only what rises above the plane is kept, with 0 and -5 only what lies below
        // it. The rest gets height 0 and mark 1, the plane included.
        RvoAverageMap_SetSubtractRange(filter, c.low, c.high);
        ASSERT_EQ(RvoAverageMap_AlignSemiPlaneMap(filter, heights, marks, 8, 8, 2), 1);
        const Map<z32s> height = mapOf<z32s>(heights);
        const Map<z16s> mark = mapOf<z16s>(marks);
        EXPECT_EQ(height.at(10, 9), c.up) << c.low;
        EXPECT_EQ(height.at(10, 21), c.down) << c.high;
        EXPECT_EQ(height.at(2, 2), 0);
        EXPECT_EQ(mark.at(10, 9), c.up ? 3 : 1);
        EXPECT_EQ(mark.at(10, 21), c.down ? 3 : 1);
        EXPECT_EQ(mark.at(2, 2), c.up && c.down ? 2 : 1);
    }
}

}
