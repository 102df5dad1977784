// Contours on height maps, as a host measures them.
#include "ElementTree/StepsJob.h"

#include "InfoManage/ToolParams/RvoContourParams.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

namespace {

class ContourItems : public testing::Test {
protected:
    // Returns the members of the group, or the single item.
    std::vector<RvoElementItem*> addContours(z32s command, z32s count, z32s harmonics = 0) {
        Owned<RvoContourParams> params;
        EXPECT_EQ(RvoContourParams_Construct(params.out(), nullptr), 1);
        RvoContourParams_SetCommand(params, command);
        RvoContourParams_SetCount(params, count, count);
        RvoContourParams_SetExtraCount(params, harmonics);
        EXPECT_EQ(RvoElement_AddElementContourGroup(job, nullptr, nullptr, nullptr, params, 0), 1);
        std::vector<RvoElementItem*> items;
        for (z32s i = 0; i < RvoElement_Count(job); ++i) {
            RvoElementItem* const item = RvoElement_FindElemetItemIndex(job, i);
            if (RvoElementItem_Command(item) == command) items.push_back(item);
        }
        return items;
    }
    // An oval plate with a nose, on nothing.
    zResult scanPlate(z64f x0, z64f y0, z64f turn) {
        return job.scanForm(
            [=](z64f x, z64f y) {
                constexpr z64f nothing = -32.768;
                const z64f angle = std::atan2(y - y0, x - x0) - turn * radiansPerDegree;
                const z64f edge = 3 * (1 + 0.1 * std::cos(2 * angle) + 0.05 * std::cos(3 * angle));
                return std::hypot(x - x0, y - y0) < edge ? 1.0 : nothing;
            },
            0);
    }

    StepsJob job;
};

TEST_F(ContourItems, AreAlignedWithTheTemplate) {
    const std::vector<RvoElementItem*> contours = addContours(RvoCommand_ContourBand, 2, 8);
    ASSERT_EQ(contours.size(), 2u);
    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_CreateTemplate, 1); // create a template
    ASSERT_EQ(scanPlate(6, 4, 0), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1); // refer to it
    ASSERT_EQ(scanPlate(5, 3.7, 30), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    for (RvoElementItem* contour : contours) {
        ASSERT_TRUE(RvoElementItem_IsMeasured(contour));
        const RvoCoordinate found = RvoElementItem_Coordinate(contour);
        EXPECT_NEAR(found.X, 5, 0.002);
        EXPECT_NEAR(found.Y, 3.7, 0.002);
        EXPECT_NEAR(found.Z, 1, 0.001);
        EXPECT_NEAR(found.C, 30, 0.05);
    }
}

TEST_F(ContourItems, FindARoofOnAPlane) {
    job.addPlanes(1);
    RvoElementItem* const plane = RvoElement_FindElemetItemIndex(job, 0);
    RvoElementItem* const roof = addContours(RvoCommand_ContourRoof, 1).front();
    ASSERT_EQ(RvoElementItem_AddChildItem(roof, plane), 1); // behind the regions
    RvoElementItem_SetLowThreshold(roof, 0.1);
    ASSERT_EQ(
        job.scanForm([](z64f x, z64f y) { return 1 + 0.02 * x + (std::hypot(x - 6, y - 4) < 1 ? 0.3 : 0); }),
        1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    ASSERT_TRUE(RvoElementItem_IsMeasured(plane));
    EXPECT_TRUE(RvoElementItem_IsMeasured(roof));
    EXPECT_EQ(RvoElementItem_Coordinate(roof).A, RvoElementItem_Coordinate(plane).A);

    ASSERT_EQ(job.scanForm([](z64f x, z64f) { return 1 + 0.02 * x; }), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(roof));
}

// A ridge is all that stays of the map where it is shown.
TEST_F(ContourItems, MeasureBehindARidgeAsInFrontOfIt) {
    job.addPlanes(1);
    RvoElementItem* const plane = RvoElement_FindElemetItemIndex(job, 0);
    RvoElementItem* const roof = addContours(RvoCommand_ContourRoof, 1).front();
    ASSERT_EQ(RvoElementItem_AddChildItem(roof, plane), 1);
    RvoElementItem_SetLowThreshold(roof, 0.1);
    addContours(RvoCommand_ContourRidge, 1);
    RvoElementItem* behind = nullptr;
    ASSERT_EQ(RvoElement_AddElementItem(job, &behind, nullptr, RvoItemType_Plane), 1);
    ASSERT_EQ(RvoElementItem_SetCommand(behind, RvoCommand_PlaneDetect), 1);
    ASSERT_EQ(
        job.scanForm([](z64f x, z64f y) { return std::abs(std::hypot(x - 6, y - 4) - 2) < 0.5 ? 1.3 : 1; }),
        1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    ASSERT_TRUE(RvoElementItem_IsMeasured(roof));
    ASSERT_TRUE(RvoElementItem_IsMeasured(behind));
    EXPECT_NEAR(RvoElementItem_Coordinate(behind).Z, 1, 0.01);
}

}
