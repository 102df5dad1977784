/*
 * Checks what transform items and polynomial groups become when they are built from parameters:
 * their labels, editable slots, thresholds, references and features. A test fills a parameter
 * object with setters, creates an item from it, and passes the same object to
 * RvoElement_SetTransformParameters for the settings or to RvoElement_SetTransformMeasurements for
 * the features. The results are read back from the item or from the job's list of features.
 * Nothing is measured here, so no surface is needed.
 */
#include "ElementTree/ItemTexts.h"
#include "InfoManage/Features/FeatureJob.h"

#include "ElementTree/RVOElementGroups.h"
#include "InfoManage/ToolParams/RvoPolynomialParams.h"
#include "InfoManage/ToolParams/RvoTransformParams.h"

namespace {

class TransformItemsTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoTransformParams_Construct(params.out(), nullptr), 1); }

    // Changes only the command in params. All other settings stay as they were, so a test can make
    // them once and use them for items of several commands.
    RvoElementItem* add(z32s command) {
        RvoElementItem* item = nullptr;
        RvoTransformParams_SetCommand(params, command);
        EXPECT_EQ(RvoElement_AddTransformItem(job, &item, nullptr, params), 1);
        return item;
    }

    FeatureJob job;
    Owned<RvoTransformParams> params;
};

TEST_F(TransformItemsTest, AreNamedAfterTheirCommand) {
    const struct {
        z32s command;
        const char* label;
    } cases[] = {{RvoCommand_CircleHole, "Matching"},
                 {RvoCommand_CustomTool, "Surface Filtering"},
                 {RvoCommand_SurfaceMatching, "Matching"},
                 {RvoCommand_SphereAccuracy, "Surface Filtering"},
                 {RvoCommand_SidePyramidAlignExternal, "System Alignment"},
                 {RvoCommand_AffineMaps, "Affinity Correction"},
                 {RvoCommand_EdgeInspection, "Plane Checker"},
                 {RvoCommand_MultiScan, "Surface Stitch"},
                 {RvoCommand_PyramidPlateCalibration, "System Alignment"},
                 {RvoCommand_CustomerTask, "Customer Specific Task"},
                 {7112, "Surface Filtering"}};
    for (const auto& test : cases) {
        RvoElementItem* item = add(test.command);
        EXPECT_STREQ(RvoElementItem_Label(item), test.label) << test.command;
        EXPECT_EQ(RvoElementItem_Type(item), RvoItemType_Transform);
        EXPECT_EQ(RvoElementItem_Command(item), test.command);
    }
}

