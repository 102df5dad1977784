#include "SurfaceFixture.h"

#include <cmath>

namespace {

class SurfaceDataTest : public SurfaceFixture {};

TEST_F(SurfaceDataTest, SelectsOnlySensorsAndFramesThatExist) {
    useSensors(3);
    const z32s sensors[][2] = {{-5, 0}, {1, 1}, {2, 2}, {7, 2}};
    for (const auto& [given, selected] : sensors) {
        RVOElementSurfaceData_SetSensorIndex(surface, given);
        EXPECT_EQ(RVOElementSurfaceData_SensorIndex(surface), selected) << given;
    }
    const z32s frames[][2] = {{99, 99}, {100, 0}, {257, 57}, {-1, 99}, {INT32_MIN, 52}};
    for (const auto& [given, selected] : frames) {
        RVOElementSurfaceData_SetFrameIndex(surface, given);
        EXPECT_EQ(RVOElementSurfaceData_FrameIndex(surface), selected) << given;
    }
    RvoGlobalParams_SetActualSensorCount(params, 1000); // as a damaged input may say
    RVOElementSurfaceData_SetSensorIndex(surface, 999);
    EXPECT_EQ(RVOElementSurfaceData_SensorIndex(surface), 15);
    RVOElementSurfaceData_SetGlobalParams(surface, nullptr);
    RVOElementSurfaceData_SetSensorIndex(surface, 4);
    EXPECT_EQ(RVOElementSurfaceData_SensorIndex(surface), 0);
}

TEST_F(SurfaceDataTest, StartsWithNamedFrames) {
    useSensors(16);
    RVOElementSurfaceData_SetSensorIndex(surface, 15);
    RVOElementSurfaceData_SetFrameIndex(surface, 99);
    EXPECT_STREQ(RVOElementSurfaceData_Label(surface), "Frame 100");
    EXPECT_EQ(surface->frame().ActiveSensorIndex, 15);
}

TEST_F(SurfaceDataTest, NewHeightsDropWhatBelongedToTheOldOnes) {
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(3, 5));
    EXPECT_FALSE(RVOElementSurfaceData_WorkingDataExists(surface));
    RVOElementSurfaceData_SetMaskMap(surface, numberedMap<z16s>(3, 5));
    EXPECT_TRUE(RVOElementSurfaceData_WorkingDataExists(surface));
    EXPECT_EQ(RVOElementSurfaceData_ImageSizeX(surface), 5);
    EXPECT_EQ(RVOElementSurfaceData_ImageSizeY(surface), 3);
    RVOElementSurfaceData_SetNormalMap(surface, numberedMap<z16s>(3, 5));
    RVOElementSurfaceData_SetIntensityMap(surface, numberedMap<z8u>(3, 5));

    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(3, 5));
    EXPECT_EQ(RVOElementSurfaceData_NormalMap(surface), nullptr);
    EXPECT_TRUE(RVOElementSurfaceData_hasIntensityMap(surface));
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(5, 3));
    EXPECT_FALSE(RVOElementSurfaceData_hasIntensityMap(surface)) << "tools read it with the heights' size";
    RVOElementSurfaceData_SetHeightMap(surface, nullptr);
    EXPECT_FALSE(RVOElementSurfaceData_WorkingDataExists(surface));
}

