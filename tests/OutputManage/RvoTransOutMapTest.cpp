#include "DataManage/SurfaceFixture.h"
#include "Jobs/JobTruth.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "OutputManage/RvoTransOutMap.h"

#include <cmath>
#include <numbers>

namespace {

constexpr z16s none = -32768;
constexpr zPoint3d64f scale = {0.1, 0.2, 0.001}, offset = {3, -2, 1};

// A surface in millimetres that looks different from every side.
z64f surfaceAt(z64f x, z64f y) { return 1.5 + 0.1 * x - 0.05 * y + 0.01 * x * x + 0.004 * x * y; }

class TransOutMapTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        ASSERT_EQ(RvoTransOutMap_Construct(tool.out(), nullptr), 1);
        RvoElementItem_SetSurface(item, surface);
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 2);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, 1, 0);
        RVOElementSurfaceData_SetSurfaceOutMode(surface, 3, 1);
        for (const z32s i : {0, 1}) RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, i);
    }
    // Heights in counts from height(column, row), and an intensity of column + row.
    template <class Height> void fillFrame(z32s columns, z32s rows, Height&& height) {
        Owned<zArray2> heights, mask, intensity;
        ASSERT_EQ(makeMap<z32s>(heights, rows, columns), 1);
        ASSERT_EQ(makeMap<z16s>(mask, rows, columns), 1);
        ASSERT_EQ(makeMap<z8u>(intensity, rows, columns), 1);
        for (z32s y = 0; y < rows; ++y)
            for (z32s x = 0; x < columns; ++x) {
                mapOf<z32s>(heights).at(y, x) = z32s(height(x, y));
                mapOf<z16s>(mask).at(y, x) = 1;
                mapOf<z8u>(intensity).at(y, x) = z8u(x + y);
            }
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetIntensityMap(surface, intensity.release());
        RVOElementSurfaceData_SetScale(surface, scale);
        RVOElementSurfaceData_SetOffset(surface, offset);
    }
    void fillWithSurface() {
        fillFrame(120, 50, [](z32s x, z32s y) {
            const z64f height = surfaceAt(x * scale.x + offset.x, y * scale.y + offset.y);
            return std::lround((height - offset.z) / scale.z);
        });
    }
    zResult run(const RvoTransform3D& frame) {
        RvoTransOutMap_SetTransformation(tool, frame);
        return RvoTransOutMap_Run(tool, item, 0);
    }
    RvoSurfaceDataSlot& slot() { return surface->sensor().slots[0]; }
    Map<z16s> output() { return mapOf<z16s>(slot().SurfaceMap); }

    // Every pixel, taken back from the frame, must lie on the surface, and nearly all of it must be there.
    void expectSurfaceIn(const RvoTransform3D& frame, z64f tolerance = 0.003) {
        const auto map = output();
        ASSERT_TRUE(map);
        z64s count = 0;
        for (z64s y = 0; y < map.rows; ++y)
            for (z64s x = 0; x < map.columns; ++x) {
                if (map.at(y, x) == none) continue;
                const zPoint3d64f seen = {z64f(x) * slot().Scale.x + slot().Offset.x,
                                          z64f(y) * slot().Scale.y + slot().Offset.y,
                                          map.at(y, x) * slot().Scale.z + slot().Offset.z};
                const zPoint3d64f point = pointToOuter(frame, seen);
                ASSERT_NEAR(point.z, surfaceAt(point.x, point.y), tolerance) << x << ' ' << y;
                ++count;
            }
        EXPECT_NEAR(z64f(count), 119 * 49, 119 * 49 * 0.06);
    }

    Owned<RvoElementItem> item;
    Owned<RvoTransOutMap> tool;
};

RvoTransform3D turnedBy(z64f a, z64f b, z64f c) {
    RvoTransform3D frame =
        aboutZ(c * radiansPerDegree) * aboutY(b * radiansPerDegree) * aboutX(a * radiansPerDegree);
    frame.tx = 4;
    frame.ty = -1;
    frame.tz = 2;
    return frame;
}

}

