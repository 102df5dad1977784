/*
 * Checks the frames that alignment commands find, and the surfaces and meshes they move, against
 * positions worked out by hand. AlignedScan runs whole jobs: scan() writes a plate with a pin into
 * the input, RvoElement_Apply measures and moves it, and output() finds the pin again in the
 * output map. MeasuredElements leaves out the measuring: its helpers write poses straight into
 * elements, run() executes one transform item that refers to them, and expectFrame() compares the
 * result. Passes of a loop share one job, so leftovers of an earlier pass would show up too.
 */
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ElementTree/Job.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementGroups.h"
#include "ElementTree/RVOElementTools.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "MeshData/Meshes.h"

#include <random>

namespace {

// ---- from a scan to the aligned output

constexpr z64s rows = 300, columns = 400;
// Millimetres per column, row and height count. The map spans x from -4 to 15.95 and y from 2 to
// 16.95, which puts the pin's centre at column 280 of row 60.
constexpr zPoint3d64f scale = {0.05, 0.05, 0.001}, offset = {-4, 2, 1};

struct Spot {
    zPoint3d64f centre = {}; // of what lies more than 0.5 mm above the rest
    z64f lowest = 100, highest = -100;
    z64s count = 0;
};

class AlignedScan : public testing::Test {
protected:
    AlignedScan() {
        RvoGlobalParams_SetSurfaceOutputTransUsed(job.params(), 1);
        RvoGlobalParams_UpdateSurfaceOutMode(job.params(), 1);
    }
    // Has to be called before other items are added, because it returns the item at index 0. As an
    // argument of job.add it is evaluated first, so the plane precedes the transform that refers
    // to it.
    RvoElementItem* addPlane() {
        Owned<RvoPlaneParams> planes;
        EXPECT_EQ(RvoPlaneParams_Construct(planes.out(), nullptr), 1);
        RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
        RvoPlaneParams_SetCount(planes, 1, 1);
        EXPECT_EQ(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), 1);
        return RvoElement_FindElemetItemIndex(job, 0);
    }
    // A plate with a pin of 1 mm, at x = 10 and y = 5.
    template <class Form> void scan(const Form& form) {
        // The samples are a member because the surface reads them again after this call, when a
        // test has changed them in place. The size is the same each time, so later scans keep the
        // address.
        heights.resize(rows * columns);
        for (z64s r = 0; r < rows; ++r)
            for (z64s c = 0; c < columns; ++c) {
                const z64f x = offset.x + z64f(c) * scale.x, y = offset.y + z64f(r) * scale.y;
                const z64f pin = std::hypot(x - 10, y - 5) < 0.6 ? 1 : 0;
                // Heights become counts above the offset: a plate at 5 mm gives (5 - 1) / 0.001 =
                // 4000 and the pin 5000. z16s ends at 32767, so form has to stay below about 32
                // mm.
                heights[z64u(r * columns + c)] = z16s(std::lround((form(x, y) + pin - offset.z) / scale.z));
            }
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns, rows, 0),
                  1);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
    }
    // The pin in the output, and the range of the heights beside it.
    Spot output(z64f level = 0) {
        Spot spot;
        const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, 0));
        const zPoint3d64f step = RvoElement_OutputScale(job, 0), origin = RvoElement_OutputOffset(job, 0);
        for (z64s y = 0; y < map.rows; ++y)
            for (z64s x = 0; x < map.columns; ++x) {
                if (map.at(y, x) == noHeight) continue;
                const zPoint3d64f p =
                    origin + zPoint3d64f{z64f(x) * step.x, z64f(y) * step.y, map.at(y, x) * step.z};
                // Heights from 0.2 to 0.8 mm above level, as on the pin's edge, count for neither
                // side. level is where the plate is expected: 0 after levelling, 5 where a command
                // leaves the height alone.
                if (p.z - level > 0.8) {
                    spot.centre += p;
                    ++spot.count;
                } else if (p.z - level < 0.2) {
                    spot.lowest = std::min(spot.lowest, p.z);
                    spot.highest = std::max(spot.highest, p.z);
                }
            }
        if (spot.count) spot.centre = 1.0 / z64f(spot.count) * spot.centre;
        return spot;
    }

    Job job;
    std::vector<z16s> heights;
};

