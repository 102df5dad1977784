// The default output and working maps on the output grid.
#include "SurfaceFixture.h"

namespace {

constexpr z16s none = -32768;

class SurfaceCopyTest : public SurfaceFixture {
protected:
    void give(const std::vector<z32s>& heights, const std::vector<z16s>& mask, z64s columns) {
        Owned<zArray2> heightMap, maskMap;
        const z64s rows = z64s(heights.size()) / columns;
        ASSERT_EQ(makeMap<z32s>(heightMap, rows, columns), 1);
        ASSERT_EQ(makeMap<z16s>(maskMap, rows, columns), 1);
        std::copy(heights.begin(), heights.end(), itemsOf<z32s>(heightMap.get()).data);
        std::copy(mask.begin(), mask.end(), itemsOf<z16s>(maskMap.get()).data);
        RVOElementSurfaceData_SetHeightMap(surface, heightMap.release());
        RVOElementSurfaceData_SetMaskMap(surface, maskMap.release());
        RVOElementSurfaceData_SetScale(surface, {0.1, 0.2, 0.001});
        RVOElementSurfaceData_SetOffset(surface, {5, 6, 7});
    }
    RvoSurfaceDataSlot& slot(z32s index = 0) { return surface->sensor().slots[index]; }
    std::vector<z16s> output(z32s index = 0) { return valuesOf<z16s>(slot(index).SurfaceMap); }
};

}

TEST_F(SurfaceCopyTest, HeightsCountFromTheMiddle) {
    const struct {
        std::vector<z32s> heights;
        std::vector<z16s> mask, output;
        z64f offset, scale;
    } cases[] = {
        {{1000, 2000, 1200, 9}, {1, 1, 1, 0}, {-500, 500, -300, none}, 7 + 1.5, 0.001},
        {{-40000, 40000, 20001, 0}, {1, 1, 1, -1}, {-32000, 32000, 16001, none}, 7, 0.001 / 0.8},
        {{100, 300, 0, 0}, {1, -1, 0, 0}, {-100, 100, none, none}, 7.2, 0.001},
        {{1, 2, 3, 4}, {0, 0, 0, 0}, {none, none, none, none}, 7, 0.001},
        {{-2147483647, 2147483647, 0, 0},
         {1, 1, 1, 0},
         {-32000, 32000, 0, none},
         7,
         0.001 * 4294967294 / 64000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.heights));
        give(c.heights, c.mask, 2);
        ASSERT_EQ(RVOElementSurfaceData_CopyOutputSurface(surface, 3), 1);
        EXPECT_EQ(output(3), c.output);
        EXPECT_DOUBLE_EQ(slot(3).Offset.z, c.offset);
        EXPECT_DOUBLE_EQ(slot(3).Scale.z, c.scale);
        EXPECT_EQ(slot(3).Scale.y, 0.2);
        EXPECT_EQ(surface->sensor().OutputSizeX, 2);
        EXPECT_EQ(RVOElementSurfaceData_Length(surface), 0.4);
    }
}

TEST_F(SurfaceCopyTest, MaskValuesAsIntensity) {
    give({1, 2, 3, 4}, {300, -5, 0, 7}, 4);
    surface->sensor().MaskIntensityUsed = 1;
    ASSERT_EQ(RVOElementSurfaceData_CopyOutputSurface(surface, 0), 1);
    EXPECT_EQ(valuesOf<z8u>(slot().IntensityMap), (std::vector<z8u>{255, 5, 0, 7}));
    EXPECT_EQ(slot().State, 1);
}

TEST_F(SurfaceCopyTest, FirstEmptySlotIsFilledOnce) {
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 4);
    for (const z32s i : {1, 2, 3}) RVOElementSurfaceData_SetSurfaceOutMode(surface, i == 1 ? 5 : 1, i);
    ASSERT_EQ(RVOElementSurfaceData_CheckOutputSurface(surface), 1); // no maps yet
    EXPECT_FALSE(RVOElementSurfaceData_OutputTransformed(surface));
    give({1, 2, 3, 4}, {1, 1, 1, 1}, 2);
    for (z32s pass = 0; pass < 2; ++pass) {
        ASSERT_EQ(RVOElementSurfaceData_CheckOutputSurface(surface), 1);
        for (const z32s i : {0, 1, 2, 3}) EXPECT_EQ(slot(i).Exists, i == 2);
    }
}

TEST_F(SurfaceCopyTest, HeightsAreNoDifferences) {
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 3);
    const z32s modes[] = {RvoSurfaceOutputType_Difference, RvoSurfaceOutputType_Function,
                          RvoSurfaceOutputType_Processed};
    for (const z32s i : {0, 1, 2}) RVOElementSurfaceData_SetSurfaceOutMode(surface, modes[i], i);
    give({1, 2, 3, 4}, {1, 1, 1, 1}, 2);
    ASSERT_EQ(RVOElementSurfaceData_CheckOutputSurface(surface), 1);
    for (const z32s i : {0, 1, 2}) EXPECT_EQ(slot(i).Exists, i == 2);
}

TEST_F(SurfaceCopyTest, WorkingMapsOnTheOutputGrid) {
    const auto resample = [&](z32s columns, z32s rows, zPoint3d64f scale) {
        surface->sensor().OutputSizeX = columns;
        surface->sensor().OutputSizeY = rows;
        slot().Scale = scale;
        slot().Offset = {50, 60, 70};
        ASSERT_EQ(RVOElementSurfaceData_ResampleWorkingMap(surface), 1);
    };
    const auto heights = [&] { return valuesOf<z32s>(surface->frame().HeightMap); };
    const auto mask = [&] { return valuesOf<z16s>(surface->frame().MaskMap); };
    const zPoint3d64f finerX = {0.05, 0.2, 0.001}, finerY = {0.1, 0.1, 0.001}, finer = {0.05, 0.1, 0.001};

    give({0, 100, 300, 1000, 1100, 1300}, {1, 2, 0, 3, 4, 5}, 3);
    resample(5, 2, finerX);
    EXPECT_EQ(heights(), (std::vector<z32s>{0, 50, 100, 100, 100, 1000, 1050, 1100, 1200, 1300}));
    EXPECT_EQ(mask(), (std::vector<z16s>{1, 1, 2, 2, 2, 3, 3, 4, 4, 4}));
    EXPECT_EQ(surface->frame().Offset.y, 60);

    give({0, 100, 300, 1000, 1100, 1300}, {1, 2, 0, 3, 4, 5}, 3);
    surface->frame().YReversed = 1; // has an offset of its own
    resample(3, 4, finerY);
    EXPECT_EQ(heights(), (std::vector<z32s>{0, 100, 0, 500, 600, 0, 1000, 1100, 0, 1500, 1600, 0}));
    EXPECT_EQ(surface->frame().Offset.y, 6);

    give({0, 100, 1000, 1400}, {1, 1, 1, 1}, 2);
    resample(3, 3, finer);
    EXPECT_EQ(heights(), (std::vector<z32s>{0, 50, 100, 500, 625, 750, 1000, 1200, 1400}));
    EXPECT_EQ(surface->frame().Scale.x, finer.x);
    EXPECT_EQ(RVOElementSurfaceData_ImageSizeY(surface), 3);

    resample(0, 0, finer); // no output grid: nothing is lost
    EXPECT_EQ(heights().size(), 9U);
}
