// Jobs that find out how a part lies.
#include "Jobs/JobTruth.h"
#include "Scratch.h"
#include "Sweep.h"

namespace {

void expectPose(MadeJob& job, RvoCoordinate truth, z64f tolerance) {
    const RvoCoordinate found = job.item(RvoItemType_Transform)->block.Coordinate;
    EXPECT_NEAR(found.X, truth.X, tolerance);
    EXPECT_NEAR(found.Y, truth.Y, tolerance);
    EXPECT_NEAR(found.Z, truth.Z, tolerance);
    EXPECT_NEAR(found.C, truth.C, 2 * tolerance);
}

const bool added = add({
    {"Oval ridge", RvoCommand_FreeContourAlign,
     [](MadeJob&, SimulatedScan& scan) {
         scan.sensors[0].columns = 500, scan.sensors[0].rows = 400;
         scan.add(Relief{
             [](z64f x, z64f y) { return std::abs(std::hypot((x - 1) / 1.5, y - 2) - 10) < 1 ? 1.0 : 0.0; }});
     },
     [](MadeJob& job) {
         const RvoCoordinate found = job.item(RvoItemType_Transform)->block.Coordinate;
         EXPECT_NEAR(found.X, 1, 0.01);
         EXPECT_NEAR(found.Y, 2, 0.01);
         EXPECT_NEAR(found.Z, 1, 0.01);
     }},
    {"Moved holes", RvoCommand_FeatureMatching,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Relief{[](z64f x, z64f y) {
             return std::hypot(x + 12, y + 6) < 3 || std::hypot(x - 13, y - 7) < 4 ? -3.0 : 0.0;
         }});
         for (const z32s n : {0, 1}) {
             RvoElementItem* const circle = job.item(RvoItemType_Circle, n);
             RvoElementItem* const region = referencesOf(*circle)[0];
             const RvoRegion3d box = {{(n ? 13.0 : -12.0) - 7, (n ? 7.0 : -6.0) - 7, -50}, {14, 14, 100}};
             EXPECT_EQ(RvoElementItem_SetRegionValue(region, &box), 1);
             RvoElementItem_SetRefItemCount(RvoElementItem_ParentItem(circle), 2);
         }
     },
     [](MadeJob& job) { expectPose(job, {.X = -1.471, .Y = 0.852, .C = -2}, 0.01); },
     [](MadeJob& job, SimulatedScan& scan) {
         RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_CreateTemplate, 1);
         scan.feed(job);
         RvoElement_Apply(job);
         RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1);
         scan.part = RvoGeomCommon_Transform3d(RvoCoordinate{.X = 1.5, .Y = -0.8, .C = 2});
         scan.feed(job);
     }},
    {"Plate", RvoCommand_EdgeInspection,
     [](MadeJob&, SimulatedScan& scan) { scan.add(Relief{[](z64f x, z64f) { return 0.002 * x; }}); },
     [](MadeJob& job) {
         const RvoElementItemParams& plane = job.item(RvoItemType_Plane)->block;
         EXPECT_NEAR(plane.Coordinate.A, 0.1146, 0.001);
         EXPECT_NEAR(plane.Deviation, 0.001, 0.0003);
     }},
});

// A bead of glue, whose round top has several levels. Clouds leave the map's border empty, within a thin bead
// lies what is around it.
TEST(FreeContourJob, FindsTheMiddleOfBeads) {
    const struct {
        z64f radius, width, turn;
        bool asPoints, isSure;
    } cases[] = {{10, 1, 0.3, false, true},   {10, 1, 0.3, true, true},     {4, 0.8, 0, false, true},
                 {4, 0.5, 0.35, false, true}, {4, 0.4, 0.35, false, false}, {4, 0.4, 0.7, false, false},
                 {4, 0.4, 1.4, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.radius << ", " << c.width << ", turned " << c.turn
                                        << (c.asPoints ? ", as points" : ""));
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
        job.start();
        SimulatedScan scan;
        scan.noise = 0.002;
        scan.sensors[0].columns = 440, scan.sensors[0].rows = 360;
        scan.add(Relief{[&](z64f x, z64f y) {
            const z64f phi = std::atan2(y - 2, x - 3) - c.turn;
            const z64f line = c.radius * (1 + 0.15 * std::cos(2 * phi) + 0.05 * std::cos(3 * phi));
            const z64f beside = (std::hypot(x - 3, y - 2) - line) / c.width;
            return std::max(0.7 * (1 - beside * beside), 0.);
        }});
        scan.feed(job, c.asPoints);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        RvoElementItem* const found = job.item(RvoItemType_Transform);
        if (!c.isSure && !RvoElementItem_IsMeasured(found)) continue;
        EXPECT_TRUE(RvoElementItem_IsMeasured(found));
        EXPECT_NEAR(found->block.Coordinate.X, 3, 0.03);
        EXPECT_NEAR(found->block.Coordinate.Y, 2, 0.03);
        EXPECT_NEAR(found->block.Coordinate.Z, 0.7, 0.05);
        EXPECT_NEAR(found->block.Coordinate.A, 0, 0.1);
    }
}

