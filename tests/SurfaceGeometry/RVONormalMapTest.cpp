#include "SurfaceGeometry/RVONormalMap.h"

#include "Filtering/TestMaps.h"

#include <cmath>
#include <numbers>

namespace {

constexpr z64s rows = 80, columns = 100;
constexpr zPoint3d64f scale = {0.1, 0.1, 0.001};

class NormalMap : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoNormalMap_Construct(tool.out(), nullptr), 1);
        ASSERT_EQ(makeMap<zPoint3d16s>(result, rows, columns), 1);
        RvoNormalMap_SetSmoothWidth(tool, 0);
    }
    Map<zPoint3d16s> pixels() const { return mapOf<zPoint3d16s>(result); }

    Owned<RvoNormalMap> tool;
    Owned<zArray2> result;
};

bool operator==(const zPoint3d16s& a, const zPoint3d16s& b) { return a.x == b.x && a.y == b.y && a.z == b.z; }

// What the weights make of one step per column, and of a high step between two columns.
TEST_F(NormalMap, FindsSlopes) {
    const Owned<zArray2> plane = mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return x; });
    ASSERT_EQ(RvoNormalMap_DerivativeMap(tool, plane, result, &scale), 1);
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            const bool inside = x >= 4 && x < columns - 4 && y >= 4 && y < rows - 4;
            ASSERT_TRUE(pixels().at(y, x) == (zPoint3d16s{z16s(inside ? 10 : 0), 0, 0})) << y << ", " << x;
        }
    const Owned<zArray2> step = mapFrom<z32s>(rows, columns, [](z64s y, z64s) { return y > 40 ? 20000 : 0; });
    ASSERT_EQ(RvoNormalMap_DerivativeMap(tool, step, result, &scale), 1);
    constexpr z16s slopes[] = {0, 5937, -10240, 10240, 10240, 10240, 10240, -10240, 5937, 0};
    for (z64s i = 0; i < 10; ++i) EXPECT_EQ(pixels().at(36 + i, 50).y, slopes[i]) << i;
}

// The weights are whole numbers: slopes are right to 1 %, and to a unit.
TEST_F(NormalMap, FindsTheNormalOfNoisyPlanes) {
    const struct { z64f slopeX, slopeY; } cases[] = {{0, 0}, {0.3, -0.1}, {-1, 0.5}, {0, 4}};
    const zPoint3d64f spacing{0.02, 0.03, 0.001};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.slopeX);
        std::mt19937 random(3);
        std::normal_distribution<z64f> noise(0, 5);
        const Owned<zArray2> heights = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
            return std::lround((c.slopeX * spacing.x * z64f(x) + c.slopeY * spacing.y * z64f(y)) / spacing.z +
                               noise(random));
        });
        RvoNormalMap_SetSmoothWidth(tool, -1);
        ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &spacing), 1);
        EXPECT_EQ(RvoNormalMap_SmoothWidth(tool), 4);
        const z64f length = std::sqrt(1 + c.slopeX * c.slopeX + c.slopeY * c.slopeY);
        // A mean over 9 x 9 pixels, a slope between two of them some 4 columns apart, and a mean of 9 slopes.
        const z64f tolerance = 1 + 1024 * (0.01 + 5 * 5 * spacing.z / 9 / (4 * spacing.x) * std::sqrt(2));
        for (z64s y = 16; y < rows - 16; ++y)
            for (z64s x = 16; x < columns - 16; ++x) {
                ASSERT_NEAR(pixels().at(y, x).x, -1024 * c.slopeX / length, tolerance);
                ASSERT_NEAR(pixels().at(y, x).y, -1024 * c.slopeY / length, tolerance);
                ASSERT_NEAR(pixels().at(y, x).z, 1024 / length, tolerance);
            }
    }
}

// Invalid heights lie anywhere. They must not turn the surface around them; what remains is that a gap has no
// slope.
TEST_F(NormalMap, GapsDoNotTurnTheNormalsAroundThem) {
    const auto isGap = [](z64s y, z64s x) { return (3 * y + 7 * x) % 29 == 0; };
    const Owned<zArray2> heights =
        mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) { return isGap(y, x) ? -9999 : 10 * x; });
    const Owned<zArray2> mask = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return !isGap(y, x); });
    RvoNormalMap_SetMaskMap(tool, mask, 1);
    RvoNormalMap_SetSmoothWidth(tool, -1);
    ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &scale), 1);
    for (z64s y = 16; y < rows - 16; ++y)
        for (z64s x = 16; x < columns - 16; ++x) {
            if (isGap(y, x)) continue;
            ASSERT_NEAR(pixels().at(y, x).x, -1024 * 0.1, 20) << y << ", " << x;
            ASSERT_NEAR(pixels().at(y, x).y, 0, 20) << y << ", " << x;
        }
}

