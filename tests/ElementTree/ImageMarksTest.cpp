// Marks in a camera's image, through the run of a job.
#include "Library.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "Job.h"
#include "MeasureFeature/RvoElemFeature.h"
#include "MeasureMarks/RvoMark.h"
#include "Platform/zImage.h"
#include "Utilities/RvoCommand.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64s width = 400, height = 300;
struct Disc {
    z64f x, y, radius;
};
constexpr Disc discs[] = {{80, 90, 12}, {300, 70, 16}, {200, 210, 14}};

class ImageMarksTest : public testing::Test {
protected:
    void SetUp() override {
        for (z64s y = 0; y < height; ++y)
            for (z64s x = 0; x < width; ++x) {
                z64f share = 0;
                for (const Disc& disc : discs)
                    share += std::clamp(disc.radius + 0.5 - std::hypot(z64f(x) - disc.x, z64f(y) - disc.y),
                                        0.0, 1.0);
                pixels[z64u(y * width + x)] = char(30 + 170 * share);
            }
        ASSERT_EQ(RVOElementSurfaceData_SetCameraImageBuffer(RvoElement_SurfaceData(job), pixels.data(),
                                                             width, height, zPixelFormat_Grey8, 0, 0, 0, 0),
                  1);
    }
    Job job;
    std::string pixels = std::string(width * height, '\0');
};

TEST_F(ImageMarksTest, ListsTheMarksInTheWantedOrder) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_MarkerDetection);
    RvoElementItem_SetSensitivity1(item, 3); // the largest first
    RvoElemFeature* const count = job.addFeature(item, RvoFeatureType_Count);
    RvoElemFeature* const radius = job.addFeature(item, RvoFeatureType_Radius);
    RvoElemFeature_SetUseStatus(count, 1);
    RvoElemFeature_SetUseStatus(radius, 1);
    RvoElemFeature_SetUseArrayedValues(radius, 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_TRUE(RvoElementItem_IsMeasured(item));
    const Items<RvoMark> marks = itemsOf<RvoMark>(RvoElementItem_ExtraParams(item));
    ASSERT_EQ(marks.count, 3);
    constexpr z32s order[] = {1, 2, 0};
    for (z32s i = 0; i < 3; ++i) {
        EXPECT_NEAR(marks[i].markX, discs[order[i]].x, 0.05);
        EXPECT_NEAR(marks[i].markY, discs[order[i]].y, 0.05);
    }
    EXPECT_EQ(RvoElemFeature_Value(count), 3);
    EXPECT_EQ(zArrayList_Count(RvoElemFeature_ValueList(radius)), 3);
}

}