// The map of a cloud ends somewhere around its points, wherever the sensor has its origin.
TEST(FreeContourJob, TellsPartsFromTheGroundInClouds) {
    enum Scene { onGround, alone, onlyGround };
    for (const z64f away : {0, -12, 40})
        for (const Scene scene : {onGround, alone, onlyGround}) {
            SCOPED_TRACE(testing::Message() << "scene " << scene << ", " << away << " mm away");
            MadeJob job;
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
            job.start();
            SimulatedScan scan;
            scan.noise = 0.002, scan.missing = 0.3;
            scan.sensors[0].startX = away - 20, scan.sensors[0].startY = away / 2 - 15;
            scan.add(Relief{[=](z64f x, z64f y) {
                const bool isPart = scene != onlyGround && std::hypot((x - 1) / 1.5, y - 2) < 8;
                return isPart ? 1.0 : scene == alone ? missed : 0.0;
            }});
            scan.part.tx = away, scan.part.ty = away / 2;
            scan.feed(job, true);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            RvoElementItem* const found = job.item(RvoItemType_Transform);
            ASSERT_EQ(RvoElementItem_IsMeasured(found) != 0, scene != onlyGround) << job.message();
            if (scene == onlyGround) continue;
            EXPECT_EQ(job.message(), "");
            EXPECT_NEAR(found->block.Coordinate.X, away + 1, 0.03);
            EXPECT_NEAR(found->block.Coordinate.Y, away / 2 + 2, 0.03);
        }
}

// Its middle would be that of the piece.
TEST(FreeContourJob, TellsThatAPartGoesOnWhereACloudEnds) {
    for (const zPoint64f away : {zPoint64f{12, 0}, {-12, 0}, {0, 11}, {0, -11}})
        for (const bool isReversed : {false, true}) {
            SCOPED_TRACE(testing::Message() << away.x << ", " << away.y << (isReversed ? ", reversed" : ""));
            MadeJob job;
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
            job.start();
            SimulatedScan scan;
            scan.noise = 0.002;
            scan.sensors[0].isXReversed = scan.sensors[0].isYReversed = isReversed;
            scan.add(Relief{[=](z64f x, z64f y) {
                return std::hypot((x - away.x) / 1.5, y - away.y) < 8 ? 1.0 : missed;
            }});
            scan.feed(job, true);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            EXPECT_FALSE(RvoElementItem_IsMeasured(job.item(RvoItemType_Transform)));
            EXPECT_NE(job.message().find("outline is missing"), std::string::npos) << job.message();
        }
}

// Shadows hide nothing of a plate or a frame. Where much of one isn't seen, its middle would lie elsewhere.
TEST(FreeContourJob, RefusesPartsThatAreHalfHidden) {
    enum Hidden { nothing, aShadow, aSpot, aCorner, aSide, aStrip };
    for (const bool isFrame : {false, true}) {
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
        job.start();
        RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_CreateTemplate, 1);
        for (const Hidden hidden : {nothing, aShadow, aSpot, aCorner, aSide, aStrip}) {
            SCOPED_TRACE(testing::Message() << (isFrame ? "frame, " : "plate, ") << hidden);
            SimulatedScan scan;
            scan.noise = 0.002;
            scan.sensors[0].pitch = {0.15, 0.15, 0.001};
            scan.sensors[0].columns = 240, scan.sensors[0].rows = 200;
            scan.add(Relief{[=](z64f x, z64f y) {
                const z64f beside = std::max(std::abs(x - 1) - 10, std::abs(y - 2) - 7);
                const bool isHidden = (hidden == aShadow && x > 11 && x < 12.7 && std::abs(y - 2) < 7) ||
                                      (hidden == aSpot && std::hypot(x - 11, y - 4) < 1) ||
                                      (hidden == aCorner && x > 4 && y > 4) || (hidden == aSide && x > 8) ||
                                      (hidden == aStrip && std::abs(x - 1) < 2);
                return isHidden ? missed : beside < 0 && (!isFrame || beside > -1) ? 1.0 : 0.0;
            }});
            scan.feed(job);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            RvoElementItem* const found = job.item(RvoItemType_Transform);
            const std::string message = job.message();
            EXPECT_EQ(message.find("was not") != message.npos, hidden > aSpot) << message;
            ASSERT_EQ(RvoElementItem_IsMeasured(found) != 0, hidden <= aSpot);
            if (hidden > aSpot) continue;
            EXPECT_NEAR(found->block.Coordinate.X, 1, 0.1);
            EXPECT_NEAR(found->block.Coordinate.Y, 2, 0.1);
            RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1);
        }
    }
}