TEST_F(SurfaceDataTest, DestroysWhatItOwnsAndNothingElse) {
    useSensors(2);
    Watched height(numberedMap<z32s>(2, 3)), taken(numberedMap<z32s>(2, 3)), output(numberedMap<z16s>(2, 3));
    Watched other(numberedMap<z16s>(2, 3)), arrayed(numberedMap<z16s>(2, 3)), mesh(numberedMap<z16s>(1, 1));
    Watched lent(numberedMap<z16s>(1, 1)), image(numberedMap<z16s>(1, 1));

    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, other.as<zArray2>(), 9);
    RVOElementSurfaceData_SetOutputExists(surface, 1, 9);
    RVOElementSurfaceData_SetSensorIndex(surface, 0);
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, output.as<zArray2>(), 0);
    RVOElementSurfaceData_SetOutputExists(surface, 1, 0);
    RVOElementSurfaceData_SetHeightMap(surface, taken.as<zArray2>());
    RVOElementSurfaceData_ResetHeightMap(surface); // the caller has it again
    RVOElementSurfaceData_SetHeightMap(surface, height.as<zArray2>());
    RVOElementSurfaceData_SetHeightMap(surface, height.as<zArray2>()); // the same map again
    EXPECT_FALSE(height.isDestroyed());
    RvoArrayedDataItem item;
    item.data = arrayed.as<zArray2>();
    ASSERT_EQ(RVOElementSurfaceData_AddArrayedDataItem(surface, &item), 1);
    EXPECT_EQ(item.data, nullptr);
    RVOElementSurfaceData_SetBcdFile(surface, mesh.as<RvoGeomBcd>(), 1);
    RVOElementSurfaceData_SetTemplateBcdFile(surface, lent.as<RvoGeomBcd>(), 0);
    RVOElementSurfaceData_SetCameraOutputImage(surface, image.as<zImage>(), 7, 1);

    RVOElementSurfaceData_Clean(surface, 0);
    EXPECT_TRUE(height.isDestroyed() && output.isDestroyed() && arrayed.isDestroyed() && image.isDestroyed());
    EXPECT_FALSE(other.isDestroyed() || mesh.isDestroyed());
    EXPECT_FALSE(RVOElementSurfaceData_OutputExists(surface, 0));
    RVOElementSurfaceData_Clean(surface, 1);
    EXPECT_TRUE(other.isDestroyed());
    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    EXPECT_TRUE(RVOElementSurfaceData_OutputExists(surface, 9));

    // The measured mesh becomes the template, and the element takes it over from there.
    ASSERT_EQ(RVOElementSurfaceData_DefineTemplateBcdFile(surface), 1);
    EXPECT_EQ(RVOElementSurfaceData_DefineTemplateBcdFile(surface), 0);
    EXPECT_EQ(RVOElementSurfaceData_TemplateBcdFile(surface), mesh.as<RvoGeomBcd>());
    RVOElementSurfaceData_SetBcdFile(surface, lent.as<RvoGeomBcd>(), 1);
    EXPECT_EQ(RVOElementSurfaceData_ResetBcdFile(surface, 0), lent.as<RvoGeomBcd>());
    surface.reset();
    EXPECT_TRUE(mesh.isDestroyed());
    EXPECT_FALSE(lent.isDestroyed() || taken.isDestroyed());
    xzObject_DestroyImpl(lent.as<zObject>());
    xzObject_DestroyImpl(taken.as<zObject>());
}

TEST_F(SurfaceDataTest, KeepsOutputsOnlyInSlotsThatExist) {
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 20);
    Watched map(numberedMap<z16s>(4, 6)), refused(numberedMap<z16s>(4, 6));
    RVOElementSurfaceData_SetIntensityOutputMap(surface, numberedMap<z8u>(2, 2), 3);
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, map.as<zArray2>(), 3);
    EXPECT_EQ(RVOElementSurfaceData_IntensityOutputMap(surface, 3), nullptr) << "it had another size";
    EXPECT_EQ(surface->sensor().OutputSizeX, 6);
    EXPECT_EQ(surface->sensor().OutputSizeY, 4);
    for (const z32s slot : {-1, 10, 1000}) {
        RVOElementSurfaceData_SetSurfaceOutputMap(surface, refused.as<zArray2>(), slot);
        RVOElementSurfaceData_SetOutputScale(surface, {9, 9, 9}, slot);
        RVOElementSurfaceData_SetSurfaceOutputStart(surface, 5, slot, 0);
        RVOElementSurfaceData_SetSurfaceOutputStart(surface, 5, 0, slot < 0 ? slot : slot + 6);
        EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputMap(surface, slot), nullptr);
        EXPECT_EQ(RVOElementSurfaceData_OutputScale(surface, slot).x, 0);
    }
    xzObject_DestroyImpl(refused.as<zObject>());
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputFrameCount(surface, 0), 0);

    for (z32s part = 0; part < 4; ++part)
        RVOElementSurfaceData_SetSurfaceOutputStart(surface, part * 7, 3, part);
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputStart(surface, 3, 3), 21);
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputStart(surface, 3, 4), 0);
    RVOElementSurfaceData_SetSurfaceOutputStart(surface, 1, 3, 0);
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputFrameCount(surface, 3), 1);
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 3);
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutputMap(surface, 3), nullptr) << "it isn't in use";
}