TEST_F(TransOutMapTest, TurnedOutputsShowTheSurfaceWhereItIs) {
    fillWithSurface();
    for (const z64f turn : {0, 7, 40, 90, 135, 180, 270, 350})
        for (const z64f tilt : {0, 4}) {
            if (turn == 0 && tilt == 0) continue;
            SCOPED_TRACE(testing::Message() << turn << " degrees, tilted by " << tilt);
            const RvoTransform3D frame = turnedBy(tilt, -tilt, turn);
            ASSERT_EQ(run(frame), 1);
            expectSurfaceIn(frame);
        }
    EXPECT_TRUE(RVOElementSurfaceData_OutputTransformed(surface));
    EXPECT_FALSE(surface->sensor().slots[1].Exists); // another mode
}

// Single ones, and pairs side by side. Their gaps may be closed with the height beside them.
TEST_F(TransOutMapTest, ReflectionsArentShown) {
    fillWithSurface();
    const Items<z32s> heights = itemsOf<z32s>(surface->frame().HeightMap.get());
    for (z64s i = 130; i + 1 < heights.count; i += 331) {
        heights[i] += z32s(4 / scale.z);
        if (i % 2) heights[i + 1] += z32s(4.5 / scale.z);
    }
    for (const z64f turn : {0, 7, 40, 90}) {
        SCOPED_TRACE(turn);
        const RvoTransform3D frame = turnedBy(0, 0, turn);
        ASSERT_EQ(run(frame), 1);
        expectSurfaceIn(frame, 0.1);
    }
}

// A disc with a bore, and nothing around it.
TEST_F(TransOutMapTest, TurnedPartsKeepTheirSize) {
    constexpr z64f radius = 4, bore = 1.5;
    constexpr zPoint3d64f middle = {9, 3, 0};
    fillFrame(120, 50, [](z32s, z32s) { return 500; });
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    for (z64s y = 0; y < mask.rows; ++y)
        for (z64s x = 0; x < mask.columns; ++x) {
            const z64f r = std::hypot(x * scale.x + offset.x - middle.x, y * scale.y + offset.y - middle.y);
            mask.at(y, x) = r < radius && r > bore;
        }
    for (const z64f turn : {7, 30, 90, 135}) {
        SCOPED_TRACE(turn);
        const RvoTransform3D frame = turnedBy(0, 0, turn);
        ASSERT_EQ(run(frame), 1);
        const zPoint3d64f at = pointToInner(frame, middle);
        z64f inRing = 0, outside = 0;
        for (z64s y = 0; y < output().rows; ++y)
            for (z64s x = 0; x < output().columns; ++x) {
                if (output().at(y, x) == none) continue;
                const z64f r = std::hypot(z64f(x) * slot().Scale.x + slot().Offset.x - at.x,
                                          z64f(y) * slot().Scale.y + slot().Offset.y - at.y);
                (r < radius + 0.15 && r > bore - 0.15 ? inRing : outside) += 1;
            }
        EXPECT_EQ(outside, 0);
        const z64f area = std::numbers::pi * (radius * radius - bore * bore) / (scale.x * scale.y);
        EXPECT_NEAR(inRing, area, 0.01 * area);
    }
}

// Nobody has seen the side of a boss, nor what it hides: whatever is shown lies on the part.
TEST_F(TransOutMapTest, NothingIsShownInTheAirBesideABoss) {
    constexpr z64f radius = 3, height = 3, tolerance = 0.25;
    const zPoint3d64f middle = {9, 3, 1};
    fillFrame(120, 50, [&](z32s x, z32s y) {
        const z64f away = std::hypot(x * scale.x + offset.x - middle.x, y * scale.y + offset.y - middle.y);
        return away < radius ? height / scale.z : 0;
    });
    for (const z64f turn : {-100., 20., 135.}) {
        const RvoTransform3D frame = turnedBy(25, 0, turn);
        ASSERT_EQ(run(frame), 1);
        z64s count = 0;
        for (z64s y = 0; y < output().rows; ++y)
            for (z64s x = 0; x < output().columns; ++x) {
                if (output().at(y, x) == none) continue;
                const zPoint3d64f seen = {z64f(x) * slot().Scale.x + slot().Offset.x,
                                          z64f(y) * slot().Scale.y + slot().Offset.y,
                                          output().at(y, x) * slot().Scale.z + slot().Offset.z};
                const zPoint3d64f p = pointToOuter(frame, seen) - middle;
                const z64f side = std::abs(std::hypot(p.x, p.y) - radius);
                ASSERT_LT(std::min({std::abs(p.z), std::abs(p.z - height), side}), tolerance)
                    << turn << ": " << p.x << ' ' << p.y << ' ' << p.z;
                ++count;
            }
        EXPECT_GT(count, 4000);
    }
}