TEST_F(TransformItemsTest, TakeTheSettingsOfTheirCommand) {
    // The numbers are chosen to differ, so that an expected value tells which setting reached the
    // item: 2 is the origin mode, 5 the mesh repair mode, 60 the tilt, 0.3 the alignment
    // tolerance, 50 the nominal distance and 0.5 its tolerance.
    RvoTransformParams_SetOriginMode(params, 2, 1);
    RvoTransformParams_SetMeshRepairMode(params, 5, 1);
    RvoTransformParams_SetMeshMaxTilt(params, 60, 1);
    RvoTransformParams_SetAlignmentTolerance(params, 0.3, 0);
    RvoTransformParams_SetNominalDistance(params, 50, 0);
    RvoTransformParams_SetDistanceTol(params, 0.5, 1);
    RvoTransformParams_SetUseInputCoord(params, 1, 1);
    RvoTransformParams_SetPositionXEditable(params, 1);
    RvoTransformParams_SetAngleCEditable(params, 1);
    RvoTransformParams_SetProjectionMode(params, 3, 1);
    RvoTransformParams_SetPixelStep(params, -4, 1);
    RvoTransformParams_SetUseZReserved(params, 1, 1);
    RvoTransformParams_SetStoreFile(params, 1, 0);
    const struct {
        z32s command, nominalUsed, nominalEditable;
        const char* slots;
        z64f low, high;
        z32s mode; // Sensitivity2
        const char* decisions;
    } cases[] = {
        {RvoCommand_FeatureMatching, 1, 1, "3 3, 4 3, 15 3, 29 67, 34 67", 0, 0, 0, "1001"},
        {RvoCommand_BallBar, 0, 0, "3 3, 4 3, 9 3, 15 3, 29 67, 34 67", 0, 0, 2, "1001"},
        {RvoCommand_BallBar, 1, 0, "3 3, 4 3, 9 3, 15 3, 17 67, 18 67, 29 67, 34 67", 50, 0.5, 2, "1001"},
        {RvoCommand_BallBarPlane, 0, 0, "4 3, 9 3, 15 3", 50, 0.5, 2, "0001"},
        {RvoCommand_BallBarPlane, 1, 0, "3 3, 4 3, 9 3, 15 3, 17 3, 18 3", 50, 0.5, 2, "1001"},
        {RvoCommand_EyeHandAlign, 0, 1, "3 3, 4 3, 9 3, 15 3, 17 67, 18 67", 50, 0.5, 2, "0001"},
        {RvoCommand_SurfaceTransform, 0, 0, "3 3, 14 3, 15 3, 29 67, 34 67", 0, 0, 0, "1010"},
        {RvoCommand_MeshProjection, 0, 0, "3 3, 14 3, 15 3, 19 3, 29 67, 34 67", 0, 0, 0, "1011"},
        {RvoCommand_MergeWide, 0, 0, "3 3, 4 3, 9 3, 15 3, 17 3, 29 67, 34 67", 60, 0.3, 5, "1001"},
        {RvoCommand_CylinderUnwrap, 0, 0,
         "3 3, 8 3, 9 3, 10 131, 11 131, 12 131, 15 3, 17 3, 22 3, 29 67, 34 67", 60, 0.3, 5, "1100"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.command);
        // The nominal distance differs from row to row. BallBar takes 50 and 0.5 only when it is
        // used, while BallBarPlane takes them in both rows and shows its use in slots 17 and 18
        // and in the first decision.
        RvoTransformParams_SetUseNominalDistance(params, test.nominalUsed, test.nominalEditable);
        RvoElementItem* item = add(test.command);
        ASSERT_EQ(RvoElement_SetTransformParameters(job, item, params), 1);
        // Each pair is a slot's number and its flags.
        EXPECT_EQ(slots(item), test.slots);
        EXPECT_EQ(RvoElementItem_LowThreshold(item), test.low);
        EXPECT_EQ(RvoElementItem_HighThreshold(item), test.high);
        EXPECT_EQ(RvoElementItem_Sensitivity2(item), test.mode);
        EXPECT_EQ(RvoElementItem_Sensitivity3(item), 0);
        std::string decisions;
        // The digits stand for Decision, Decision1, Decision2 and Decision3, in this order.
        for (const z32s decision : {RvoElementItem_Decision(item), RvoElementItem_Decision1(item),
                                    RvoElementItem_Decision2(item), RvoElementItem_Decision3(item)})
            decisions += decision ? '1' : '0';
        EXPECT_EQ(decisions, test.decisions);
    }
}

TEST_F(TransformItemsTest, GetARegionAndDimensions) {
    RvoTransformParams_SetUseOutputROI(params, 0, 1); // the host may switch it on
    RvoTransformParams_SetDimension(params, {1, 2, 3}, 1);
    RvoElementItem* item = add(RvoCommand_Flatness);
    ASSERT_EQ(RvoElement_SetTransformParameters(job, item, params), 1);
    // The region is created although it is switched off, because it may be edited. Its own
    // Decision holds the switch and is still 0.
    ASSERT_EQ(references(item).count, 1);
    EXPECT_STREQ(RvoElementItem_Label(references(item)[0]), "Region");
    EXPECT_FALSE(RvoElementItem_Decision(references(item)[0]));
    EXPECT_EQ(RvoElementItem_Dimension(item).y, 2);
    EXPECT_EQ(slots(item), "26 3, 27 3, 28 3");
}

// ---- features