// Where the orientation turns the heights over, the frame turns the plate back about its y axis.
zPoint3d64f oriented(const RvoTransform3D& grid, zPoint3d64f point) {
    const zPoint3d64f turned = vectorToOuter(grid, point);
    // r22 is -1 where the heights are turned over, and x then changes its sign: a turned x of 10
    // is expected at -10. The height is returned as 0 because the test checks the pin's height by
    // itself.
    return {grid.r22 * turned.x, turned.y, 0};
}

TEST_F(AlignedScan, LevelsAPlaneInEveryOrientation) {
    RvoElementItem* const align = job.add(RvoItemType_Transform, RvoCommand_PlaneAlign, {addPlane()});
    for (const z64f slope : {0.0, 0.1})
        for (z32u mode = 0; mode < 8; ++mode)
            for (const zBool isRightHanded : {0, 1}) {
                SCOPED_TRACE(testing::Message()
                             << "slope " << slope << ", mode " << mode << " " << isRightHanded);
                scan([=](z64f x, z64f y) { return 5 + slope * (x - 0.5 * y); });
                RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
                RVOElementSurfaceData_SetRotationTransform(surface, mode, isRightHanded);
                ASSERT_EQ(RvoElement_Apply(job), 1);
                ASSERT_TRUE(RvoElementItem_IsMeasured(align));
                const RvoCoordinate& origin = align->block.Coordinate; // right above or below the job's
                EXPECT_LT(std::hypot(origin.X, origin.Y), 1e-9);
                const Spot pin = output();
                const zPoint3d64f expected = oriented(surface->RotationTrans, {10, 5, 0});
                // The pin stands along the job's z axis and not along the tilted plane's normal,
                // so levelling shifts its top sideways by about 0.1 × 1 mm, and lengths along the
                // slope grow a little. The tolerance is 0.17 for slope 0.1 and 0.01 for the level
                // plate.
                EXPECT_NEAR(pin.centre.x, expected.x, 0.01 + 1.6 * slope);
                EXPECT_NEAR(pin.centre.y, expected.y, 0.01 + 1.6 * slope);
                EXPECT_NEAR(pin.centre.z, 1, 0.02);
                EXPECT_GT(pin.lowest, -0.002);
                EXPECT_LT(pin.highest, slope > 0 ? 0.2 : 0.002); // the pin's edge is one of the heights
            }
}

// They hand on the surface. Without one they have done nothing, whatever the part before has shown.
TEST_F(AlignedScan, IsNotMeasuredWithoutASurface) {
    std::vector<RvoElementItem*> items;
    for (const RvoCommand command : {RvoCommand_VibrationCorrection, RvoCommand_SurfaceTransform,
                                     RvoCommand_MeshProjection, RvoCommand_TopViewResample})
        items.push_back(job.add(RvoItemType_Transform, command));
    // The pass in the middle shows that the first one's status doesn't stay, the last one that the
    // items recover.
    for (const bool isThere : {true, false, true}) {
        if (isThere) {
            scan([](z64f, z64f) { return 5; });
        } else {
            // Overwrites the samples of the scan before and only has the surface read them again.
            // Apply still returns 1 without a surface, so the items' status alone tells the
            // difference.
            std::ranges::fill(heights, noHeight);
            RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(RvoElement_SurfaceData(job), 0);
        }
        ASSERT_EQ(RvoElement_Apply(job), 1);
        for (RvoElementItem* item : items)
            EXPECT_EQ(RvoElementItem_IsMeasured(item) != 0, isThere) << item->block.Command;
    }
}

