#include "ElementTree/Job.h"
#include "Maps.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElementTools.h"

#include <random>

namespace {

TEST(ToolRunsTest, CalibrationsRunTheirGridsThemselves) {
    Job job;
    RvoElementItem* calibration = job.add(RvoItemType_Transform, RvoCommand_QcCalibration);
    RvoElementItem* grid = job.add(RvoItemType_Checkerboard, RvoCommand_LineGrid);
    RvoElementItem_AddChildItem(calibration, grid);
    EXPECT_EQ(RvoElement_RunLineGridDetection(job, grid), 1);
    EXPECT_FALSE(RvoElementItem_IsProcessed(grid));
}

TEST(ToolRunsTest, SectionNeedsAMesh) {
    Job job;
    RvoElementItem* contour = job.add(RvoItemType_Contour, RvoCommand_ContourSection);
    EXPECT_EQ(RvoElement_RunPlaneSectionContour(job, contour), 1);
    EXPECT_TRUE(RvoElementItem_IsProcessed(contour));
    EXPECT_FALSE(RvoElementItem_IsMeasured(contour));
}

class BowlTest : public testing::Test {
protected:
    // A paraboloid 4 mm deep with a radius of 25 pixels, in a plane at 0.
    void SetUp() override {
        RVOElementSurfaceData* surface = RvoElement_SurfaceData(job);
        auto heights = mapFrom<z32s>(60, 80, [](z64s y, z64s x) {
            const z64f distance = z64f((y - 30) * (y - 30) + (x - 40) * (x - 40)) / 625;
            return distance < 1 ? z32s(400 * (distance - 1)) : 0;
        });
        auto mask = mapFrom<z16s>(60, 80, [](z64s y, z64s) { return y % 2 ? 1 : 5; });
        ASSERT_EQ(RVOElementSurfaceData_SetHeightMap(surface, heights.release()), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetMaskMap(surface, mask.release()), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetScale(surface, {0.1, 0.2, 0.01}), 1);
        for (RvoElementItem* item : {bowl, plane}) RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetDeviation(plane, 0.02);
    }
    void run() {
        RvoElementItem_SetStatus(bowl, 0);
        EXPECT_EQ(RvoElement_RunRvoBowlVolume(job, bowl), 1);
    }

