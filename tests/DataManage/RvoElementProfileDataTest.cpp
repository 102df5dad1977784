#include "SurfaceFixture.h"

#include "InfoManage/Items/RvoElementMapIO.h"

#include <cmath>

namespace {

constexpr z16s none = -32768;

class ProfileDataTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        ASSERT_EQ(RvoElementMapIO_Construct(store.out(), nullptr), 1);
        RVOElementSurfaceData_SetElementMapIO(surface, store);
        RVOElementSurfaceData_SetInputInfos(surface, {0.5, 1, 0.1}, {2, 0, 1}, {}, 0);
    }
    RvoElementItem* profileItem() { // the one that the surface data keeps for sensor 0
        RvoElementItem* item = nullptr;
        EXPECT_EQ(RvoElementMapIO_AddSurfaceFrameItem(store, &item, RvoCommand_ContourSensorProfile, 0, 0),
                  1);
        return item;
    }

    Owned<RvoElementMapIO> store;
};

TEST_F(ProfileDataTest, AUniformProfileLiesAsItsSensorDoes) {
    const z16s heights[] = {none, 100, 90, none, 120};
    const z8u intensity[] = {1, 2, 3, 4, 5};
    const struct {
        z32s reversedX, reversedZ;
        std::vector<z32s> heights;
        std::vector<z16s> mask;
        z8u first;
        z64f begin; // mm
    } cases[] = {{0, 0, {99, 110, 100, 99, 130}, {0, 1, 1, 0, 1}, 1, 2},
                 {1, 0, {130, 99, 100, 110, 99}, {1, 0, 1, 1, 0}, 5, -4},
                 {0, 1, {-131, -110, -100, -131, -130}, {0, 1, 1, 0, 1}, 1, 2}};
    for (const auto& expected : cases) {
        RvoSensorConfig_SetSensorXReversed(config, expected.reversedX, 0);
        RvoSensorConfig_SetSensorZReversed(config, expected.reversedZ, 0);
        RVOElementSurfaceData_SetProfileUniformDataRange(surface, heights, intensity, 5, 0);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformProfileInput(surface, 0), 1);
        EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), expected.heights); // with the offset: 10 counts
        EXPECT_EQ(valuesOf<z16s>(surface->frame().MaskMap), expected.mask);
        EXPECT_EQ(itemsOf<z8u>(surface->frame().IntensityMap)[0], expected.first);
        EXPECT_EQ(RVOElementSurfaceData_Offset(surface, 0).z, 0);
        EXPECT_EQ(RVOElementSurfaceData_Offset(surface, 0).x, expected.begin);
    }
}

TEST_F(ProfileDataTest, KeepsARawProfileAsAnItemWithNormals) {
    zPoint16s profile[9];
    for (z16s i = 0; i < 9; ++i) profile[i] = {z16s(i * 8), z16s(i * 30)}; // 4 mm and 3 mm a step
    profile[5].y = none;
    RVOElementSurfaceData_SetProfileRawDataRange(surface, profile, nullptr, 9, 0);
    RVOElementSurfaceData_UpdateSensorRawProfileInput(surface, 1);
    RvoElementItem* item = profileItem();
    ASSERT_NE(item, nullptr);
    const auto points = itemsOf<RvoProfilePoint>(RvoElementItem_ProfileData(item));
    ASSERT_EQ(points.count, 8);
    EXPECT_FLOAT_EQ(points[7].x, 34);
    EXPECT_FLOAT_EQ(points[7].y, 25);
    EXPECT_FLOAT_EQ(points[0].nx, 0.6f);
    EXPECT_FLOAT_EQ(points[0].ny, -0.8f);
    EXPECT_FLOAT_EQ(points[2].nz, 5);
    EXPECT_EQ(points[4].segment, 0);
    EXPECT_EQ(points[5].segment, 1);
    EXPECT_DOUBLE_EQ(RvoElementItem_Dimension(item).x, 32);
    EXPECT_DOUBLE_EQ(RvoElementItem_Dimension(item).z, 24);
}

// It lies as the sensor's maps do.
TEST_F(ProfileDataTest, TurnsItemsOfReversedSensorsRound) {
    const z16s heights[] = {10, 10, 10, 10, 20, 20, 20};
    for (const bool isReversed : {false, true}) {
        RvoSensorConfig_SetSensorXReversed(config, isReversed, 0);
        RvoSensorConfig_SetSensorZReversed(config, isReversed, 0);
        RVOElementSurfaceData_SetProfileUniformDataRange(surface, heights, nullptr, 7, 0);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformProfileInput(surface, 1), 1);
        const auto points = itemsOf<RvoProfilePoint>(RvoElementItem_ProfileData(profileItem()));
        ASSERT_EQ(points.count, 7);
        EXPECT_FLOAT_EQ(points[0].x, isReversed ? -5 : 2);
        EXPECT_FLOAT_EQ(points[0].y, isReversed ? -3 : 2);
        EXPECT_FLOAT_EQ(points[6].x, isReversed ? -2 : 5);
    }
}

TEST_F(ProfileDataTest, TooFewPointsMakeAProfileButNoItemData) {
    const z16s heights[] = {1, 2, 3, 4, 5};
    RVOElementSurfaceData_SetProfileUniformDataRange(surface, heights, nullptr, 5, 0);
    ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformProfileInput(surface, 1), 1);
    EXPECT_EQ(RVOElementSurfaceData_ImageSizeX(surface), 5);
    EXPECT_EQ(RvoElementItem_ProfileData(profileItem()), nullptr);
}

}