TEST_F(NormalMap, LeavesInvalidPixelsEmpty) {
    const Owned<zArray2> heights =
        mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return x == 50 ? -9999 : x; });
    const Owned<zArray2> mask = mapFrom<z16s>(rows, columns, [](z64s, z64s x) { return x == 50 ? 4 : 5; });
    RvoNormalMap_SetMaskMap(tool, mask, 5);
    for (const bool check : {false, true}) {
        RvoNormalMap_SetCheckValidUsed(tool, check);
        ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &scale), 1);
        EXPECT_TRUE(pixels().at(40, 50) == (zPoint3d16s{}));
        EXPECT_EQ(pixels().at(40, 53).x == 0, check) << "a neighbour that isn't valid";
        EXPECT_EQ(pixels().at(40, 55).x, -9);
    }
}

// Scans have single pixels without data everywhere. Their heights mean nothing. Without them the valid pixels
// of a window may lie to one side: that is what slopes are off by.
TEST_F(NormalMap, SmoothsOverMissingPixels) {
    const auto isMissing = [](z64s y, z64s x) { return (3 * y + 7 * x) % 11 == 0; };
    const Owned<zArray2> heights =
        mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) { return isMissing(y, x) ? -30000 : 30 * x; });
    const Owned<zArray2> mask =
        mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return isMissing(y, x) ? 0 : 1; });
    RvoNormalMap_SetMaskMap(tool, mask, 1);
    RvoNormalMap_SetSmoothWidth(tool, 4);
    ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &scale), 1);
    const z64f slope = 30 * scale.z / scale.x;
    for (z64s y = 16; y < rows - 16; ++y)
        for (z64s x = 16; x < columns - 16; ++x) {
            const z64f expected = isMissing(y, x) ? 0 : -1024 * slope / std::hypot(1, slope);
            ASSERT_NEAR(pixels().at(y, x).x, expected, 15) << y << ", " << x;
        }
}

TEST_F(NormalMap, WorksOnItsRange) {
    const Owned<zArray2> heights = mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return 30 * x; });
    const struct {
        z32s x0, y0, x1, y1;
        z64s first, last; // columns with a normal
    } cases[] = {{20, 10, 60, 50, 20, 59}, {20, 10, 23, 50, 4, 95}, {-8, 10, 300, 50, 4, 95}};
    for (const auto& c : cases) {
        RvoNormalMap_SetRange(tool, c.x0, c.y0, c.x1, c.y1);
        for (const z32s width : {0, 3}) {
            RvoNormalMap_SetSmoothWidth(tool, width);
            ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &scale), 1);
            for (z64s x = 0; x < columns; ++x)
                EXPECT_EQ(pixels().at(30, x).z != 0, x >= c.first && x <= c.last) << x;
        }
    }
}

TEST_F(NormalMap, RefusesBadScalesAndSmallMaps) {
    const Owned<zArray2> heights = mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return 30 * x; });
    for (const zPoint3d64f& bad : {zPoint3d64f{0.1, 0.1, 0}, {-1, 0.1, 0.1}, {0.1, std::nan(""), 0.1}}) {
        ASSERT_EQ(RvoNormalMap_DerivativeMap(tool, heights, result, &scale), 1);
        EXPECT_EQ(RvoNormalMap_DerivativeMap(tool, heights, result, &bad), -997);
        for (const zPoint3d16s& pixel : itemsOf<zPoint3d16s>(result.get()))
            ASSERT_TRUE(pixel == zPoint3d16s{});
    }
    const Owned<zArray2> small = mapFrom<z32s>(8, 30, [](z64s, z64s x) { return 30 * x; });
    const Owned<zArray2> normals = mapFrom<zPoint3d16s>(8, 30, [](z64s, z64s) {
        return zPoint3d16s{1, 1, 1};
    });
    RvoNormalMap_SetSmoothWidth(tool, -1);
    EXPECT_EQ(RvoNormalMap_NormalVectorMap(tool, small, normals, &scale), 1);
    for (const zPoint3d16s& pixel : itemsOf<zPoint3d16s>(normals.get())) ASSERT_TRUE(pixel == zPoint3d16s{});
    EXPECT_EQ(RvoNormalMap_NormalVectorMap(tool, small, result, &scale), zFailure_BadArgument);
}

