// Groups and features of jobs with several sensors.
#include "ElementTree/StepsJob.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "InfoManage/Items/RvoElementItem.h"

namespace {

class SeveralSensorsTest : public testing::Test {
protected:
    SeveralSensorsTest() { RvoGlobalParams_SetSensorCount(job.params(), 2); }
    // Returns the first plane.
    RvoElementItem* addPlanes(z32s count, z32s sensor) {
        const z32s first = RvoElement_Count(job);
        job.addPlanes(count, [=](RvoPlaneParams* planes) { RvoPlaneParams_SetSensorIndex(planes, sensor); });
        return RvoElement_FindElemetItemIndex(job, first + (count > 1));
    }

    StepsJob job;
};

TEST_F(SeveralSensorsTest, AGroupMeasuresItsSensor) {
    RvoElementItem* const plane = addPlanes(2, 1);
    ASSERT_EQ(job.scan(job.scale, 0, {1, 1.5}), 1);
    ASSERT_EQ(job.scan(job.scale, 1, {3, 3.2}), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NEAR(RvoElementItem_Coordinate(plane).Z, 3, 0.001);
    EXPECT_NEAR(job.value("Height Difference 2"), 0.2, 0.001);
}

// Whichever one was measured last.
TEST_F(SeveralSensorsTest, EachOneShowsItsMap) {
    for (const z32s sensor : {1, 0}) addPlanes(1, sensor);
    RvoGlobalParams_SetSurfaceOutputTransUsed(job.params(), 1);
    RvoGlobalParams_UpdateSurfaceOutMode(job.params(), 1);
    ASSERT_EQ(job.scan(job.scale, 0, {1}), 1);
    ASSERT_EQ(job.scan(job.scale, 1, {3}), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    for (const z32s sensor : {0, 1}) {
        RVOElementSurfaceData_SetSensorIndex(surface, sensor);
        const Map<z16s> map = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
        ASSERT_TRUE(map);
        EXPECT_NEAR(map.at(9, 9) * RVOElementSurfaceData_OutputScale(surface, 0).z +
                        RVOElementSurfaceData_OutputOffset(surface, 0).z,
                    sensor ? 3 : 1, 0.02);
    }
}

TEST_F(SeveralSensorsTest, HeightDifferencesHaveNamesOfTheirOwn) {
    for (const z32s sensor : {0, 1}) addPlanes(3, sensor);
    for (const char* label :
         {"Height Difference 1", "Height Difference 2", "Height Difference 3", "Height Difference 4"})
        EXPECT_TRUE(job.feature(label)) << label;
}

// The second sensor sits 10 mm higher, leans by 5 degrees, and sees a face that is parallel to that of the
// first.
TEST_F(SeveralSensorsTest, FeaturesKnowWhereTheSensorsStand) {
    const RvoCoordinate pose{.Z = 10, .A = 5};
    const zPoint3d64f up = vectorToInner(RvoGeomCommon_Transform3d(pose), {0, 0, 1});
    RvoElementItem *const first = addPlanes(1, 0), *const second = addPlanes(1, 1);
    RvoElemFeature* const distance = job.addFeatureOver({first, second}, RvoFeatureType_PlaneToPlane);
    RvoElemFeature* const angle = job.addFeatureOver({first, second}, RvoFeatureType_PlanePlaneAngle);
    ASSERT_EQ(job.scanForm([](z64f, z64f) { return 0; }, 0, 0), 1);
    ASSERT_EQ(job.scanForm([=](z64f x, z64f y) { return (2 - up.x * x - up.y * y) / up.z; }, 0, 1), 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    RVOElementSurfaceData_SetSensorCoordinate(surface, pose);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NEAR(RvoElemFeature_Value(distance), 12, 0.001);
    EXPECT_LT(RvoElemFeature_Value(angle), 0.001);
}

// Nothing is measured on the scan before, or on that of another sensor.
TEST_F(SeveralSensorsTest, ASensorThatSeesNothingDoesNotKeepTheOthersFromTheirScans) {
    RvoElementItem* const first = addPlanes(1, 0);
    RvoElementItem* const second = addPlanes(1, 1);
    ASSERT_EQ(job.scan(job.scale, 0, {1}), 1);
    ASSERT_EQ(job.scan(job.scale, 1, {3}), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    ASSERT_TRUE(RvoElementItem_IsMeasured(first));
    EXPECT_NEAR(RvoElementItem_Coordinate(second).Z, 3, 0.001);

    std::ranges::fill(job.heights(0), z16s(-32768));
    EXPECT_EQ(job.scan(job.scale, 1, {4}), zFailure_NoInput);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(first));
    ASSERT_TRUE(RvoElementItem_IsMeasured(second));
    EXPECT_NEAR(RvoElementItem_Coordinate(second).Z, 4, 0.001);

    RVOElementSurfaceData_SetUniformSurfaceInput(RvoElement_SurfaceData(job), nullptr, nullptr, 0, 0, 1);
    ASSERT_EQ(job.scan(job.scale, 0, {2}), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NEAR(RvoElementItem_Coordinate(first).Z, 2, 0.001);
    EXPECT_FALSE(RvoElementItem_IsMeasured(second)) << "unplugged";

    RvoGlobalParams_SetSensorCount(job.params(), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_TRUE(RvoElementItem_IsMeasured(first));
    EXPECT_FALSE(RvoElementItem_IsMeasured(second)) << "not there";
}

}