TEST_F(AlignedScan, MovesByTheHostsCoordinate) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_SurfaceTransform);
    RvoElementItem_SetDecision(item, 1);
    // The origin is the pin's foot on the plate at 5 mm, so the pin's top, 1 mm higher, must come
    // out at (0, 0, 1). The second run must not move it further.
    RvoElementItem_SetCoordinate(item, {.X = 10, .Y = 5, .Z = 5, .C = 90});
    scan([](z64f, z64f) { return 5; });
    for (const z32s run : {1, 2}) {
        ASSERT_EQ(RvoElement_Apply(job), 1) << run;
        EXPECT_LT(lengthOf(output().centre - zPoint3d64f{0, 0, 1}), 0.01) << run;
        // The host gets the motion into the frame, whose x axis is the maps' y axis.
        RvoTransform3D motion;
        ASSERT_EQ(RvoElement_TransformMatrix(job, &motion.r00), 1);
        EXPECT_LT(lengthOf(pointToOuter(motion, {10, 7, 5}) - zPoint3d64f{2, 0, 0}), 1e-9);
    }
    // The picture is drawn where the frame lies in the maps.
    const auto drawn = itemsOf<zPoint3d32f>(RvoElementItem_OutputData(item));
    ASSERT_EQ(drawn.count, 12);
    // Point 8 is the frame's origin in map coordinates. Point 9 lies more than 1 mm further along
    // y, the direction that C = 90 gives the frame's x axis.
    EXPECT_LT(lengthOf(toDouble(drawn[8]) - zPoint3d64f{10, 5, 5}), 1e-5);
    EXPECT_GT(drawn[9].y, 5 + 1);
    EXPECT_EQ(RvoElementItem_DisplayMode(item), 12);
}

// The mesh moves once, however often the job runs on it; the next mesh moves too.
TEST_F(AlignedScan, MovesAMeshOnce) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_SurfaceTransform);
    RvoElementItem_SetDecision(item, 1);
    RvoElementItem_SetCoordinate(item, {.X = 3, .Y = 2, .Z = 1, .C = 90});
    RvoGlobalParams_SetMeshOutputUsed(job.params(), 1);
    for (const z32s mesh : {1, 2}) {
        RvoGeomBcd* const given = gridMesh(30, 20, [](z32s x, z32s) { return 0.1 * x; }).release();
        RVOElementSurfaceData_SetBcdFile(RvoElement_SurfaceData(job), given, 1);
        for (const z32s run : {1, 2, 3}) {
            if (run == 3) RvoElementItem_SetCoordinate(item, {.X = 3, .Y = 2, .Z = 1, .C = 0});
            ASSERT_EQ(RvoElement_Apply(job), 1);
            const zPoint3d64f first = toDouble(itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(given))[0]);
            // The first vertex starts at (0, 0, 0), which is (-3, -2, -1) seen from the frame's
            // origin; C = 90 turns that into (-2, 3, -1). Moved again in run 2 it would lie at (1,
            // 5, -2). Run 3 changes the angle and must still start from the mesh as given.
            const zPoint3d64f expected = run == 3 ? zPoint3d64f{-3, -2, -1} : zPoint3d64f{-2, 3, -1};
            EXPECT_LT(lengthOf(first - expected), 1e-5) << mesh << ": " << run;
        }
        RvoElementItem_SetCoordinate(item, {.X = 3, .Y = 2, .Z = 1, .C = 90});
    }
}

// The first output shows the mesh from above, the second one from below.
TEST_F(AlignedScan, ProjectsAMesh) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, 7014);
    RvoElementItem_SetDecision(item, 1);
    RvoElementItem_SetCoordinate(item, {.X = 3, .Y = 2, .Z = 1, .C = 90});
    RvoGlobalParams_SetSurfaceOutputTransUsed(job.params(), 1);
    RvoGeomBcd* const mesh = gridMesh(30, 20, [](z32s x, z32s) { return 0.1 * x; }).release();
    RvoGeomBcd_SetScale(mesh, {0.1, 0.1, 0.001});
    RVOElementSurfaceData_SetBcdFile(RvoElement_SurfaceData(job), mesh, 1);
    for (const z32s run : {1, 2}) {
        ASSERT_EQ(RvoElement_Apply(job), 1);
        ASSERT_TRUE(RvoElementItem_IsMeasured(item));
        const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, 0));
        const zPoint3d64f scale = RvoElement_OutputScale(job, 0), offset = RvoElement_OutputOffset(job, 0);
        z64s count = 0;
        for (z64s y = 0; y < map.rows; ++y)
            for (z64s x = 0; x < map.columns; ++x) {
                if (map.at(y, x) == noHeight) continue;
                // The frame's y axis runs against the mesh's x axis.
                const z64f meshX = 3 - (offset.y + z64f(y) * scale.y);
                // Output y = -7 belongs to mesh x = 10, where the mesh is 0.1 × 10 = 1 high. The
                // frame's origin has Z = 1, so the output height there is 0.
                ASSERT_NEAR(offset.z + map.at(y, x) * scale.z, 0.1 * meshX - 1, 0.02) << x << " " << y;
                ++count;
            }
        // 30 by 20 vertices span 29 × 19 = 551 square millimetres, of which nine tenths must be
        // filled. Without this check an empty map would pass the loop above.
        EXPECT_GT(z64f(count) * scale.x * scale.y, 0.9 * 29 * 19) << run;
    }
    EXPECT_NEAR(item->block.Dimension.x, 29, 0.01);
}

