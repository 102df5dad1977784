#include "Library.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <cmath>

namespace {

class SensorModelTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1); }

    Items<zPoint32f> vertices(z32s s) {
        return itemsOf<zPoint32f>(RvoSensorConfig_SensorContourVertex(config, s));
    }
    Items<RvoHousingFacet> facets(z32s s) {
        return itemsOf<RvoHousingFacet>(RvoSensorConfig_SensorContourFacet(config, s));
    }

    Owned<RvoSensorConfig> config;
};

TEST_F(SensorModelTest, EveryModelHasAFieldAndAHousingThatItsTrianglesCover) {
    for (z32s model = 1; model <= 44; ++model) {
        const z32s number = RvoGeomCommon_SensorType(model);
        ASSERT_EQ(RvoSensorConfig_SetSensorMode(config, 5, model), 1);
        EXPECT_EQ(RvoSensorConfig_SensorMode(config, 5), model);
        EXPECT_EQ(RvoSensorConfig_SensorType(config, 5), number);
        EXPECT_GT(RvoSensorConfig_SensorXRangeMin(config, 5), 0) << number;
        EXPECT_GE(RvoSensorConfig_SensorXRangeMax(config, 5), RvoSensorConfig_SensorXRangeMin(config, 5))
            << number;

        const Items<zPoint32f> p = vertices(5);
        ASSERT_GE(p.count, 4) << number;
        ASSERT_EQ(facets(5).count, p.count - 2) << number;
        const auto cross = [&](z64s a, z64s b, z64s c) {
            return (z64f(p[b].x) - p[a].x) * (z64f(p[c].y) - p[a].y) -
                   (z64f(p[c].x) - p[a].x) * (z64f(p[b].y) - p[a].y);
        };
        z64f outline = 0, covered = 0;
        for (z64s i = 1; i + 1 < p.count; ++i) outline += cross(0, i, i + 1);
        for (const RvoHousingFacet& facet : facets(5)) {
            EXPECT_GT(cross(facet.a, facet.b, facet.c), 0) << number;
            covered += cross(facet.a, facet.b, facet.c);
        }
        EXPECT_NEAR(covered, outline, 1e-2) << number;
    }
}

TEST_F(SensorModelTest, CamerasAndProjectorLieWhereTheModelHasThem) {
    struct Expected {
        z32s number;
        z64f laserPlane, profileRange, cameraY, cameraZ, projectorZ;
        z32s cameras, width;
    };
    const Expected all[] = {{2701, 33, 70 / 3.0, 0, 52.5, 52.5, 1, 1280},
                            {2716, 20, 10, -33.456, 11.793, 22, 1, 1280},
                            {2721, 40, 4390 / 3.0, 177.5, 1123.75, 1112.5, 1, 1280},
                            {2725, 12, 30, -39, 69.25, 30.25, 1, 1280},
                            {2733, 12, 350, -34.5, 578.5, 575.5, 1, 1920},
                            {5701, 31, 4.3, 0, 64.55, 64.55, 2, 2048},
                            {1, 95, 89, 0, 219, 219, 1, 1728}};
    z32s s = 0;
    for (const Expected& model : all) {
        RvoSensorConfig_SetSensorType(config, model.number, s);
        EXPECT_EQ(RvoSensorConfig_SensorLaserPlaneX(config, s), model.laserPlane) << model.number;
        EXPECT_NEAR(RvoSensorConfig_SensorProfileRangeX(config, s), model.profileRange, 1e-12)
            << model.number;
        for (const z32s camera : {0, 1}) {
            EXPECT_EQ(RvoSensorConfig_SensorCameraCoord(config, s, camera).Y, model.cameraY) << model.number;
            EXPECT_EQ(RvoSensorConfig_SensorCameraCoord(config, s, camera).Z, model.cameraZ) << model.number;
        }
        EXPECT_EQ(RvoSensorConfig_SensorProjectorCoord(config, s).Z, model.projectorZ) << model.number;
        EXPECT_EQ(RvoSensorConfig_SensorCameraCount(config, s), model.cameras) << model.number;
        EXPECT_EQ(RvoSensorConfig_SensorCameraSizeX(config, s), model.width) << model.number;
        ++s;
    }
}

TEST_F(SensorModelTest, WhatAModelDoesntSetStaysFromTheOneBefore) {
    RvoSensorConfig_SetSensorType(config, 2724, 0);
    RvoSensorConfig_SetSensorProjectorCoord(config, {0, 0, 0, 1, 2, 3}, 0);
    RvoSensorConfig_SetSensorCameraCoord(config, {9, 9, 9, 4, 5, 6, 1}, 0, 0);
    RvoSensorConfig_SetSensorType(config, 2722, 0);
    EXPECT_EQ(RvoSensorConfig_SensorCameraSizeX(config, 0), 1920);
    EXPECT_EQ(RvoSensorConfig_SensorProjectorCoord(config, 0).C, 3);
    EXPECT_EQ(RvoSensorConfig_SensorCameraCoord(config, 0, 1).B, 5);
    EXPECT_EQ(RvoSensorConfig_SensorCameraCoord(config, 0, 1).X, 0);
    RvoSensorConfig_SetSensorType(config, 2701, 0);
    EXPECT_EQ(RvoSensorConfig_SensorProjectorCoord(config, 0).C, 0);
    EXPECT_EQ(RvoSensorConfig_SensorCameraCoord(config, 0, 1).B, 0);

    for (const z32s unknown : {0, 9999}) {
        RvoSensorConfig_SetSensorType(config, 2707, 0);
        EXPECT_EQ(RvoSensorConfig_SetSensorType(config, unknown, 0), 1);
        EXPECT_EQ(RvoSensorConfig_SensorMode(config, 0), 0);
        EXPECT_EQ(RvoSensorConfig_SensorType(config, 0), 2707);
        EXPECT_EQ(RvoSensorConfig_SensorXRangeMax(config, 0), 1260);
        EXPECT_EQ(vertices(0).count, 7);
    }
}

TEST_F(SensorModelTest, AnExternalSensorStaysOneWhenItsOutlineIsAskedFor) {
    RvoSensorConfig_SetSensorMode(config, 2, 60);
    EXPECT_EQ(RvoSensorConfig_SensorMode(config, 2), 45);
    EXPECT_EQ(RvoSensorConfig_SensorType(config, 2), 0);

    // A configuration that was read from a file has no outlines yet.
    Owned<RvoSensorConfig> read;
    ASSERT_EQ(RvoSensorConfig_Construct(read.out(), nullptr), 1);
    EXPECT_EQ(RvoSensorConfig_SensorContourExists(read, 2), 0);
    zMemCopy(RvoSensorConfig_Params(read), RvoSensorConfig_Params(config), 93216);
    EXPECT_EQ(RvoSensorConfig_SensorContourVertex(read, 2), nullptr);
    EXPECT_EQ(RvoSensorConfig_SensorContourExists(read, 2), 1);
    EXPECT_EQ(RvoSensorConfig_SensorMode(read, 2), 45);
    EXPECT_EQ(zArrayList_Count(RvoSensorConfig_SensorContourVertex(read, 2)), 0);
}

}