TEST_F(SurfaceDataTest, IgnoresResampleRatesOutOfRange) {
    for (const z64f rate : {5.0, 0.2, 0.19, 5.01, std::nan("")})
        EXPECT_EQ(RVOElementSurfaceData_SetWorkingResampleRate(surface, rate), 1);
    EXPECT_EQ(RVOElementSurfaceData_WorkingResampleRate(surface), 0.2);
}

TEST_F(SurfaceDataTest, AssignsSettingsButNoMapsOrLinks) {
    useSensors(4);
    Owned<RVOElementSurfaceData> copy;
    ASSERT_EQ(RVOElementSurfaceData_Construct(copy.out(), nullptr), 1);
    RVOElementSurfaceData_SetSensorIndex(surface, 2);
    RVOElementSurfaceData_SetFrameIndex(surface, 3);
    RVOElementSurfaceData_SetScale(surface, {1, 2, 3});
    RVOElementSurfaceData_SetOutputOffset(surface, {4, 5, 6}, 9);
    RVOElementSurfaceData_SetSurfaceOutMode(surface, 4, 8);
    RVOElementSurfaceData_SetLabel(surface, "other");
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(2, 3));
    ASSERT_EQ(RVOElementSurfaceData_Assign(copy, surface), 1);
    EXPECT_EQ(copy->SensorIndex, 2);
    EXPECT_EQ(copy->FrameIndex, 0);
    EXPECT_EQ(copy->sensors[2].frames[3].Scale.y, 2);
    EXPECT_EQ(copy->sensors[2].slots[9].Offset.z, 6);
    EXPECT_EQ(RVOElementSurfaceData_SurfaceOutMode(copy, 8), 4);
    EXPECT_STREQ(copy->sensors[2].frames[3].Label, "Frame 4");
    EXPECT_EQ(copy->sensors[2].frames[3].HeightMap.get(), nullptr);
    EXPECT_EQ(RVOElementSurfaceData_GlobalParams(copy), nullptr);
}

// ---- cameras

TEST_F(SurfaceDataTest, DescribesCameraImagesThatItDoesNotOwn) {
    z8u pixels[304 * 2] = {};
    Owned<zImage> image;
    ASSERT_EQ(zImage_Wrap(image.out(), zBytes_GetType(3), 100, 2, 304, pixels, nullptr), 1);
    ASSERT_EQ(RVOElementSurfaceData_SetCameraImage(surface, image, 3, 5), 1);
    EXPECT_EQ(RVOElementSurfaceData_CameraPaddingSize(surface, 3), 4u);
    EXPECT_EQ(RVOElementSurfaceData_CameraImageBuffer(surface, 3, 5), pixels);
    EXPECT_EQ(RVOElementSurfaceData_CameraCount(surface), 4);
    EXPECT_EQ(RVOElementSurfaceData_CameraFrameCount(surface), 6);
    EXPECT_EQ(RVOElementSurfaceData_SetCameraImage(surface, image, 8, 0), 0);
    EXPECT_EQ(RVOElementSurfaceData_SetCameraImage(surface, image, 0, 100), 0);
    EXPECT_EQ(RVOElementSurfaceData_CameraImage(surface, 3, -1), nullptr);
}

}