// Curved panes, walls that a leaning part shows, bores half in shadow, nests and strips.
TEST(FreeContourJob, FollowsPartsThatAreNotPlates) {
    const auto bar = [](z64f x, z64f y, z64f halfX, z64f halfY) {
        return std::abs(x) < halfX && std::abs(y) < halfY;
    };
    const auto isBracket = [=](z64f x, z64f y) { return bar(x + 4, y, 3, 9) || bar(x, y + 6, 8, 3); };
    const struct {
        const char* name;
        std::function<z64f(z64f, z64f)> height;
        z64f tilt = 5, symmetry = 360;
        bool hasShadows = false;
    } cases[] = {
        {"pane", [=](z64f x, z64f y) { return bar(x, y, 10 - 0.2 * y, 6) ? 3 - 0.01 * x * x : 0.0; }},
        {"bracket", [=](z64f x, z64f y) { return isBracket(x, y) ? 8.0 : 0.0; }},
        {"tread", // no rib is seen from most directions
         [=](z64f x, z64f y) {
             const bool isGroove = std::abs(std::remainder(y, 3)) < 0.5;
             return !bar(x, y, 10 - 0.2 * y, 7) ? 0.0 : isGroove ? 2.0 : 4.0;
         }},
        {"nut",
         [](z64f x, z64f y) {
             z64f across = 0;
             for (const z64f turn : {0, 60, 120})
                 across = std::max(across, std::abs(x * std::cos(turn * radiansPerDegree) +
                                                    y * std::sin(turn * radiansPerDegree)));
             return across < 8 && std::hypot(x, y) > 4 ? 5.0 : 0.0;
         },
         0, 60, true},
        {"in a nest", [=](z64f x, z64f y) { return isBracket(x, y)    ? 1.0
                                                   : bar(x, y, 9, 10) ? -2.0
                                                                      : 0.5; },
         0},
        {"strip", [=](z64f x, z64f y) { return bar(x, y, 14, 1.2) ? 1.0 : 0.0; }, 5, 180}};
    for (const auto& c : cases) {
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FreeContourAlign), 1);
        job.start();
        zPoint3d64f middle = {}; // on the part
        for (const bool isTemplate : {true, false}) {
            SimulatedScan scan;
            scan.noise = 0.004;
            scan.sensors[0] = {.columns = 300, .rows = 280, .pitch = {0.14, 0.14, 0.001}};
            if (c.hasShadows) scan.spoil = spoilHalfRims;
            if (!isTemplate)
                scan.part = RvoGeomCommon_Transform3d(RvoCoordinate{.X = -0.7, .Y = 0.2}) *
                            aboutX(c.tilt * radiansPerDegree) * aboutZ(93 * radiansPerDegree);
            scan.add(Relief{c.height, 25});
            RvoGlobalParams_SetMatchingOption(
                job.params(),
                isTemplate ? RvoMatchingOption_CreateTemplate : RvoMatchingOption_ReferToTemplate, 1);
            scan.feed(job);
            EXPECT_EQ(RvoElement_Apply(job), 1);
            RvoElementItem* const found = job.item(RvoItemType_Transform);
            ASSERT_TRUE(RvoElementItem_IsMeasured(found)) << c.name << ": " << job.message();
            const RvoCoordinate at = found->block.Coordinate;
            if (isTemplate) middle = {at.X, at.Y, at.Z};
            const zPoint3d64f truth = pointToOuter(scan.part, middle);
            EXPECT_NEAR(at.X, truth.x, 0.12) << c.name;
            EXPECT_NEAR(at.Y, truth.y, 0.12) << c.name;
            EXPECT_NEAR(at.Z, truth.z, 0.05) << c.name;
            EXPECT_NEAR(std::remainder(at.C - (isTemplate ? 0 : 93), c.symmetry), 0, 0.5) << c.name;
        }
    }
}

