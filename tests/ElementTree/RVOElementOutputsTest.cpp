#include "ElementTree/Job.h"

#include "DataManage/RVOElementSurfaceData.h"

namespace {

TEST(ElementOutputsTest, FindsThePointCloud) {
    Job job;
    RvoGlobalParams_SetSurfaceOutputDiffUsed(job.params(), 1);
    RvoGlobalParams_SetPointCloudOutputUsed(job.params(), 1);
    RvoGlobalParams_UpdateSurfaceOutMode(job.params(), 1);
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    zPoint3d64f scale = {}, offset = {};
    EXPECT_EQ(RvoElement_OutputPointCloud(job, &scale, &offset), nullptr);

    zArray2 *heights = nullptr, *cloud = nullptr;
    ASSERT_EQ(zArray2_Construct(&heights, xxz16s_type, 4, 5, nullptr), 1);
    ASSERT_EQ(zArray2_Construct(&cloud, xxzPoint3d16s_type, 4, 5, nullptr), 1);
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, heights, 0);
    RVOElementSurfaceData_SetSurfaceOutputMap(surface, cloud, 1);
    RVOElementSurfaceData_SetOutputScale(surface, {1, 2, 3}, 1);
    RVOElementSurfaceData_SetOutputOffset(surface, {4, 5, 6}, 1);
    EXPECT_EQ(RvoElement_OutputPointCloud(job, &scale, &offset), cloud);
    EXPECT_EQ(scale.y, 2);
    EXPECT_EQ(offset.z, 6);
    EXPECT_EQ(RvoElement_SurfaceOutputMap(job, 0), heights);
    EXPECT_EQ(RvoElement_SurfaceOutMode(job), RvoSurfaceOutputType_Difference);
}

TEST(ElementOutputsTest, AllFramesMustBeCorrected) {
    Job job;
    RvoElement_SetSensorCount(job, 2, 2, 1);
    RvoGlobalParams_SetFrameCount(job.params(), 2, 2, 1);
    RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
    for (const z32s sensor : {0, 1})
        for (const z32s frame : {0, 1}) {
            EXPECT_FALSE(RvoElement_IsAffineCorrected(job));
            RVOElementSurfaceData_SetSensorIndex(surface, sensor);
            RVOElementSurfaceData_SetFrameIndex(surface, frame);
            RVOElementSurfaceData_SetAffineCorrectionStatus(surface, 1);
        }
    EXPECT_TRUE(RvoElement_IsAffineCorrected(job));
}

}