    Job job;
    RvoElementItem* plane = job.add(RvoItemType_Plane, RvoCommand_PlaneDrawn);
    RvoElementItem* bowl = job.add(RvoItemType_Volume, RvoCommand_VolumeBowl);
};

TEST_F(BowlTest, NeedsAMeasuredPlane) {
    run();
    EXPECT_FALSE(RvoElementItem_IsProcessed(bowl));
    RvoElementItem_AddChildItem(bowl, plane);
    run();
    EXPECT_TRUE(RvoElementItem_IsProcessed(bowl));
    EXPECT_FALSE(RvoElementItem_IsMeasured(bowl));
}

TEST_F(BowlTest, MeasuresVolumeDepthAndSlices) {
    const z64f volume = 3.141592653589793 * 625 * 0.1 * 0.2 * 4 / 2;
    RvoElementItem_AddChildItem(bowl, plane);
    RvoElementItem_SetMeasureStatus(plane, 1);
    RvoElementItem_CreateExtraType(bowl, RvoItemDataType_zPoint64f, 3);
    for (const z64f level : {-1.0, volume / 2, 2 * volume}) {
        const zPoint64f slice = {level, 99};
        zArrayList_Add(RvoElementItem_ExtraParams(bowl), &slice);
    }
    run();
    EXPECT_TRUE(RvoElementItem_IsMeasured(bowl));
    EXPECT_EQ(RvoElementItem_DimensionX(bowl), -4);
    EXPECT_NEAR(RvoElementItem_DimensionZ(bowl), volume, 1);
    const auto slices = itemsOf<zPoint64f>(RvoElementItem_ExtraParams(bowl));
    EXPECT_EQ(slices[0].y, -4);
    EXPECT_NEAR(slices[1].y, 4 * (std::sqrt(0.5) - 1),
                0.02); // the volume grows with the square of the height
    EXPECT_EQ(slices[2].y, 0);
    EXPECT_NEAR(RvoElementItem_DimensionY(bowl), 2, 0.05); // half of the depth

    SetUp(); // the lowest depth leaves out the deepest part, where the area grows with the height
    RvoElementItem_SetLowThreshold(bowl, 20);
    run();
    EXPECT_NEAR(RvoElementItem_DimensionX(bowl), 4 * (0.2 - 1), 0.05);
}

// A flat floor of any depth: 3.409 mm are no multiple of ten steps.
TEST_F(BowlTest, FindsTheFloorOfTraysAndLeavesTheMapsAlone) {
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RvoElementItem_AddChildItem(bowl, plane);
    RvoElementItem_SetMeasureStatus(plane, 1);
    RvoElementItem_SetDecision(bowl, 1); // fills gaps
    RVOElementSurfaceData_SetScale(surface, {0.1, 0.2, 0.001});
    for (z32s depth = 3400; depth < 3412; ++depth) {
        auto heights = mapFrom<z32s>(60, 80, [=](z64s y, z64s x) {
            const z64f distance = std::hypot(z64f(y - 30), z64f(x - 40));
            return -z32s(std::clamp((25 - distance) / 6, 0.0, 1.0) * depth);
        });
        auto mask = mapFrom<z16s>(60, 80, [](z64s y, z64s x) { return (7 * y + x) % 23 ? 1 : 0; });
        const auto given = rowsOf<z32s>(heights);
        const auto seen = rowsOf<z16s>(mask);
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        run();
        EXPECT_NEAR(RvoElementItem_DimensionX(bowl), -0.001 * depth, 0.015);
        EXPECT_EQ(rowsOf<z32s>(RVOElementSurfaceData_HeightMap(surface)), given);
        EXPECT_EQ(rowsOf<z16s>(RVOElementSurfaceData_MaskMap(surface)), seen);
    }
}

// Noise widens the area at the rim; the depth doesn't follow.
TEST_F(BowlTest, MeasuresTheSameWithNoise) {
    constexpr z64f pitch = 0.05, step = 0.001, radius = 5; // 1 mm deep
    const struct {
        const char* name;
        z64f (*depth)(z64f distance); // from 0 in the middle to 1 at the rim
        z64f average, lowest;         // without a tenth of the area
    } forms[] = {{"paraboloid", [](z64f r) { return 1 - r * r; }, 0.5, -0.9},
                 {"flat pocket", [](z64f) { return 1.0; }, 1, -1},
                 {"cone", [](z64f r) { return 1 - r; }, 1 / 3.0, std::sqrt(0.1) - 1}};
    RvoElementItem_AddChildItem(bowl, plane);
    RvoElementItem_SetMeasureStatus(plane, 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    for (const auto& form : forms)
        for (const z64f noise : {0, 2, 8}) {
            SCOPED_TRACE(testing::Message() << form.name << ", " << noise);
            std::mt19937 random(5);
            std::normal_distribution<z64f> normal(0, noise + 1e-9);
            auto heights = mapFrom<z32s>(300, 300, [&](z64s y, z64s x) {
                const z64f distance = std::hypot(z64f(x) - 150, z64f(y) - 150) * pitch / radius;
                return z32s(std::lround((distance < 1 ? -form.depth(distance) / step : 0) + normal(random)));
            });
            auto mask = mapFrom<z16s>(300, 300, [](z64s, z64s) { return 1; });
            RVOElementSurfaceData_SetHeightMap(surface, heights.release());
            RVOElementSurfaceData_SetMaskMap(surface, mask.release());
            RVOElementSurfaceData_SetScale(surface, {pitch, pitch, step});
            RvoElementItem_SetDeviation(plane, noise * step);
            RvoElementItem_SetLowThreshold(bowl, 10);
            run();
            EXPECT_NEAR(RvoElementItem_DimensionY(bowl), form.average, 0.003);
            EXPECT_NEAR(RvoElementItem_DimensionZ(bowl), form.average * 3.14159265 * radius * radius, 0.3);
            EXPECT_NEAR(RvoElementItem_DimensionX(bowl), form.lowest, 0.02);
        }
}

// Heights count from the plane, unless it has aligned the map.
TEST_F(BowlTest, MeasuresBowlsInSlantingFaces) {
    constexpr z64f pitch = 0.3125, step = 0.0002, radius = 13, depth = 0.25;
    constexpr zPoint3d64f offset = {-25, -20, 3};
    RvoElementItem_AddChildItem(bowl, plane);
    RvoElementItem_SetMeasureStatus(plane, 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    for (const z64f slope : {0.002, 0.014, -0.3})
        for (const bool isAligned : {false, true}) {
            SCOPED_TRACE(slope);
            auto heights = mapFrom<z32s>(160, 160, [&](z64s row, z64s column) {
                const z64f x = z64f(column) * pitch + offset.x, y = z64f(row) * pitch + offset.y,
                           distance = std::hypot(x - 1, y - 5) / radius;
                const z64f bowlDepth = distance < 1 ? depth * (1 - distance * distance) : 0;
                return z32s(std::lround(((isAligned ? 0 : slope * x + 1 - offset.z) - bowlDepth) / step));
            });
            auto mask = mapFrom<z16s>(160, 160, [](z64s, z64s) { return 1; });
            RVOElementSurfaceData_SetHeightMap(surface, heights.release());
            RVOElementSurfaceData_SetMaskMap(surface, mask.release());
            RVOElementSurfaceData_SetScale(surface, {pitch, pitch, step});
            RVOElementSurfaceData_SetOffset(surface, offset);
            const z64f tilt = std::atan(std::abs(slope)) / radiansPerDegree;
            RvoElementItem_SetCoordinate(plane, {.Z = 1, .A = tilt, .B = slope > 0 ? 180.0 : 0});
            RvoElementItem_SetDecision3(plane, isAligned);
            RvoElementItem_SetDeviation(plane, 0.0001);
            run();
            EXPECT_NEAR(RvoElementItem_DimensionZ(bowl), 3.14159265 * radius * radius * depth / 2, 0.5);
        }
}

// A notch in the edge of a part, a groove across it and a step hold nothing. Rows that are missing don't open
// a bowl.
TEST_F(BowlTest, NeedsARimAllAround) {
    using Depth = bool (*)(z64f x, z64f y);
    const struct {
        const char* name;
        Depth isDeep;
        bool isBowl;
    } parts[] = {
        {"pocket", [](z64f x, z64f y) { return std::abs(x) < 20 && std::abs(y) < 15; }, true},
        {"notch", [](z64f x, z64f y) { return x > 20 && std::abs(y) < 15; }, false},
        {"groove", [](z64f, z64f y) { return std::abs(y) < 15; }, false},
        {"step", [](z64f x, z64f) { return x > 10; }, false},
        {"pocket at the edge", [](z64f x, z64f y) { return x > 10 && x < 52 && std::abs(y) < 15; }, true}};
    RvoElementItem_AddChildItem(bowl, plane);
    RvoElementItem_SetMeasureStatus(plane, 1);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    for (const auto& part : parts)
        for (const bool hasMissingRows : {false, true}) {
            SCOPED_TRACE(testing::Message() << part.name << hasMissingRows);
            auto heights = mapFrom<z32s>(150, 200, [&](z64s y, z64s x) {
                return part.isDeep(z64f(x) - 100, z64f(y) - 75) ? -200 : 0;
            });
            auto mask = mapFrom<z16s>(150, 200, [&](z64s y, z64s x) { // the part ends within the map
                return std::abs(x - 100) < 60 && std::abs(y - 75) < 50 && !(hasMissingRows && y % 5 == 0);
            });
            RVOElementSurfaceData_SetHeightMap(surface, heights.release());
            RVOElementSurfaceData_SetMaskMap(surface, mask.release());
            RvoElementItem_SetDecision(bowl, hasMissingRows);
            run();
            EXPECT_EQ(RvoElementItem_IsMeasured(bowl) != 0, part.isBowl);
            if (part.isBowl) {
                EXPECT_NEAR(RvoElementItem_DimensionY(bowl), 2, hasMissingRows ? 0.1 : 0.02);
            }
        }
}

}