TEST_F(AlignedScan, FollowsThePartToItsTemplate) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_FeatureMatching, {addPlane()});
    scan([](z64f x, z64f) { return 5 + 0.1 * x; });
    ASSERT_EQ(RvoElement_Apply(job), 1);
    // Keeps the plane just measured as the template, so the first part has to be run before this.
    // The next scan is a plane of another height and tilt.
    RvoElement_SetElementReference(job);
    RvoGlobalParams_SetMatchingOption(job.params(), RvoMatchingOption_ReferToTemplate, 1);
    scan([](z64f x, z64f y) { return 7 - 0.05 * x + 0.02 * y; });
    ASSERT_EQ(RvoElement_Apply(job), 1);
    ASSERT_TRUE(RvoElementItem_IsMeasured(item));
    const RvoTransform3D motion = RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(item));
    for (const z64f x : {-4, 10})
        for (const z64f y : {2, 15}) {
            // A plane fixes height and tilt but no place along itself. So points of the new plane
            // are only asked to land somewhere on the template's plane, z = 5 + 0.1 x, not at a
            // certain spot.
            const zPoint3d64f back = pointToOuter(motion, {x, y, 7 - 0.05 * x + 0.02 * y});
            EXPECT_NEAR(back.z, 5 + 0.1 * back.x, 0.002);
        }
}

TEST_F(AlignedScan, StraightensAScanOfATurningPart) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, 7058);
    RvoGlobalParams_SetCalibrationPerformed(job.params(), 1);
    // With the sensor at X = 50, map x = 10 is a radius of 60 mm, and the map's y counts as
    // degrees. The pin at (10, 5) therefore belongs at x = 60 cos 5° - 50 = 9.77 and y = 60 sin 5°
    // = 5.23.
    RvoSensorConfig_SetSensorCoordinate(RvoElement_SensorConfig(job), 0, {.X = 50});
    scan([](z64f, z64f) { return 5; }); // 2 to 17 degrees, seen from 46 to 66 mm
    ASSERT_EQ(RvoElement_Apply(job), 1);
    ASSERT_TRUE(RvoElementItem_IsMeasured(item));
    const Spot pin = output(5);
    const z64f angle = 5 * radiansPerDegree;
    EXPECT_NEAR(pin.centre.x, 60 * std::cos(angle) - 50, 0.05);
    EXPECT_NEAR(pin.centre.y, 60 * std::sin(angle), 0.05);
}

TEST_F(AlignedScan, CorrectsVibration) {
    RvoElementItem* const item = job.add(RvoItemType_Transform, RvoCommand_VibrationCorrection);
    RvoElementItem_SetLowThreshold(item, 1); // the gain
    const auto waves = [](z64f x, z64f) {
        return 3 + 0.02 * std::sin((x - offset.x) / scale.x * 2 * 3.14159265 / 33);
    };
    scan(waves);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_TRUE(RvoElementItem_IsProcessed(item));
    const Map<z32s> left = mapOf<z32s>(RVOElementSurfaceData_HeightMap(RvoElement_SurfaceData(job)));
    z64f sum = 0, squares = 0;
    // Row 10 lies at y = 2.5 mm, well away from the pin, so the deviation comes from what is left
    // of the wave.
    for (z64s x = 0; x < columns; ++x) {
        sum += left.at(10, x);
        squares += z64f(left.at(10, x)) * left.at(10, x);
    }
    const z64f mean = sum / columns, deviation = std::sqrt(squares / columns - mean * mean);
    // A sine of 20 counts, or 0.02 mm, deviates by 20 / √2 = 14.1 counts. At most a fifth of that,
    // 2.8 counts, may remain.
    EXPECT_LT(deviation, 20 / std::sqrt(2) / 5);
}

