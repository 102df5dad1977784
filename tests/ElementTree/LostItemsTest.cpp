// Distances between what two sensors see: where they stand counts, and parts that have gone have none.
#include "ElementTree/Job.h"
#include "SimulatedScan.h"

#include "Utilities/Names/RvoCommand.h"

namespace {

const RvoCoordinate poses[] = {{.X = 30, .Y = -4, .Z = 6, .A = 8, .B = 30, .C = 20},
                               {.X = -35, .Y = 7, .Z = -3, .A = 12, .B = 200, .C = -75}};

class LostItemsTest : public testing::Test {
protected:
    LostItemsTest() {
        scan.sensors.clear();
        for (z32s s : {0, 1}) {
            scan.sensors.push_back({.pose = poses[s]});
            balls[s] = job.add(RvoItemType_Sphere, RvoCommand_SphereDetect);
            shafts[s] = job.add(RvoItemType_Cylinder, RvoCommand_CylinderDetect);
            for (RvoElementItem* item : {balls[s], shafts[s]}) RvoElementItem_SetSensorIndex(item, s);
        }
    }
    // Each sensor sees a ball and a shaft at the same place of its map.
    void run(bool withParts) {
        scan.clear();
        for (const RvoCoordinate& pose : poses) {
            const auto add = [&](const auto& shape, RvoCoordinate place) {
                scan.add(shape, RvoGeomCommon_CoordinateParams(RvoGeomCommon_Transform3d(pose) *
                                                               RvoGeomCommon_Transform3d(place)));
            };
            add(Box{38, 28, 2}, {.Z = -1});
            if (!withParts) continue;
            add(Sphere{4}, {.X = -9, .Y = 5, .Z = 1});
            add(Cylinder{3, 14}, {.X = 8, .Z = 1, .A = 90, .B = 80});
        }
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
    }