TEST_F(TransformItemsTest, MeasureBetweenTheirElements) {
    // For distances the sphere counts as a point, the cylinder as a line and the rectangle as a
    // plane. That gives two elements of each kind, three of them reached only through the group
    // below.
    RvoElementItem* items[] = {job.addItem(RvoItemType_Point),    job.addItem(RvoItemType_Plane),
                               job.addItem(RvoItemType_Line),     job.addItem(RvoItemType_Sphere),
                               job.addItem(RvoItemType_Cylinder), job.addItem(RvoItemType_Rectangle)};
    RvoElementItem* group =
        job.add(RvoItemType_Group, RvoCommand_GroupPoints, {items[2], items[3], items[4]});
    RvoElementItem* transform =
        job.add(RvoItemType_Transform, RvoCommand_FeatureMatching, {items[0], group, items[1], items[5]});
    // The group now refers back to the transform that holds it, so collecting the elements has to
    // stop at items already met.
    zArrayList_Add(RvoElementItem_RefTab(group), &transform); // a circle of references
    for (const auto wish :
         {RvoTransformParams_SetOutputPointPointDistance, RvoTransformParams_SetOutputPointPointDistanceX,
          RvoTransformParams_SetOutputPointPointDistanceY, RvoTransformParams_SetOutputPointPointDistanceZ,
          RvoTransformParams_SetOutputPointPointDistanceXY, RvoTransformParams_SetOutputPointLineDistance,
          RvoTransformParams_SetOutputPointPlaneDistance, RvoTransformParams_SetOutputLineLineDistance,
          RvoTransformParams_SetOutputPlanePlaneDistance, RvoTransformParams_SetOutputLineLineAngle,
          RvoTransformParams_SetOutputPlanePlaneAngle})
        wish(params, 1);
    ASSERT_EQ(RvoElement_SetTransformMeasurements(job, transform, params), 1);
    // A kind with a single pair gets a plain name. With two points and two lines there are four
    // pairs, and the names carry the numbers of both partners.
    EXPECT_EQ(job.listed(),
              "Distance 3D 31, Distance X 39, Distance Y 40, Distance Z 41, Distance 2D 28, "
              // point and line, point and cylinder, line and sphere, sphere and cylinder
              "Point-Line Distance 1-1 17, Point-Line Distance 1-2 17, Point-Line Distance 2-1 17, "
              "Point-Line Distance 2-2 17, "
              // point and plane, point and rectangle, plane and sphere, sphere and rectangle
              "Point-Plane Distance 1-1 18, Point-Plane Distance 1-2 18, Point-Plane Distance 2-1 18, "
              "Point-Plane Distance 2-2 18, "
              "Line-Line Distance 19, Plane-plane Distance 20, Line-Line Angle 21, Plane-plane Angle 23");
    // Five point distances and four point-line distances come first, so index 11 is the third
    // point-plane distance, 2-1, between the plane and the sphere. The plane stands first in the
    // pair because it was created earlier.
    RvoElemFeature* fromPlane = job.features()[11];
    const auto pair = itemsOf<RvoElementItem*>(RvoElemFeature_RefTab(fromPlane));
    ASSERT_EQ(pair.count, 2);
    EXPECT_EQ(pair[0], items[1]);
    EXPECT_EQ(pair[1], items[3]);
    // Both partners must know the feature, not only the feature its partners.
    for (RvoElementItem* item : pair) {
        const auto features = itemsOf<RvoElemFeature*>(RvoElementItem_FeatureTab(item));
        EXPECT_NE(std::find(features.begin(), features.end(), fromPlane), features.end());
    }
}

TEST_F(TransformItemsTest, PairItemsInTheOrderOfTheirNumbers) {
    RvoElementItem* points[] = {job.addItem(RvoItemType_Point), job.addItem(RvoItemType_Circle),
                                job.addItem(RvoItemType_Point)};
    const struct {
        z32s first, second, third;
        const char* features;
    } cases[] = {{0, 1, 2, "Distance X 1-2 39, Distance X 1-3 39, Distance X 2-3 39"},
                 {2, 1, 0, ""},
                 {1, 0, 2, "Distance X 2-3 39, Distance X 1-3 39"}};
    // Two references make a pair only if the earlier one has the lower item number, and the names
    // give their places in the list. For {1, 0, 2} places 1 and 2 hold items 1 and 0 and are left
    // out, while 1-3 and 2-3 remain. 2-3 is listed first because it starts from item 0. {2, 1, 0}
    // falls throughout and gives nothing.
    for (const auto& test : cases) {
        const z64s before = job.features().count;
        RvoElementItem* transform = job.add(RvoItemType_Transform, RvoCommand_FeatureMatching,
                                            {points[test.first], points[test.second], points[test.third]});
        EXPECT_EQ(RvoElement_AddFeaturePointPairs(job, transform, 1), 1);
        EXPECT_EQ(job.listed(before), test.features);
    }
    const z64s before = job.features().count;
    EXPECT_EQ(RvoElement_AddFeaturePlanePairs(
                  job, job.add(RvoItemType_Transform, RvoCommand_FeatureMatching, {points[1]}), 1),
              1);
    // A single reference has no partner. That is no error: the call returns 1 and adds nothing.
    EXPECT_EQ(job.features().count, before);
}