// A shaft that was seen down to where it is 75 degrees steep, looked at from the side.
TEST_F(TransOutMapTest, TurnedShaftsShowTheirFlanks) {
    constexpr z64f radius = 5, steepest = 75 * radiansPerDegree, tilt = 50;
    constexpr z32s middle = 60, rows = 50;
    const auto isSeen = [&](z64s x) {
        return std::abs(z64f(x - middle)) * scale.x < radius * std::sin(steepest);
    };
    fillFrame(120, rows, [&](z32s x, z32s) {
        return isSeen(x) ? std::sqrt(radius * radius - std::pow((x - middle) * scale.x, 2)) / scale.z : 0;
    });
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    for (z64s i = 0; i < mask.count(); ++i) mask.data[i] = isSeen(i % mask.columns);
    ASSERT_EQ(run(turnedBy(0, tilt, 0)), 1);
    const auto map = output();
    const z64f width = radius * (1 + std::sin(steepest - tilt * radiansPerDegree)) / scale.x; // pixels
    const z64s shown = std::count_if(map.data, map.data + map.count(), [](z16s h) { return h != none; });
    EXPECT_NEAR(z64f(shown), width * rows, 0.03 * width * rows);
}

TEST_F(TransOutMapTest, ShiftedOutputsOnlyGetAnotherOffset) {
    fillWithSurface();
    surface->IntensityOutputMode = 1;
    const RvoTransform3D frame = turnedBy(0, 0, 0);
    ASSERT_EQ(run(frame), 1);
    ASSERT_EQ(output().columns, 120);
    EXPECT_DOUBLE_EQ(slot().Offset.x, offset.x - 4);
    EXPECT_DOUBLE_EQ(slot().Offset.z, offset.z - 2);
    expectSurfaceIn(frame);
    EXPECT_EQ(mapOf<z8u>(slot().IntensityMap).at(3, 100), 103);

    fillFrame(4, 1, [](z32s x, z32s) { return 100000 + 100 * x; }); // too high for 16 bits
    ASSERT_EQ(run(unitTransform), 1);
    EXPECT_EQ(valuesOf<z16s>(slot().SurfaceMap)[1], -50);
    EXPECT_EQ(output().rows, 4);
    EXPECT_EQ(valuesOf<z16s>(slot().SurfaceMap)[4], none);
    EXPECT_DOUBLE_EQ(slot().Offset.z, offset.z + 100.15);
}

// A pose from the surface data's item is one in the job's coordinates, one that is set is not.
TEST_F(TransOutMapTest, PoseOfTheTransformationItem) {
    fillWithSurface();
    Owned<RvoElementItem> pose;
    ASSERT_EQ(RvoElementItem_Construct(pose.out(), nullptr), 1);
    const RvoTransform3D frame = turnedBy(3, 0, 20);
    const RvoCoordinate coordinate = RvoGeomCommon_CoordinateParams(frame);
    RvoElementItem_SetCoordinate(pose, coordinate);
    RVOElementSurfaceData_SetTransItem(surface, pose);
    RVOElementSurfaceData_SetRotationTransform(surface, 2, 0);
    const RvoTransform3D grid = surface->RotationTrans;
    ASSERT_TRUE(RvoGeomCommon_CheckTransformNotZero(grid, 1));

    ASSERT_EQ(RvoTransOutMap_Run(tool, item, 1), 1); // not measured
    expectSurfaceIn(unitTransform);
    RvoElementItem_SetMeasureStatus(pose, 1);
    ASSERT_EQ(RvoTransOutMap_Run(tool, item, 1), 1);
    expectSurfaceIn(rigidInverse(grid) * frame * grid);
    ASSERT_EQ(run(frame), 1);
    expectSurfaceIn(frame);
}

