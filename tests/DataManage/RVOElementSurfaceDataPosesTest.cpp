#include "SurfaceFixture.h"

namespace {

class SurfacePosesTest : public SurfaceFixture {};

// The whole way of a point from the sensor to the common frame: the affine correction, the rigid coordinate,
// the pose.
TEST_F(SurfacePosesTest, SensorCoordinateAndAffineMatrixMakeUpTheConfiguredChain) {
    useSensors(2);
    const RvoCoordinate affine = {.A = 4, .B = -7, .C = 2},
                        rigid = {.X = 1, .Y = 2, .Z = 3, .A = 20, .B = 30};
    const RvoCoordinate pose = {.X = -40, .Y = 5, .Z = 60, .A = 80, .B = 10, .C = 15};
    RvoSensorConfig_SetSensorCoordinate(config, 1, affine);
    RvoSensorConfig_SetSensorRigidCoordinate(config, 1, rigid);
    RvoSensorConfig_SetSensorPoseCoordinate(config, 1, pose);
    ASSERT_EQ(RVOElementSurfaceData_InitSensorCoordinate(surface), 1);

    const zPoint3d64f point = {3, 11, -5};
    const RvoTransform3D placed =
        RvoGeomCommon_Transform3d(RVOElementSurfaceData_SensorCoordinate(surface, 1));
    const zPoint3d64f got = pointToOuter(placed, pointToOuter(surface->sensors[1].AffineMatrix, point));
    const zPoint3d64f expected =
        pointToOuter(RvoGeomCommon_Transform3d(pose),
                     pointToOuter(RvoGeomCommon_Transform3d(rigid),
                                  pointToOuter(RvoGeomCommon_SetAffineMatrix(affine), point)));
    EXPECT_NEAR(got.x, expected.x, 1e-9);
    EXPECT_NEAR(got.y, expected.y, 1e-9);
    EXPECT_NEAR(got.z, expected.z, 1e-9);
}

TEST_F(SurfacePosesTest, ANewPoseKeepsItsRotationOnly) {
    useSensors(2);
    RvoSensorConfig_SetSensorRigidCoordinate(config, 1, {.X = 9, .A = 9});
    const RvoTransform3D pose =
        RvoGeomCommon_Transform3d({.X = 1, .Y = 2, .Z = 3, .A = 30, .B = 40, .C = 50});
    ASSERT_EQ(RVOElementSurfaceData_UpdateSensorPose(surface, pose, 1), 1);
    const RvoCoordinate stored = RvoSensorConfig_SensorPoseCoordinate(config, 1);
    EXPECT_EQ(stored.X, 0);
    EXPECT_EQ(stored.Z, 0);
    EXPECT_NEAR(stored.A, 30, 1e-9);
    EXPECT_EQ(RvoSensorConfig_SensorRigidCoordinate(config, 1).A, 0);
}

TEST_F(SurfacePosesTest, MirrorsTheMapsOfEveryFrame) {
    RvoGlobalParams_SetFrameCount(params, 2, 2, 0);
    RVOElementSurfaceData_SetFrameIndex(surface, 1);
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(3, 3));
    Owned<zArray2> mask(numberedMap<z16s>(3, 3));
    itemsOf<z16s>(mask.get())[8] = 0;
    RVOElementSurfaceData_SetMaskMap(surface, mask.release());
    RVOElementSurfaceData_SetIntensityMap(surface, numberedMap<z8u>(3, 3));
    RVOElementSurfaceData_SetNormalMap(surface, numberedMap<z16s>(3, 3));
    RVOElementSurfaceData_SetScale(surface, {0.5, 0.5, 0.1});
    RVOElementSurfaceData_SetOffset(surface, {4, 0, 0});

    ASSERT_EQ(RVOElementSurfaceData_ChangeSensorReverse(surface, 59, 0), 1); // x
    EXPECT_TRUE(RvoSensorConfig_SensorXReversed(config, 0));
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap), (std::vector<z32s>{3, 2, 1, 6, 5, 4, 9, 8, 7}));
    EXPECT_EQ(valuesOf<z16s>(surface->frame().MaskMap), (std::vector<z16s>{3, 2, 1, 6, 5, 4, 0, 8, 7}));
    EXPECT_EQ(surface->frame().NormalMap.get(), nullptr);
    EXPECT_EQ(surface->frame().Offset.x, -(4 + 2 * 0.5));                    // where the next scan will lie
    ASSERT_EQ(RVOElementSurfaceData_ChangeSensorReverse(surface, 53, 0), 1); // y
    EXPECT_TRUE(RvoSensorConfig_SensorYReversed(config, 0));
    EXPECT_EQ(valuesOf<z8u>(surface->frame().IntensityMap), (std::vector<z8u>{9, 8, 7, 6, 5, 4, 3, 2, 1}));
    ASSERT_EQ(RVOElementSurfaceData_ChangeSensorReverse(surface, 60, 0), 1); // z, where the mask is valid
    EXPECT_EQ(valuesOf<z32s>(surface->frame().HeightMap),
              (std::vector<z32s>{9, -8, -7, -6, -5, -4, -3, -2, -1}));
    RVOElementSurfaceData_ReverseHeightmaps(surface, 61, 0);
    EXPECT_EQ(itemsOf<z32s>(surface->frame().HeightMap)[0], 9);
}

TEST_F(SurfacePosesTest, RecordsBorrowFramesAndOwnCopiesOfOutputs) {
    useSensors(2);
    RVOElementSurfaceData_SetSurfaceOutCount(surface, 2);
    Owned<zArray2> output(numberedMap<z16s>(2, 3, -2));
    itemsOf<z16s>(output.get())[4] = -32768;
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, output.release(), 1);
    RVOElementSurfaceData_SetOutputOffset(surface, {7, 8, 9}, 1);
    RVOElementSurfaceData_SetFrameIndex(surface, 5);
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(2, 3));

    RvoSensorFrameBaseParams record;
    for (const z32s nothing : {0, -1, -3, INT32_MIN}) { // no map, or no slot
        ASSERT_EQ(RVOElementSurfaceData_CreateOutputBaseParams(surface, &record, 0, nothing), 1);
        EXPECT_EQ(record.height, nullptr) << nothing;
    }
    for (z32s twice = 0; twice < 2; ++twice)
        ASSERT_EQ(RVOElementSurfaceData_CreateOutputBaseParams(surface, &record, 0, -2), 1);
    EXPECT_EQ(valuesOf<z32s>(record.height), (std::vector<z32s>{-2, -1, 0, 1, -32768, 3}));
    EXPECT_EQ(valuesOf<z16s>(record.mask), (std::vector<z16s>{1, 1, 1, 1, 0, 1}));
    EXPECT_EQ(record.offset.y, 8);

    ASSERT_EQ(RVOElementSurfaceData_GetSensorFrameBaseParams(surface, &record, 2, 0), 1);
    EXPECT_TRUE(record.ownsMaps) << "there is no such sensor";
    ASSERT_EQ(RVOElementSurfaceData_GetSensorFrameBaseParams(surface, &record, 0, 205), 1);
    EXPECT_EQ(record.frameIndex, 5);
    EXPECT_EQ(record.height, surface->frame().HeightMap.get());
    EXPECT_FALSE(record.ownsMaps);
}

}