// A cone's slopes point outwards, in all directions. Classes and angles count from other sides. Angles are
// cut off to whole ones, and so is what they are looked up by.
TEST_F(NormalMap, TellsTheDirectionOfEdges) {
    const Owned<zArray2> cone = mapFrom<z32s>(
        rows, columns, [](z64s y, z64s x) { return std::lround(200 * std::hypot(x - 50, y - 40)); });
    for (const z32s directions : {4, 8, 360, 9}) {
        SCOPED_TRACE(directions);
        ASSERT_EQ(RvoNormalMap_ContourMap(tool, cone, result, &scale, directions, 0), 1);
        const z32s turn = directions == 9 ? 12 : directions;
        ASSERT_EQ(RvoNormalMap_Angle_PI(tool), turn);
        for (z64s y = 4; y < rows - 4; ++y)
            for (z64s x = 4; x < columns - 4; ++x) {
                if (std::hypot(x - 50, y - 40) < 8) continue;
                z64f truth = std::atan2(y - 40, x - 50) / (2 * std::numbers::pi) * turn;
                if (turn <= 8) truth += turn / 2.0; // class 0 is -x
                const z64f wrong = std::remainder(pixels().at(y, x).x - truth, turn);
                ASSERT_LE(std::abs(wrong), turn <= 8 ? 0.52 : 1.5) << y << ", " << x;
                ASSERT_NEAR(pixels().at(y, x).z, 1024, 12) << "half of slope 2";
            }
    }
    ASSERT_EQ(RvoNormalMap_ContourMap(tool, cone, result, &scale, 5, 1), 1);
    EXPECT_EQ(RvoNormalMap_Angle_PI(tool), 0);
    EXPECT_NEAR(pixels().at(40, 80).x, 2048, 20) << "slopes stay";
    EXPECT_NEAR(pixels().at(40, 80).z, 2048 * 2048 / 20480, 4);
}

TEST_F(NormalMap, TurnsHeightsIntoSteepness) {
    const Owned<zArray2> heights =
        mapFrom<z32s>(rows, columns, [](z64s, z64s x) { return x < 50 ? 7 : 7 + 100 * (x - 50); });
    RvoNormalMap_SetSmoothWidth(tool, 6);
    ASSERT_EQ(RvoNormalMap_RoofMap(tool, heights, result, &scale, 8), 1);
    EXPECT_EQ(RvoNormalMap_SmoothWidth(tool), 0);
    const Map<z32s> roof = mapOf<z32s>(heights);
    EXPECT_EQ(roof.at(40, 20), 0);
    EXPECT_EQ(roof.at(40, 98), 0) << "the border";
    EXPECT_NEAR(roof.at(40, 80), 1024 * 1024 / 20480, 1);
}

// A flat map has no steepness; with workers the bound is at least a slope's unit.
TEST_F(NormalMap, GivesTheSameForAnyNumberOfWorkers) {
    Random random;
    const Owned<zArray2> heights =
        mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) { return 40 * x + y * y + random(0, 300); });
    const Owned<zArray2> mask = mapFrom<z16s>(rows, columns, [&](z64s, z64s) { return random(0, 9) > 0; });
    RvoNormalMap_SetMaskMap(tool, mask, 1);
    std::vector<std::vector<z16s>> results;
    for (const z64u threads : {0, 1, 3, 16}) {
        const Owned<RvoJobQueue> queue = makeQueue(threads);
        RvoNormalMap_SetJobQueue(tool, queue);
        RvoNormalMap_SetSmoothWidth(tool, 3);
        std::vector<z16s> all;
        for (const z32s directions : {0, 360}) {
            if (directions)
                ASSERT_EQ(RvoNormalMap_ContourMap(tool, heights, result, &scale, directions, 1), 1);
            else
                ASSERT_EQ(RvoNormalMap_NormalVectorMap(tool, heights, result, &scale), 1);
            for (const zPoint3d16s& pixel : itemsOf<zPoint3d16s>(result.get()))
                all.insert(all.end(), {pixel.x, pixel.y, pixel.z});
        }
        results.push_back(all);
        EXPECT_EQ(results.back(), results.front()) << threads;
        RvoNormalMap_SetJobQueue(tool, nullptr);
    }
}

}