// ---- frames of measured elements

class MeasuredElements : public testing::Test {
protected:
    // Writes the pose into the item as if it had been measured. The status has to be set too, or
    // the commands would treat the element as missing.
    RvoElementItem* add(z32s type, RvoCoordinate pose, zPoint3d64f size = {}) {
        RvoElementItem* const item = job.add(type, 0);
        item->block.Coordinate = pose;
        item->block.Dimension = size;
        RvoElementItem_SetMeasureStatus(item, 1);
        return item;
    }
    RvoElementItem* addDirected(z32s type, zPoint3d64f position, zPoint3d64f direction) {
        RvoCoordinate pose{.X = position.x, .Y = position.y, .Z = position.z};
        RvoGeomCommon_AngleFromNormal(&pose.A, &pose.B, direction);
        return add(type, pose);
    }
    RvoElementItem* addTransform(z32s command, std::initializer_list<RvoElementItem*> references) {
        RvoElementItem* const item = job.add(RvoItemType_Transform, command, references);
        RvoElementItem_SetSurface(item, RvoElement_SurfaceData(job));
        return item;
    }
    RvoElementItem* addBalls(zPoint3d64f a, zPoint3d64f b, z64f sizeA = 10, z64f sizeB = 10) {
        // A braced list is evaluated from left to right, so ball a is created first and is the
        // group's first reference.
        return job.add(RvoItemType_Group, RvoCommand_GroupSpheres,
                       {add(RvoItemType_Sphere, {.X = a.x, .Y = a.y, .Z = a.z}, {sizeA, sizeA, sizeA}),
                        add(RvoItemType_Sphere, {.X = b.x, .Y = b.y, .Z = b.z}, {sizeB, sizeB, sizeB})});
    }
    // The frame, if there is one.
    static void expectFrame(const RvoElementItem* item, zPoint3d64f origin, zPoint3d64f x, zPoint3d64f z) {
        const RvoTransform3D frame = RvoGeomCommon_Transform3d(item->block.Coordinate);
        EXPECT_LT(lengthOf(originOf(frame) - origin), 1e-9) << frame.tx << " " << frame.ty << " " << frame.tz;
        EXPECT_LT(lengthOf(axisX(frame) - normalized(x)), 1e-9)
            << frame.r00 << " " << frame.r10 << " " << frame.r20;
        EXPECT_LT(lengthOf(axisZ(frame) - normalized(z)), 1e-9)
            << frame.r02 << " " << frame.r12 << " " << frame.r22;
    }
    zResult run(RvoElementItem* item) { return RvoElement_RunItem(job, item, 0); }

    Job job;
};