TEST_F(TransOutMapTest, RegionsLimitWhatIsShown) {
    fillFrame(30, 20, [](z32s x, z32s y) { return 10 * x + 1000 * y; });
    RvoElementItem_SetType(item, RvoItemType_Region);
    RvoElementItem_SetDecision(item, 1);
    // Columns 5 to 14, rows 3 to 9, heights 3000 to 8000.
    const auto setRegion = [&](z64f width) {
        const RvoCoordinate centre = {offset.x + 1, offset.y + 1.3, offset.z + 5.5};
        const zPoint3d64f size = {width, 1.4, 5};
        RvoElementItem_SetCoordinate(item, centre);
        RvoElementItem_SetDimension(item, size);
    };
    setRegion(0.1);
    EXPECT_EQ(run(unitTransform), 0);
    EXPECT_EQ(mapOf<z16s>(surface->frame().MaskMap).at(0, 0), 1);
    setRegion(1);
    ASSERT_EQ(run(unitTransform), 1);
    ASSERT_EQ(output().columns, 10);
    ASSERT_EQ(output().rows, 7);
    EXPECT_EQ(output().at(0, 0), 3050);
    EXPECT_EQ(output().at(4, 9), 7140);
    EXPECT_EQ(output().at(5, 0), none);
    EXPECT_DOUBLE_EQ(slot().Offset.x, offset.x + 0.5);
    EXPECT_DOUBLE_EQ(slot().Offset.y, offset.y + 0.6);
    EXPECT_EQ(mapOf<z16s>(surface->frame().MaskMap).at(0, 0), 0);
}

// The lowest level and a level surface are seen, too, and the upper of two levels hides the lower one.
TEST_F(TransOutMapTest, LevelsAndTheirEdges) {
    const RvoTransform3D quarter = aboutZ(90 * radiansPerDegree), tilted = aboutY(30 * radiansPerDegree);
    for (const RvoTransform3D& frame : {quarter, aboutZ(180 * radiansPerDegree)}) {
        fillFrame(40, 40, [](z32s x, z32s) { return x < 20 ? -9000 : 9000; });
        ASSERT_EQ(run(frame), 1);
        z64s low = 0, high = 0;
        for (const z16s value : valuesOf<z16s>(slot().SurfaceMap)) {
            low += value == -9000;
            high += value == 9000;
        }
        EXPECT_GT(low, 19 * 38);
        EXPECT_GT(high, 19 * 38);
    }
    fillFrame(20, 20, [](z32s, z32s) { return -5000; });
    ASSERT_EQ(run(quarter), 1);
    EXPECT_EQ(output().at(output().rows / 2, output().columns / 2), -4000); // with the offset of 1 mm

    fillFrame(100, 20, [](z32s x, z32s) { return x < 50 ? 0 : 2000; });
    ASSERT_EQ(run(tilted), 1);
    const auto map = output();
    const z64s middle = map.rows / 2;
    const auto heightAt = [&](z64f x, z64f z) { // of a point of the old map
        const zPoint3d64f p = pointToInner(tilted, {x + offset.x, offset.y + 2, z + offset.z});
        const z64s column = std::lround((p.x - slot().Offset.x) / scale.x);
        return map.at(middle, column) * slot().Scale.z + slot().Offset.z - p.z;
    };
    EXPECT_NEAR(heightAt(2, 0), 0, 0.1);
    EXPECT_NEAR(heightAt(8, 2), 0, 0.1);
}

TEST_F(TransOutMapTest, ProjectionModesCutAtThePlane) {
    fillFrame(40, 40, [](z32s x, z32s) { return 100 * (x - 20) - 1000; });
    const z32s expected[][2] = {{0, 0}, {none, 0}, {0, none}, {1, 0}, {0, 1}}; // below, above: 1 in the plane
    for (z32s i = 0; i < 10; ++i) {
        const bool isTurned = i >= 5;
        const z32s mode = i % 5;
        SCOPED_TRACE(testing::Message() << mode << (isTurned ? ", turned" : ""));
        RvoTransOutMap_SetProjectionMode(tool, mode);
        ASSERT_EQ(run(isTurned ? aboutZ(180 * radiansPerDegree) : unitTransform), 1);
        const z32s plane = z32s(-slot().Offset.z / slot().Scale.z), middle = z32s(output().rows / 2);
        const auto expect = [&](z64s column, z32s height, z32s rule) {
            const z32s wanted = rule == none ? none : rule == 1 ? plane : plane + height;
            EXPECT_NEAR(output().at(middle, column), wanted, 2);
        };
        expect(isTurned ? 2 + 39 - 10 : 10, -1000, expected[mode][0]);
        expect(isTurned ? 2 + 39 - 30 : 30, 1000, expected[mode][1]);
    }
}

