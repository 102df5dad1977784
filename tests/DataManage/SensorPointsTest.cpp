#include "SurfaceFixture.h"

#include "DataManage/OutputSlots.h"
#include "DataManage/SensorPoints.h"

#include <numeric>

namespace {

class SensorPointsTest : public SurfaceFixture {
protected:
    static constexpr z32s columns = 12, rows = 11;

    // Points that all differ, at the columns 2 to 8 and rows 1 to 10 of the input.
    void useCloud() {
        for (z32s i = 0; i < rows * columns; ++i) cloud[i] = {z16s(i), z16s(2 * i), z16s(3 * i)};
        useSensors(1);
        RvoSurfaceDataSensor& sensor = surface->sensors[0];
        sensor.PointCloud = cloud;
        sensor.InputPCSizeX = columns;
        sensor.InputPCSizeY = rows;
        sensor.PartStartX = 2;
        sensor.PartSizeX = 7;
        sensor.PartStartY = 1;
        sensor.PartSizeY = 20; // more than there are
        sensor.CloudScale = {0.1, 0.2, 0.01};
        sensor.CloudOffset = {5, 6, 7};
    }
    zPoint3d16s cloud[rows * columns];
};

zPoint3d64f sumOf(const SensorPoints& input, z32s& count) {
    zPoint3d64f sum = {};
    count = 0;
    for (z64s row = 0; row < input.rows; ++row)
        input.forEach(row, 0, input.columns, [&](zPoint3d32s point, z64s) {
            sum = sum + pointToOuter(input.toMillimetres(), {z64f(point.x), z64f(point.y), z64f(point.z)});
            ++count;
        });
    return sum;
}

TEST_F(SensorPointsTest, CloudsAreReadInMillimetresWithTheirAxesTurned) {
    useCloud();
    cloud[1 * columns + 2].z = SensorPoints::missing;
    cloud[2 * columns + 3].x = SensorPoints::missing;
    cloud[0].z = 30000; // isn't part of it
    zPoint3d64f expected = {};
    for (z32s row = 1; row < rows; ++row)
        for (z32s column = 2; column < 9; ++column) {
            const z32s i = row * columns + column;
            if (i == columns + 2 || i == 2 * columns + 3) continue;
            expected = expected + zPoint3d64f{i * 0.1 + 5, 2 * i * 0.2 + 6, 3 * i * 0.01 + 7};
        }
    for (const bool isReversed : {false, true}) {
        RvoSensorConfig_SetSensorXReversed(config, isReversed, 0);
        RvoSensorConfig_SetSensorZReversed(config, isReversed, 0);
        SensorPoints input;
        ASSERT_EQ(input.readRaw(surface, 0), 1);
        z32s count;
        const zPoint3d64f sum = sumOf(input, count);
        EXPECT_EQ(count, 68);
        EXPECT_NEAR(sum.x, isReversed ? -expected.x : expected.x, 1e-9);
        EXPECT_NEAR(sum.y, expected.y, 1e-9);
        EXPECT_NEAR(sum.z, isReversed ? -expected.z : expected.z, 1e-9);
    }
}

TEST_F(SensorPointsTest, UnusableCloudsAreRefused) {
    SensorPoints input;
    useSensors(1);
    EXPECT_EQ(input.readRaw(surface, 0), -997);
    useCloud();
    surface->sensors[0].InputPCSizeY = 9;
    EXPECT_EQ(input.readRaw(surface, 0), -997);
    useCloud();
    surface->sensors[0].CloudScale.z = 0;
    EXPECT_EQ(input.readRaw(surface, 0), -997);
    EXPECT_EQ(input.readUniform(surface, 0), -997);
}

TEST_F(SensorPointsTest, MapsAreReadFromAnyPart) {
    z16s heights[5 * 4];
    std::iota(std::begin(heights), std::end(heights), z16s(100));
    heights[1 * 5 + 3] = SensorPoints::missing;
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights, nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.5, 0.25, 0.1}, {1, 2, 3}, 5, 4, 0);
    SensorPoints input;
    ASSERT_EQ(input.readUniform(surface, 0), 1);
    input.usePart(3, 9, -1, 3, input.rows);
    std::vector<zPoint3d32s> found;
    for (z64s row = 0; row < input.rows; ++row)
        input.forEach(row, 0, input.columns, [&](zPoint3d32s point, z64s index) {
            EXPECT_EQ(heights[index], point.z);
            found.push_back(point);
        });
    ASSERT_EQ(found.size(), 3);
    EXPECT_EQ(found[0].x, 3);
    EXPECT_EQ(found[2].x, 4);
    EXPECT_EQ(found[2].y, 1);
    EXPECT_EQ(pointToOuter(input.toMillimetres(), {4, 1, 109}).y, 2.25);
}

