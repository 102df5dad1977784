#include "SurfaceFixture.h"

#include "DataManage/RvoMultiSurfaceResample.x.h"
#include "InfoManage/Items/RvoElementItem.h"

namespace {

TEST_F(SurfaceFixture, PreparesTheMapsOfAMovedSensor) {
    Owned<RvoMultiSurfaceResample> tool;
    Owned<RvoElementItem> item;
    ASSERT_EQ(RvoMultiSurfaceResample_Construct(tool.out(), nullptr), 1);
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    useSensors(2);
    RvoGlobalParams_SetFrameCount(params, 2, 100, 1);
    RvoSensorConfig_SetSensorXRangeMax(config, 100, 1);
    RvoSensorConfig_SetSensorXRange(config, 40, 1);
    RvoSensorConfig_SetSensorXResolution(config, 0.05, 1);
    RvoSensorConfig_SetFrameProfileCount(config, 1, 25);
    EXPECT_EQ(RvoMultiSurfaceResample_Run(tool, item, 1, 1), 0) << "no surface data";
    RvoElementItem_SetSurface(item, surface);
    EXPECT_EQ(RvoMultiSurfaceResample_Run(tool, item, 1, 1), 0) << "no axis moves";
    EXPECT_EQ(RvoGlobalParams_HasErrorMessage(params), 3);

    RvoSensorConfig_SetAxisUsed(config, 2, 1);
    RvoSensorConfig_SetFrameProfileEndPosition(config, 1, 2, 30);
    ASSERT_EQ(RvoMultiSurfaceResample_Run(tool, item, 1, 1), 1);
    EXPECT_EQ(mapOf<z32s>(tool->HeightMap).columns, 800);
    EXPECT_EQ(mapOf<z8u>(tool->IntensityMap).rows, 25);
    EXPECT_EQ(RvoMultiSurfaceResample_Run(tool, nullptr, 1, 1), 0);
    EXPECT_TRUE(tool->MaskMap) << "nothing has been touched";
    EXPECT_EQ(RvoMultiSurfaceResample_Run(tool, item, 2, 1), 0);

    RvoMultiSurfaceResample_SetRawDataUsed(tool, 0);
    ASSERT_EQ(RvoMultiSurfaceResample_Run(tool, item, 1, 1), 1);
    EXPECT_FALSE(tool->HeightMap);
}

}