TEST_F(TransOutMapTest, NothingToTurn) {
    EXPECT_EQ(run(aboutZ(1)), 1); // no maps
    fillFrame(10, 10, [](z32s, z32s) { return 0; });
    zArray2_Zero(surface->frame().MaskMap);
    EXPECT_EQ(run(aboutZ(1)), -997);
    EXPECT_EQ(slot().SurfaceMap.get(), nullptr);
    EXPECT_EQ(RvoTransOutMap_Run(tool, nullptr, 0), 1);
}

TEST_F(TransOutMapTest, SameBytesForAnyNumberOfWorkers) {
    fillWithSurface();
    surface->IntensityUsed = 1;
    const auto result = [&] {
        EXPECT_EQ(run(turnedBy(20, 30, 70)), 1);
        return std::pair(valuesOf<z16s>(slot().SurfaceMap), valuesOf<z8u>(slot().IntensityMap));
    };
    const auto alone = result();
    EXPECT_FALSE(alone.second.empty());
    for (const z64u workers : {2, 7}) {
        Owned<RvoJobQueue> queue;
        ASSERT_EQ(RvoJobQueue_Construct(queue.out(), workers, nullptr), 1);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
        EXPECT_EQ(result(), alone);
        RVOElementSurfaceData_SetJobQueue(surface, nullptr);
    }
}

// Clouds are resampled around their sensor. Maps lie where the host says, also those of files.
TEST_F(TransOutMapTest, TopViewOfSensorsWithOtherHeightSteps) {
    const zPoint3d16s cloud = {};
    useSensors(2);
    for (const z32s s : {0, 1}) surface->sensors[s].PointCloud = &cloud;
    fillFrame(7, 5, [](z32s x, z32s y) { return 100 * x + 10 * y; });
    surface->frame().Scale.z = 2 * scale.z;
    surface->SensorIndex = 1;
    fillFrame(3, 3, [](z32s, z32s) { return 900; });
    surface->frame().Scale.z = scale.z;
    ASSERT_EQ(RvoTransOutMap_TopViewRun(tool, item), 1);
    EXPECT_NEAR(output().at(4, 6) * slot().Scale.z + slot().Offset.z, 640 * 2 * scale.z, scale.z);
    EXPECT_NEAR(output().at(2, 2) * slot().Scale.z + slot().Offset.z, 900 * scale.z, scale.z);
    for (const z32s s : {0, 1}) surface->sensors[s].PointCloud = nullptr;
    ASSERT_EQ(RvoTransOutMap_TopViewRun(tool, item), 1);
    EXPECT_DOUBLE_EQ(slot().Offset.x, offset.x);
    EXPECT_NEAR(output().at(2, 2) * slot().Scale.z + slot().Offset.z,
                surface->frame().Offset.z + 900 * scale.z, scale.z);
}

TEST_F(TransOutMapTest, TopViewOfAllSensors) {
    const zPoint3d16s cloud = {};
    useSensors(2);
    for (const z32s s : {0, 1}) surface->sensors[s].PointCloud = &cloud;
    surface->IntensityOutputMode = 1;
    fillFrame(7, 5, [](z32s x, z32s y) { return 40000 + 10 * x + y; });
    surface->SensorIndex = 1;
    fillFrame(3, 3, [](z32s x, z32s) { return x == 0 ? 50000 : 30000; });
    ASSERT_EQ(RvoTransOutMap_TopViewRun(tool, item), 1);
    EXPECT_EQ(surface->SensorIndex, 1);
    const auto map = output();
    ASSERT_EQ(map.columns, 7);
    ASSERT_EQ(map.rows, 5);
    EXPECT_EQ(map.at(1, 2), 10000); // heights count from 40000
    EXPECT_EQ(map.at(1, 3), 31);
    EXPECT_EQ(map.at(4, 6), 64);
    EXPECT_EQ(mapOf<z8u>(slot().IntensityMap).at(1, 2), 0);
    EXPECT_EQ(mapOf<z8u>(slot().IntensityMap).at(4, 6), 10);
    EXPECT_DOUBLE_EQ(slot().Offset.x, -3 * scale.x);
    EXPECT_DOUBLE_EQ(slot().Offset.z, 40);
}