    SimulatedScan scan;
    Job job;
    RvoElementItem *balls[2], *shafts[2];
};

TEST_F(LostItemsTest, HaveNoDistances) {
    RvoElementItem* const foot = job.add(RvoItemType_Point, RvoCommand_PointOnLine, {balls[0], shafts[1]});
    RvoElemFeature* const toBall = job.addFeatureOver({balls[0], balls[1]}, RvoFeatureType_PointToPoint);
    RvoElemFeature* const toAxis = job.addFeatureOver({balls[0], shafts[1]}, RvoFeatureType_PointToLine);
    RvoElemFeature* const toFoot = job.addFeatureOver({balls[0], foot}, RvoFeatureType_Distance3D);
    RvoElemFeature* const besideFoot = job.addFeatureOver({balls[1], foot}, RvoFeatureType_Distance3D);
    run(true);

    const RvoTransform3D first = RvoGeomCommon_Transform3d(poses[0]),
                         second = RvoGeomCommon_Transform3d(poses[1]);
    const zPoint3d64f ball = pointToOuter(first, {-9, 5, 1}), other = pointToOuter(second, {-9, 5, 1});
    const RvoTransform3D shaft = second * RvoGeomCommon_Transform3d({.X = 8, .Z = 1, .A = 90, .B = 80});
    const z64f along = dot(axisZ(shaft), ball - originOf(shaft));
    const zPoint3d64f trueFoot = originOf(shaft) + along * axisZ(shaft);
    EXPECT_NEAR(RvoElemFeature_Value(toBall), lengthOf(ball - other), 0.005);
    EXPECT_NEAR(RvoElemFeature_Value(toAxis), lengthOf(ball - trueFoot), 0.005);
    EXPECT_NEAR(RvoElemFeature_Value(toFoot), lengthOf(ball - trueFoot), 0.005);
    EXPECT_NEAR(RvoElemFeature_Value(besideFoot), lengthOf(other - trueFoot), 0.005);
    for (RvoElemFeature* feature : {toBall, toAxis, toFoot, besideFoot})
        EXPECT_TRUE(RvoElemFeature_IsMeasured(feature));

    run(false);
    EXPECT_FALSE(RvoElementItem_IsMeasured(foot));
    for (RvoElemFeature* feature : {toBall, toAxis, toFoot, besideFoot})
        EXPECT_FALSE(RvoElemFeature_IsMeasured(feature));
}

// The centre of a ball follows it from part to part, and a line follows two of them. Where no tool looks for
// an item, and nobody has placed it, there is nothing to measure to.
TEST_F(LostItemsTest, CentresFollowAndItemsWithoutAToolHaveNoPlace) {
    RvoElementItem* centres[2];
    for (z32s i : {0, 1})
        centres[i] = job.add(RvoItemType_Point, RvoCommand_PointCenterOfElement, {balls[i]});
    RvoElementItem* const line =
        job.add(RvoItemType_Line, RvoCommand_LineTwoPoints, {centres[0], centres[1]});
    RvoElemFeature* const toCentre = job.addFeatureOver({balls[0], centres[1]}, RvoFeatureType_PointToPoint);
    run(true);
    const zPoint3d64f ball = pointToOuter(RvoGeomCommon_Transform3d(poses[0]), {-9, 5, 1}),
                      other = pointToOuter(RvoGeomCommon_Transform3d(poses[1]), {-9, 5, 1});
    ASSERT_TRUE(RvoElemFeature_IsMeasured(toCentre));
    EXPECT_NEAR(RvoElemFeature_Value(toCentre), lengthOf(ball - other), 0.005);
    ASSERT_TRUE(RvoElementItem_IsMeasured(line));
    EXPECT_NEAR(RvoElementItem_Dimension(line).z, lengthOf(ball - other), 0.005);
    run(false);
    EXPECT_FALSE(RvoElemFeature_IsMeasured(toCentre));
    EXPECT_FALSE(RvoElementItem_IsMeasured(line));

    RvoElementItem* const region = job.add(RvoItemType_Region, RvoCommand_RegionSingle);
    RvoElemFeature* const toItem = job.addFeatureOver({balls[0], nullptr}, RvoFeatureType_PointToPoint);
    for (const z32s command :
         {RvoCommand_PointMaximumOfMark, RvoCommand_PointCircleInscribed, RvoCommand_LineOnMark,
          RvoCommand_CircleOnMark, RvoCommand_ContourHeightGradient, RvoCommand_SphereOnMark}) {
        SCOPED_TRACE(command);
        RvoElementItem* const item = job.add(command / 500, command, {region});
        itemsOf<RvoElementItem*>(RvoElemFeature_RefTab(toItem))[1] = item;
        run(true);
        EXPECT_FALSE(RvoElemFeature_IsMeasured(toItem));
        const std::string message = RvoGlobalParams_ErrorMessage(job.params());
        EXPECT_NE(message.find("no tool has the command " + std::to_string(command)), std::string::npos)
            << message;
        RvoElementItem_SetItemUsed(item, 0);
    }
}

// Users enter nominal cylinders, often right at the origin.
TEST_F(LostItemsTest, CylindersStandWhereTheyAreEntered) {
    for (const z32s command :
         {RvoCommand_CylinderManual, RvoCommand_CylinderNominal, RvoCommand_CylinderCircumscribed}) {
        RvoElementItem* const cylinder = job.add(RvoItemType_Cylinder, command);
        RvoElementItem* const centre =
            job.add(RvoItemType_Point, RvoCommand_PointCenterOfElement, {cylinder});
        run(true);
        EXPECT_TRUE(RvoElementItem_IsMeasured(centre)) << command;
        EXPECT_STREQ(RvoGlobalParams_ErrorMessage(job.params()), "") << command;
    }
}

// What is constructed from drawn elements needs no tool that finds these. For some sections there is none.
TEST_F(LostItemsTest, PointsFollowDrawnElements) {
    RvoElementItem* const line = job.add(RvoItemType_Line, RvoCommand_LineManual);
    RvoElementItem_SetCoordinate(line, {.X = 1, .Y = 2, .A = 20, .B = 30});
    RvoElementItem* const ball = job.add(RvoItemType_Sphere, RvoCommand_SphereManual);
    RvoElementItem_SetCoordinate(ball, {.X = 4, .Y = -3, .Z = 2});
    for (const z32s command : {RvoCommand_PointOnLine, RvoCommand_PointLineSphere}) {
        SCOPED_TRACE(command);
        const bool isMade = command == RvoCommand_PointOnLine;
        RvoElementItem* const point = job.add(RvoItemType_Point, command);
        for (RvoElementItem* source : {ball, line}) RvoElementItem_AddChildItem(point, source);
        run(true);
        EXPECT_EQ(RvoElementItem_IsMeasured(point) != 0, isMade);
        const std::string message = RvoGlobalParams_ErrorMessage(job.params());
        EXPECT_EQ(message.find("no tool has the command") != std::string::npos, !isMade) << message;
        EXPECT_EQ(message.empty(), isMade) << message;
        RvoElementItem_SetItemUsed(point, 0);
    }
}

}