// A plate on a belt, with a bore. The border of the map's data is none of its edges: looked for as the job
// comes, they aren't found.
TEST(FeatureMatchingJob, MakesNoTemplateWithoutAllElements) {
    enum : z32s { border, strongRaising };
    for (const z32s mode : {border, strongRaising}) {
        SCOPED_TRACE(mode);
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FeatureMatching), 1);
        SimulatedScan scan;
        scan.noise = 0.002;
        scan.sensors[0].columns = 500, scan.sensors[0].rows = 360;
        scan.add(Relief{[](z64f x, z64f y) {
            return std::abs(x) < 18 && std::abs(y) < 12 && std::hypot(x - 8, y - 3) > 2.5 ? 3.0 : 0.0;
        }});
        const auto place = [&](RvoElementItem* element, z64f x, z64f y, z64f width, z64f length) {
            const RvoRegion3d box = {{x - width / 2, y - length / 2, -50}, {width, length, 100}};
            EXPECT_EQ(RvoElementItem_SetRegionValue(referencesOf(*element)[0], &box), 1);
            RvoElementItem_SetDetectionMode(element, mode);
        };
        place(job.item(RvoItemType_Line, 0), -18, 0, 8, 12);
        place(job.item(RvoItemType_Line, 1), -8, -12, 10, 8);
        place(job.item(RvoItemType_Line, 2), 8, -12, 10, 8);
        RvoElementItem_SetRefItemCount(RvoElementItem_ParentItem(job.item(RvoItemType_Line)), 3);
        job.start();

        RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_CreateTemplate, 1);
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        EXPECT_EQ(job.message().find("no template was made") == std::string::npos, mode == strongRaising)
            << job.message();
        RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1);
        scan.part = RvoGeomCommon_Transform3d(RvoCoordinate{.X = 1.5, .Y = -0.8, .C = 2});
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        EXPECT_EQ(RvoElementItem_IsMeasured(job.item(RvoItemType_Transform)) != 0, mode == strongRaising);
        if (mode == strongRaising) expectPose(job, {.X = -1.471, .Y = 0.852, .C = -2}, 0.03);
    }
}

// The part lies too far away for the second bore.
TEST(FeatureMatchingJob, NamesWhatLiesOutsideItsRegion) {
    const JobTruth& holes =
        *std::ranges::find(jobTruths(), z32s(RvoCommand_FeatureMatching), &JobTruth::command);
    MadeJob job;
    SimulatedScan scan;
    ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_FeatureMatching), 1);
    holes.arrange(job, scan);
    job.start();
    holes.feed(job, scan);
    scan.part.tx = 3.6;
    scan.feed(job);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(job.item(RvoItemType_Transform)));
    EXPECT_NE(job.message().find("\"Circle 2\" was not found"), std::string::npos) << job.message();
}

// Learnt yesterday. Today's user interface lists the settings before a program asks for the part's place.
TEST(AlignmentJobsTest, ATaughtPartSurvivesStoring) {
    const Scratch scratch;
    const std::string path = scratch.path("holes.job");
    const JobTruth& holes =
        *std::ranges::find(jobTruths(), z32s(RvoCommand_FeatureMatching), &JobTruth::command);
    SimulatedScan scan;
    {
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_FeatureMatching), 1);
        holes.arrange(job, scan);
        job.start();
        RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_CreateTemplate, 1);
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        ASSERT_EQ(RvoElement_StoreJobFileOnly(job, path.c_str()), 1);
    }
    MadeJob job;
    ASSERT_EQ(RvoElement_LoadConfigration(job, path.c_str()), 1);
    job.start();
    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1);
    scan.part = RvoGeomCommon_Transform3d(RvoCoordinate{.X = 1.7, .Y = -1.2, .C = 3});
    for (z32s run = 0; run < 2; ++run) { // the moved part must not become the template
        EXPECT_EQ(RvoElement_UpdateInputs(job), 1);
        scan.feed(job);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        expectPose(job, {.X = -1.635, .Y = 1.287, .C = -3}, 0.01);
    }
}

}