TEST(TopView, SaysWhichSensorsSeeNothing) {
    const struct {
        std::vector<z32s> blind;
        std::string told;
    } cases[] = {{{}, ""},
                 {{0}, "Sensor 1 has no usable input data"},
                 {{1}, "Sensor 2 has no usable input data"},
                 {{2}, "Sensor 3 has no usable input data"},
                 {{0, 2}, "Sensors 1, 3 have no usable input data"}};
    for (const bool areClouds : {false, true})
        for (const auto& [blind, told] : cases) {
            MadeJob job;
            ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_TopViewResample), 1);
            SimulatedScan scan;
            scan.add(Plane{});
            scan.sensors.assign(3, {.columns = 60, .rows = 40});
            for (const z32s sensor : blind) scan.sensors[z64u(sensor)].isBlind = true;
            job.start();
            scan.feed(job, areClouds);
            ASSERT_EQ(RvoElement_Apply(job), 1);
            EXPECT_EQ(job.message().empty(), told.empty()) << job.message();
            EXPECT_NE(job.message().find(told), std::string::npos) << areClouds << job.message();
        }
}

TEST(TopView, ShowsHeightsAsTheFirstSensorDoes) {
    for (const bool isFirstBlind : {false, true}) {
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_TopViewResample), 1);
        SimulatedScan scan;
        const auto slope = [](z64f x, z64f) { return 0.1 * x; };
        scan.add(Relief{slope});
        scan.sensors = {{.pose = {.Z = -3}, .columns = 40, .rows = 30, .isBlind = isFirstBlind},
                        {.pose = {.Z = 2}, .columns = 100, .rows = 80}};
        job.start();
        scan.feed(job, true);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        const auto truth = [&](z64f x, z64f y) { return slope(x, y) + 3; };
        job.expectMap(RvoSurfaceOutputType_Transformed, truth, 0.01, 0.02, 0.7);
    }
}

// Side by side, with a gap or an overlap, a little further along.
TEST(TopView, ShowsSensorsWhereTheyStand) {
    for (const bool areClouds : {false, true})
        for (const z64f distance : {9., 10., 13.}) {
            SCOPED_TRACE(testing::Message() << areClouds << " " << distance);
            MadeJob job;
            ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_TopViewResample), 1);
            SimulatedScan scan;
            const auto slope = [](z64f x, z64f y) { return 0.1 * x - 0.2 * y; };
            scan.add(Relief{slope});
            scan.sensors = {{.columns = 100, .rows = 80},
                            {.pose = {.X = distance, .Y = 2}, .columns = 100, .rows = 80}};
            job.start();
            scan.feed(job, areClouds);
            ASSERT_EQ(RvoElement_Apply(job), 1);
            job.expectMap(RvoSurfaceOutputType_Transformed, slope, 0.01, 0.02, 0.5);
        }
}

// Clouds are resampled around the sensor, maps keep the host's offset.
TEST(TopView, ShowsMapsWhereTheHostSaysThatTheyLie) {
    for (const bool isReversed : {false, true}) {
        MadeJob job;
        ASSERT_EQ(RvoElement_CreateBuildInTree(job, RvoCommand_TopViewResample), 1);
        SimulatedScan scan;
        const auto slope = [](z64f x, z64f y) { return 0.1 * x - 0.2 * y; };
        scan.add(Relief{slope});
        scan.sensors = {{.columns = 60, .rows = 40, .startX = 3, .startY = -8, .isXReversed = isReversed}};
        job.start();
        scan.feed(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        const zPoint3d64f given = {isReversed ? -8.9 : 3, -8, 7};
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.1, 0.1, 0.001}, given, 60, 40, 0);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        const auto truth = [&](z64f x, z64f y) { return slope(x, y) + 7; };
        job.expectMap(RvoSurfaceOutputType_Transformed, truth, 0.002, 0.01);
    }
}
