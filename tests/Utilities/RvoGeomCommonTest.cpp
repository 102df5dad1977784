#include "Utilities/Maps/RvoGeomCommon.h"
#include "Library.h"

#include <cmath>
#include <numbers>

namespace {

TEST(GeomUnitsTest, ConvertsAndBack) {
    const struct {
        z32u unit;
        z64f value, shown;
    } cases[] = {{10, 7, 7},    {11, 25, 2.5},  {13, 1500, 1.5},   {14, 2, 2000}, {22, 5e4, 5},
                 {24, 2, 2e6},  {33, 3e9, 3},   {34, 1, 1e9},      {40, 90, 90},  {41, 180, std::numbers::pi},
                 {51, 2, 2000}, {53, 9e4, 1.5}, {55, 86400000, 1}, {3, 12, 12},   {99, 12, 12}};
    for (const auto& [unit, value, shown] : cases) {
        EXPECT_DOUBLE_EQ(RvoGeomCommon_FeatureUnitConversion(value, unit), shown) << unit;
        EXPECT_DOUBLE_EQ(RvoGeomCommon_FeatureUnitBackConversion(shown, unit), value) << unit;
    }
}

TEST(GeomUnitsTest, FitsAxes) {
    const struct {
        z64f minimum, maximum;
        z64f start, end, firstTick, step;
        z16s divisions, decimals;
        const char* label;
    } cases[] = {{0, 0.5, 0, 0.5, 0, 0.05, 10, 2, "     mm"},
                 {0, 2500, 0, 2500, 0, 500, 5, 0, "     mm"},
                 {0, 5e6, 0, 5000, 0, 500, 10, 0, "10^3 [mm]"},
                 {-13.5, 20, -13.5, 20, -10, 5, 8, 0, "     mm"},
                 {1000000, 1000050, 1000000, 1000050, 1000000, 5, 10, 0, "     mm"},
                 {1e12, 1e12 + 50, 1e12, 1e12 + 50, 1e12, 5, 10, 0, "     mm"},
                 {0, 0.00033, 0, 0.33, 0, 0.05, 8, 2, "10^-3 [mm]"},
                 {0, 7e10, 0, 70, 0, 10, 7, 0, "10^9 [mm]"},
                 {0, 0, 0, 0, 0, 0.01, 10, 3, "10^-9 [mm]"},
                 {0, INFINITY, 0, 0, 0, 0.01, 10, 3, "10^-9 [mm]"}};
    for (const auto& [minimum, maximum, start, end, firstTick, step, divisions, decimals, label] : cases) {
        SCOPED_TRACE(testing::Message() << minimum << " to " << maximum);
        RvoScaleRange scale;
        EXPECT_EQ(RvoGeomCommon_FitScaleRange(&scale, minimum, maximum, "mm"), 1);
        EXPECT_NEAR(scale.start, start, 1e-9 * std::abs(start));
        EXPECT_NEAR(scale.end, end, 1e-9 * std::abs(end));
        EXPECT_NEAR(scale.firstTick, firstTick, 1e-9 * std::abs(firstTick));
        EXPECT_NEAR(scale.tickStep, step, 1e-9 * step);
        EXPECT_EQ(scale.divisionCount, divisions);
        EXPECT_EQ(scale.decimalCount, decimals);
        EXPECT_STREQ(scale.unitLabel, label);
    }
}

TEST(GeomUnitsTest, RoundsLengthsUp) {
    const struct {
        z64f length, rounded;
        z32s exponent;
    } cases[] = {{0.034, 0.04, 2}, {3, 4, 0}, {9.5, 10, 0}, {5, 6, 0}, {123, 200, -2}, {0, 0, 0}};
    for (const auto& [length, rounded, expected] : cases) {
        z32s exponent = 99;
        EXPECT_DOUBLE_EQ(getScaleLength(length, &exponent), rounded);
        EXPECT_EQ(exponent, expected) << length;
    }
}

TEST(GeomCommonTest, FindsOrdersAndBits) {
    const z32s orders[][2] = {{-3, 0}, {1, 0},  {2, 0},  {3, 1},  {5, 1},
                              {6, 2},  {10, 3}, {44, 7}, {45, 8}, {999, 8}};
    for (const auto& [count, order] : orders) EXPECT_EQ(RvoGeomCommon_Polyn2dOrder(count), order) << count;
    const z32s bits[][2] = {{-5, 0}, {0, 0}, {1, 0}, {2, 1}, {3, 1}, {1024, 10}};
    for (const auto& [n, bit] : bits) EXPECT_EQ(RvoGeomCommon_GetBit(n), bit) << n;
    const z32u widths[][2] = {{0, 2}, {1, 2}, {3, 4}, {1000, 1024}, {1024, 1024}, {100000, 65536}};
    for (const auto& [length, width] : widths) EXPECT_EQ(RvoGeomCommon_FFTWidth(length), z32s(width));
    const z32s triples[][3] = {{1, 2, 3}, {1, 3, 2}, {2, 1, 3}, {2, 3, 1},
                               {3, 1, 2}, {3, 2, 1}, {2, 2, 9}, {2, 0, 2}};
    for (const auto& [a, b, c] : triples) EXPECT_EQ(RvoGeomCommon_MedianValue32S(a, b, c), 2) << a << b << c;
}

TEST(GeomCommonTest, LimitsRanges) {
    z32s start = -3, end = 15;
    EXPECT_EQ(RvoGeomCommon_CheckRangeLimit(10, &start, &end), 1);
    EXPECT_TRUE(start == 0 && end == 10);
    start = 5, end = 6;
    EXPECT_EQ(RvoGeomCommon_CheckRangeLimit(10, &start, &end), 0);
    EXPECT_TRUE(start == 0 && end == 10);

    const z32u blocks[][4] = {{0, 10, 0, 10}, {1, 10, 2, 8}, {2, 10, 0, 10}, {3, 10, 2, 8}, {1, 1, 3, 0}};
    for (const auto& [index, blockSize, newStart, newSize] : blocks) {
        z32u first = 0, size = blockSize;
        RvoGeomCommon_AdjustStartAndSizeForSamplingStep(z32s(index), blockSize, 4, &first, &size);
        EXPECT_TRUE(first == newStart && size == newSize) << index << ' ' << first << ' ' << size;
    }
    EXPECT_EQ(RvoGeomCommon_CheckPhaseRange(4, 3), -2);
    EXPECT_EQ(RvoGeomCommon_CheckPhaseRange(-4, 3), 2);
    EXPECT_EQ(RvoGeomCommon_CheckPhaseRange(3, 3), 3);
}

TEST(GeomCommonTest, WritesBitsAndCapitals) {
    EXPECT_EQ(RvoGeomCommon_SetBitStatus8u(1, 4, 1), 5);
    EXPECT_EQ(RvoGeomCommon_SetBitStatus8u(5, 4, 0), 1);
    EXPECT_EQ(RvoGeomCommon_SetBitStatus8u(1, 4, 0), 1);
    char bits[] = "[........]";
    RvoGeomCommon_SetBitToString(0xA1, bits);
    EXPECT_STREQ(bits, "[10100001]");
    char text[] = "az-AZ \xE4 09";
    RvoGeomCommon_StrUpper(text);
    EXPECT_STREQ(text, "AZ-AZ \xE4 09");
}

TEST(GeomCommonTest, EmptiesRecords) {
    RvoSensorFrameBaseParams frame;
    frame.sensorIndex = 3, frame.scale.z = 5, frame.transform.tx = 9, frame.ownsMaps = 1;
    EXPECT_EQ(RvoGeomCommon_SetEmptySensorFrameBaseParams(&frame), 1);
    EXPECT_TRUE(frame.sensorIndex == -1 && frame.scale.z == 0.001 && frame.transform.tx == 0 &&
                !frame.ownsMaps);
    RvoRegion3d region{{9, 9, 9}, {9, 9, 9}, 9};
    EXPECT_EQ(RvoGeomCommon_RegionInit(&region, 1, 2, 3, 4, 5, 6), 1);
    EXPECT_TRUE(region.corner.z == 3 && region.size.x == 4 && region.C == 0);
}

}
