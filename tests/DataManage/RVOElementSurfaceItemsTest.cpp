/*
 * Carries height maps into a surface and compares them pixel by pixel with what comes out. The
 * first test files the working maps as an item of an element map, empties the surface and restores
 * it from the item. The others put a map into an Omc, which the surface then copies. Maps, scale
 * and offset belong to the current sensor and frame, so these are chosen before anything is set.
 */
#include "InfoManage/Items/RvoElementMapIO.h"
#include "Maps.h"
#include "SurfaceFixture.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Maps/RvoArrayValue.h"

namespace {

class SurfaceItemsTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        useSensors(2);
        RvoGlobalParams_SetFrameCount(params, 3, 3, 0);
        ASSERT_EQ(RvoElementMapIO_Construct(store.out(), nullptr), 1);
        RVOElementSurfaceData_SetElementMapIO(surface, store);
    }
    Owned<RvoElementMapIO> store;
};

// Valid are all pixels but those of one diagonal.
z16s maskAt(z64s y, z64s x) { return x != y; }

}

TEST_F(SurfaceItemsTest, KeepsMapsInItems) {
    // Falls from left to right and rises from row to row, so swapped axes or rows would show. The
    // lowest height is at the right end of row 0: 0 - 7 * 900 = -6300.
    const auto height = [](z64s y, z64s x) { return z32s(1000 * y - 7 * x * x); };
    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    RVOElementSurfaceData_SetFrameIndex(surface, 2);
    RVOElementSurfaceData_SetHeightMap(surface, mapFrom<z32s>(12, 31, height).release());
    RVOElementSurfaceData_SetMaskMap(surface, mapFrom<z16s>(12, 31, maskAt).release());
    RVOElementSurfaceData_SetScale(surface, {0.1, 0.2, 0.3});
    RVOElementSurfaceData_SetOffset(surface, {4, 5, 6});
    ASSERT_EQ(RVOElementSurfaceData_AddUniformSurfaceItem(surface), 1);
    RvoElementItem* item = nullptr;
    ASSERT_EQ(RvoElementMapIO_AddSurfaceFrameItem(store, &item, RvoCommand_SurfaceUniform, 1, 2), 1);

    // Emptied and turned to another sensor, so that what is found below can come from nothing but
    // the item.
    RVOElementSurfaceData_Clean(surface, 1);
    RVOElementSurfaceData_SetSensorIndex(surface, 0);
    ASSERT_EQ(RVOElementSurfaceData_CopyItemSurfaceToWorking(surface, item), 1);
    EXPECT_EQ(RVOElementSurfaceData_SensorIndex(surface), 1);
    EXPECT_EQ(RVOElementSurfaceData_FrameIndex(surface), 2);
    EXPECT_EQ(RVOElementSurfaceData_Scale(surface, 1).y, 0.2);
    EXPECT_EQ(RVOElementSurfaceData_Offset(surface, 1).z, 6);
    const auto heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
    const auto mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    ASSERT_TRUE(heights.rows == 12 && heights.columns == 31);
    // Pixel (0, 30) is off the diagonal and so valid. Invalid pixels come back as -6301: at (3, 3)
    // the height 2937 is lost.
    const z32s lowest = height(0, 30);
    for (z64s y = 0; y < 12; ++y)
        for (z64s x = 0; x < 31; ++x) {
            EXPECT_EQ(mask.at(y, x), maskAt(y, x));
            EXPECT_EQ(heights.at(y, x), maskAt(y, x) ? height(y, x) : lowest - 1);
        }
}

TEST_F(SurfaceItemsTest, TakesHeightMapFiles) {
    Owned<RvoSurfaceOmc> omc;
    const Owned<zArray2> map = mapFrom<z32s>(5, 8, [](z64s y, z64s x) { return 10 * y + x; });
    ASSERT_EQ(RvoSurfaceOmc_Array2ToOmc(omc.out(), map, {0.5, 0.25, 0.125}, RvoArrayValueCode_32s), 1);
    ASSERT_EQ(RVOElementSurfaceData_CopyOmc(surface, omc), 1);
    EXPECT_EQ(valuesOf<z32s>(RVOElementSurfaceData_HeightMap(surface)), valuesOf<z32s>(map));
    EXPECT_EQ(RVOElementSurfaceData_Scale(surface, 0).y, 0.25);
    // The map is centred on x = 0: 8 columns of 0.5 make 4, half of which lies to the left.
    EXPECT_EQ(RVOElementSurfaceData_Offset(surface, 0).x, -2);
}

TEST_F(SurfaceItemsTest, LeavesLargeHeightMapsAsTheyAre) {
    // Single pixels, or they would look smoother than they are.
    const Owned<zArray2> map = mapFrom<z32s>(
        2000, 4500, [](z64s y, z64s x) { return z32s((x < 1500 ? 0 : 40000) + 2 * y + 900 * (x % 7 == 3)); });
    Owned<RvoSurfaceOmc> omc;
    ASSERT_EQ(RvoSurfaceOmc_Array2ToOmc(omc.out(), map, {0.01, 0.01, 0.001}, RvoArrayValueCode_32s), 1);
    ASSERT_EQ(RVOElementSurfaceData_CopyOmc(surface, omc), 1);
    const zPoint3d64f scale = RVOElementSurfaceData_Scale(surface, 0);
    // Merging pixels by twos would have made this 0.02.
    EXPECT_EQ(scale.x, 0.01);
    EXPECT_EQ(valuesOf<z32s>(RVOElementSurfaceData_HeightMap(surface)), valuesOf<z32s>(map));
}