// Reflections in a shadow have no neighbours to be judged by. In a scan of scattered points no point has.
TEST_F(SensorPointsTest, LonelyPointsAreStraysOnlyInDenseScans) {
    constexpr z32s size = 60, lonely = 30 * size + 25;
    for (const z32s pitch : {1, 3}) {
        std::vector<z16s> heights(size * size, SensorPoints::missing);
        for (z32s y = 0; y < size; y += pitch)
            for (z32s x = 0; x < size; x += pitch)
                if (std::hypot(x - 25, y - 30) > 6) heights[z64u(y * size + x)] = 100;
        heights[lonely] = 900;
        SensorPoints input;
        input.heights = heights.data();
        input.columns = input.rows = input.stride = size;
        input.scale = {0.1, 0.1, 0.001};
        input.setSteepest(input.scale);
        std::vector<z64s> strays;
        for (z32s y = 0; y < size; ++y) input.forEachStray(y, 0, size, [&](z64s i) { strays.push_back(i); });
        EXPECT_EQ(strays, pitch == 1 ? std::vector<z64s>{lonely} : std::vector<z64s>{});
    }
}

class OutputSlotsTest : public SurfaceFixture {};

TEST_F(OutputSlotsTest, HeightsOfAnyRangeKeepTheirPlace) {
    const struct {
        z32s low, high;
        z64f tolerance;
    } cases[] = {{-40, 31, 0}, {70000, 90000, 0}, {-2000000, 1000001, 25}, {5, 5, 0}};
    constexpr z32s none = std::numeric_limits<z32s>::min();
    for (const auto& [low, high, tolerance] : cases) {
        z32s heights[] = {low, none, high, (low + high) / 3};
        heights[3] = std::clamp(heights[3], low, high);
        OutputMap output = {.scale = {0.5, 0.25, 0.01}, .offset = {3, 4, 5}};
        ASSERT_EQ(packHeights(nullptr, {heights, 2, 2}, none, low, high, output), 1);
        ASSERT_EQ(fillOutput(surface, 0, 0, output), 1);
        const auto map = mapOf<z16s>(surface->sensors[0].slots[0].SurfaceMap);
        ASSERT_EQ(map.count(), 4);
        EXPECT_EQ(map.data[1], -32768);
        const zPoint3d64f scale = RVOElementSurfaceData_OutputScale(surface, 0);
        for (const z32s i : {0, 2, 3})
            EXPECT_NEAR(map.data[i] * scale.z + RVOElementSurfaceData_OutputOffset(surface, 0).z,
                        heights[i] * 0.01 + 5, tolerance * 0.01 + 1e-9)
                << low;
        EXPECT_EQ(RVOElementSurfaceData_OutputRange(surface, 0).x, 1);
        EXPECT_TRUE(RVOElementSurfaceData_OutputExists(surface, 0));
    }
}

TEST_F(OutputSlotsTest, TheFirstEnabledSlotOfAModeIsFound) {
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 4);
    for (z32s slot = 0; slot < 5; ++slot) {
        RVOElementSurfaceData_SetSurfaceOutMode(surface, slot == 0 ? 1 : 6, slot);
        RVOElementSurfaceData_SetSurfaceOutEnabled(surface, slot != 1, slot);
    }
    EXPECT_EQ(findOutput(surface, 6), 2);
    EXPECT_EQ(findOutput(surface, 7), -1);
    z32s slots = 0;
    EXPECT_EQ(forEachOutput(surface,
                            [&](z32s slot, z32s) -> zResult {
                                slots = 10 * slots + slot;
                                return slot < 3 ? 1 : -7;
                            }),
              -7);
    EXPECT_EQ(slots, 23);
}

}