TEST_F(MeasuredElements, TwoPlanesMeetInTheAxis) {
    // The x axis is the line where the planes meet and the z axis halves the angle between the
    // normals: (0, 0, 1) and (0.7071, 0, 0.7071) add up to (0.7071, 0, 1.7071), or 0.4142 to 1.
    // The two level lines get their origin at y = 0, the upright one at z = 5, midway between the
    // heights 2 and 8.
    const struct {
        const char* name;
        zPoint3d64f pointA, normalA, pointB, normalB, origin, x, z;
    } cases[] = {
        {"45 degrees",
         {3, 7, 0},
         {0, 0, 1},
         {5, 2, 0},
         {1, 0, 1},
         {5, 0, 0},
         {0, 1, 0},
         {0.41421356237, 0, 1}},
        {"a wall", {3, 7, 2}, {0, 0, 1}, {5, 2, 9}, {1, 0, 0}, {5, 0, 2}, {0, 1, 0}, {1, 0, 1}},
        {"two walls", {3, 7, 2}, {0, 1, 0}, {5, 2, 8}, {1, 0, 0}, {5, 7, 5}, {0, 0, -1}, {1, 1, 0}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        RvoElementItem* const a = addDirected(RvoItemType_Plane, test.pointA, test.normalA);
        RvoElementItem* const b = addDirected(RvoItemType_Plane, test.pointB, test.normalB);
        RvoElementItem* const item = addTransform(
            RvoCommand_Orthogonality, {job.add(RvoItemType_Group, RvoCommand_GroupPlanesDetected, {a, b})});
        ASSERT_EQ(run(item), 1);
        EXPECT_TRUE(RvoElementItem_IsMeasured(item));
        expectFrame(item, test.origin, test.x, test.z);
    }
    RvoElementItem* const a = addDirected(RvoItemType_Plane, {0, 0, 1}, {0, 0, 1});
    // The normals differ by about 0.6 degrees, too little for a reliable line. The run then still
    // returns 1 but leaves no frame.
    RvoElementItem* const b = addDirected(RvoItemType_Plane, {9, 0, 2}, {0.01, 0, 1});
    RvoElementItem* const item = addTransform(RvoCommand_Orthogonality, {a, b});
    EXPECT_EQ(run(item), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(item)); // nearly parallel
    EXPECT_EQ(RVOElementSurfaceData_TransItem(RvoElement_SurfaceData(job)), nullptr);
}

TEST_F(MeasuredElements, AlignNothingBeforeTheyAreMeasured) {
    RvoElementItem* const missing = addDirected(RvoItemType_Plane, {0, 0, 1}, {0, 0, 1});
    // Takes back the status that add() has set. The element is given twice below for commands that
    // want two references.
    RvoElementItem_SetStatus(missing, 0);
    for (const z32s command : {RvoCommand_Flatness, RvoCommand_Orthogonality, RvoCommand_FreeContourAlign,
                               RvoCommand_BallBar, RvoCommand_BallBarPlane, RvoCommand_CylinderFrame}) {
        RvoElementItem* const item = addTransform(command, {missing, missing});
        item->block.Coordinate.X = 77;
        EXPECT_EQ(run(item), 1) << command;
        EXPECT_FALSE(RvoElementItem_IsMeasured(item)) << command;
        EXPECT_EQ(item->block.Coordinate.X, 77) << command;
    }
}

TEST_F(MeasuredElements, AContourIsTheFrame) {
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    const RvoCoordinate pose{.X = 10, .Y = 5, .Z = 3, .C = 30};
    const zPoint3d64f x = {std::cos(30 * radiansPerDegree), 0.5, 0};
    for (z32u mode = 0; mode < 8; ++mode) {
        RVOElementSurfaceData_SetRotationTransform(surface, mode, 0);
        RvoElementItem* const item =
            addTransform(RvoCommand_FreeContourAlign, {add(RvoItemType_Contour, pose)});
        ASSERT_EQ(run(item), 1);
        RvoTransform3D frame;
        ASSERT_EQ(RvoElement_TransformMatrix(job, &frame.r00), 1);
        // frame leads from the output to the job, so its inverse, applied after the orientation,
        // leads from the map to the output. There the contour's origin must lie at zero.
        const RvoTransform3D onMap =
            rigidInverse(frame) * surface->RotationTrans; // from the map to the output
        EXPECT_LT(lengthOf(pointToOuter(onMap, {10, 5, 3})), 1e-9) << mode;
        const zPoint3d64f along = vectorToOuter(surface->RotationTrans, {1, 0, 0});
        EXPECT_LT(lengthOf(vectorToOuter(onMap, x) - along), 1e-9) << mode;
    }
}

TEST_F(MeasuredElements, BodiesGiveFrames) {
    const auto balls = [&](zPoint3d64f a, zPoint3d64f b) {
        return addTransform(RvoCommand_BallBar, {addBalls(a, b)});
    };
    RvoElementItem* item = balls({0, 0, 0}, {-100, 10, 0});
    EXPECT_EQ(run(item), 1);
    // The origin is the middle between the balls. The x axis joins them and is turned round here
    // to point towards positive x, because they lie mainly along x.
    expectFrame(item, {-50, 5, 0}, {100, -10, 0}, {0, 0, 1});
    item = balls({0, 0, 0}, {10, -10, 5}); // as near to x as to y: as it is
    EXPECT_EQ(run(item), 1);
    // The z axis is the job's, made square to x: (0, 0, 1) - 5/225 × (10, -10, 5) is parallel to
    // (-5, 5, 20).
    expectFrame(item, {5, -5, 2.5}, {10, -10, 5}, {-5, 5, 20});

    // The nominal distance is a test when it is set.
    for (const z64f length : {100.4, 100.6}) {
        item = balls({0, 0, 0}, {length, 0, 0});
        RvoElementItem_SetDecision(item, 1);
        RvoElementItem_SetLowThreshold(item, 100);
        // The low threshold is the nominal distance and the high one the allowed difference, so
        // 99.5 to 100.5 passes.
        RvoElementItem_SetHighThreshold(item, 0.5);
        EXPECT_EQ(run(item), 1);
        EXPECT_EQ(RvoElementItem_IsMeasured(item) != 0, length < 100.5);
    }

    RvoElementItem* const cylinder = addDirected(RvoItemType_Cylinder, {1, 2, 3}, {-1, 0.1, 0});
    item = addTransform(RvoCommand_CylinderFrame,
                        {job.add(RvoItemType_Group, RvoCommand_GroupCylinders, {cylinder})});
    EXPECT_EQ(run(item), 1);
    expectFrame(item, {1, 2, 3}, {1, -0.1, 0}, {0, 0, 1});
    item = addTransform(RvoCommand_CylinderFrame, {addDirected(RvoItemType_Cylinder, {1, 2, 3}, {0, 0, 1})});
    // With x along an upright axis, z can't point up as well. Unlike elements not yet measured,
    // this makes the run return 0.
    EXPECT_EQ(run(item), 0); // it stands
    EXPECT_FALSE(RvoElementItem_IsMeasured(item));
}

TEST_F(MeasuredElements, ABarOnAPlaneStandsOnTheChosenBall) {
    const zPoint3d64f low = {0, 0, 10}, high = {0, 50, 20};
    // Mode 0 takes the lower ball, 1 the higher and 2 the bigger one, whichever comes first in the
    // group.
    const struct {
        z32s mode;
        zPoint3d64f first, second;
        z64f sizeFirst, sizeSecond;
        zPoint3d64f origin;
    } cases[] = {
        {0, low, high, 10, 10, low},  {0, high, low, 10, 10, low},  {1, low, high, 10, 10, high},
        {1, high, low, 10, 10, high}, {2, low, high, 10, 12, high}, {2, low, high, 12, 10, low},
    };
    for (const auto& test : cases) {
        RvoElementItem* const plane = addDirected(RvoItemType_Plane, {9, 9, 0}, {0, 0, 1});
        RvoElementItem* const group = addBalls(test.first, test.second, test.sizeFirst, test.sizeSecond);
        RvoElementItem* const item = addTransform(RvoCommand_BallBarPlane, {plane, group});
        RvoElementItem_SetSensitivity2(item, test.mode);
        EXPECT_EQ(run(item), 1);
        // z is the plane's normal and y points from the chosen ball towards the other one. From
        // low that is +y, which makes x +1; from high, at y = 50, it is -y and x becomes -1.
        expectFrame(item, test.origin, {test.origin.y > 0 ? -1.0 : 1.0, 0, 0}, {0, 0, 1});
        const RvoElementItem* const first = referencesOf(*group)[0]; // has become the ball at the origin
        EXPECT_EQ(first->block.Coordinate.Y, test.origin.y);
        // The size has to move along with the position: with 10 for low and 12 for high, mode 2
        // puts the ball of 12 first.
        EXPECT_EQ(first->block.Dimension.x, std::max(test.sizeFirst, test.sizeSecond));
    }
}

}