TEST_F(TransformItemsTest, OutputTheMatrixOrTheParameters) {
    for (const bool asMatrix : {true, false}) {
        const z64s before = job.features().count;
        RvoElementItem* item = add(RvoCommand_FeatureMatching);
        // The parameters are wanted in both passes, and the matrix takes precedence: 12 features
        // for its three rows of four numbers, not 12 + 6. Without it there are 6, and Decision4 is
        // set.
        RvoTransformParams_SetOutputTransMatrix(params, asMatrix);
        RvoTransformParams_SetOutputTransParams(params, 1);
        ASSERT_EQ(RvoElement_SetTransformMeasurements(job, item, params), 1);
        EXPECT_EQ(job.features().count - before, asMatrix ? 12 : 6);
        EXPECT_EQ(RvoElementItem_Decision4(item) != 0, !asMatrix);
    }
}

// ---- polynomials

TEST(PolynomialGroupTest, HasAnItemForEachSurface) {
    FeatureJob job;
    Owned<RvoPolynomialParams> params;
    ASSERT_EQ(RvoPolynomialParams_Construct(params.out(), nullptr), 1);
    RvoPolynomialParams_SetCommand(params, RvoCommand_PolynomialForm);
    // A count of 1 with no more allowed gives a plain item without a group around it.
    RvoPolynomialParams_SetCount(params, 1, 1);
    RvoPolynomialParams_SetOrder(params, 4, 0);
    ASSERT_EQ(RvoElement_AddElementPolynomialGroup(job, nullptr, nullptr, nullptr, params, 0), 1);
    RvoElementItem* single = RvoElement_FindElemetItemIndex(job, 0);
    EXPECT_EQ(tree(single), "Polynomial 9001");
    EXPECT_EQ(RvoElementItem_Sensitivity1(single), 4);
    EXPECT_FALSE(RvoElementItem_IsEditItemContentEnabled(single));

    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_NotUsed, 1);
    // Two are wanted and up to three allowed, so the group gets three items at once, while its
    // text carries the 2. The order is editable this time, which is what enables the group's
    // content for editing.
    RvoPolynomialParams_SetCount(params, 2, 3);
    RvoPolynomialParams_SetOrder(params, 4, 1);
    RvoPolynomialParams_SetNegativeArea(params, 20, 1);
    RvoPolynomialParams_SetRepeat(params, 1, 5, 1);
    ASSERT_EQ(RvoElement_AddElementPolynomialGroup(job, nullptr, nullptr, nullptr, params, 0), 1);
    RvoElementItem* group = RvoElement_FindElemetItemIndex(job, 1);
    EXPECT_EQ(tree(group),
              "Polynomial Group 8516 2(Polynomial 1 9001, Polynomial 2 9001, Polynomial 3 9001)");
    EXPECT_TRUE(RvoElementItem_IsEditItemContentEnabled(group));
    EXPECT_TRUE(RvoElementItem_HidenAtMatching(group));
    for (z32s i = 0; i < 3; ++i) {
        RvoElementItem* item = references(group)[i];
        // Sibling indexes start at 0, though the labels count from 1.
        EXPECT_EQ(RvoElementItem_SiblingIndex(item), i);
        // The 5 given to SetRepeat comes back here as the detection mode of each item.
        EXPECT_EQ(RvoElementItem_DetectionMode(item), 5);
        EXPECT_TRUE(RvoElementItem_HidenAtMatching(item));
        for (const auto& [slot, flags] : {std::pair{4, 3}, {16, 67}, {17, 67}, {18, 0}})
            EXPECT_EQ(RvoElementItem_EditItemValue(item, slot), flags) << slot;
    }
}

}
