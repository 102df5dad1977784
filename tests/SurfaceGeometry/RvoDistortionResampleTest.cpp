/*
 * Computes what a sensor would see of a known part on a turning table, and tests that the
 * resampling gives the part back in straight x and y, as a map, as points and as a mesh. The part
 * is a formula, so a result can be checked against heightAt at its own place. SetUp ties the item
 * to the surface and its three outputs, scan stores the maps and the sensor's place, and run
 * starts a new tool for one output. scan must come before run.
 */
#include "DataManage/SurfaceFixture.h"
#include "InfoManage/Items/Items.h"
#include "Maps.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "SurfaceGeometry/RvoDistortionResample.h"

namespace {

// How a part was scanned on the table.
struct Turned {
    const char* name;
    z64f distance, leaning; // of the sensor's line
    // In x mm per column, in y degrees per row, in z mm per count.
    zPoint3d64f scale, offset;
    z64s rows, columns;
    zPoint64f spacing = {}; // of the result; 0: that of the scan
};

// The part, in mm from the axis: a slope with a step along it, and a hole.
z64f heightAt(z64f x, z64f y) { return 3 + 0.1 * x - 0.05 * y + (y > 2 ? 0.5 : 0); }
bool isHole(z64f x, z64f y) { return std::hypot(x - 100, y + 5) < 3; }

class DistortionResampleTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        useSensors(1);
        item = makeItem(RvoItemType_Transform);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetGlobalParams(item, params);
        RvoGlobalParams_SetCalibrationPerformed(params, 1);
        RvoGlobalParams_SetRotationCenterUsed(params, 1, 1);
        RvoGlobalParams_SetPolynRangeX(params, 60);
        RvoGlobalParams_SetPolynRangeY(params, 60);
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 3);
        // The slots match the kinds that run takes: 0 is the map, 1 the points and 2 the mesh.
        z32s slot = 0;
        for (const z32s mode :
             {RvoSurfaceOutputType_Transformed, RvoSurfaceOutputType_PointCloud, RvoSurfaceOutputType_Mesh}) {
            RVOElementSurfaceData_SetSurfaceOutMode(surface, mode, slot);
            RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 1, slot++);
        }
    }
    void scan(const Turned& scan) {
        // The row turns the sensor's line about the axis and the column goes along it. The line
        // starts at distance from the axis and leans off the radius. With 180 degrees it points at
        // the axis, so that distance 120 and x from 0 to 40 lead from 120 mm in to 80.
        const auto place = [&](z64s r, z64s c) {
            const z64f turn = (scan.offset.y + z64f(r) * scan.scale.y) * radiansPerDegree,
                       x = scan.offset.x + z64f(c) * scan.scale.x;
            const z64f line = turn + scan.leaning * radiansPerDegree;
            return zPoint64f{scan.distance * std::cos(turn) + x * std::cos(line),
                             scan.distance * std::sin(turn) + x * std::sin(line)};
        };
        auto heights = mapFrom<z32s>(scan.rows, scan.columns, [&](z64s r, z64s c) {
            const zPoint64f p = place(r, c);
            // At x 100 and y 0 the part is 13 mm high, which gives (13 - 2) / 0.001 = 11000
            // counts. With the offset -10 and the scale 0.0001 it gives 230000, too much for 16
            // bits.
            return z32s(std::lround((heightAt(p.x, p.y) - scan.offset.z) / scan.scale.z));
        });
        auto mask = mapFrom<z16s>(scan.rows, scan.columns, [&](z64s r, z64s c) {
            const zPoint64f p = place(r, c);
            return !isHole(p.x, p.y);
        });
        // release gives up both maps, so the surface has to own them from here on.
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, scan.scale);
        RVOElementSurfaceData_SetOffset(surface, scan.offset);
        RvoSensorConfig_SetSensorCoordinate(config, 0, {.X = scan.distance, .C = scan.leaning});
        RvoGlobalParams_SetWorkingScaleEditable(params, scan.spacing.x > 0);
        RvoGlobalParams_SetResampleMode(params, scan.spacing.x > 0 ? 3 : 1, 1);
        RvoGlobalParams_SetWorkingScaleX(params, scan.spacing.x);
        RvoGlobalParams_SetWorkingScaleY(params, scan.spacing.y);
    }
    // The tool is new for each call, so it carries nothing over from the run before, and the
    // status is set back so that IsProcessed speaks of this run. Both checks hold even where
    // nothing could be measured; a test has to ask IsMeasured for that.
    void run(z32s kind) {
        Owned<RvoDistortionResample> tool;
        ASSERT_EQ(RvoDistortionResample_Construct(tool.out(), nullptr), 1);
        RvoElementItem_SetStatus(item, 0);
        RvoElementItem_SetSensitivity2(item, kind);
        ASSERT_EQ(RvoDistortionResample_Run(tool, item), 1);
        EXPECT_TRUE(RvoElementItem_IsProcessed(item));
    }

    Owned<RvoElementItem> item;
};

// The 600 rows of 0.03 degrees make 18 degrees, the 800 columns of 0.05 mm make 40 mm.
constexpr Turned scans[] = {
    {"outward", 80, 0, {0.05, 0.03, 0.001}, {0, -8, 2}, 600, 800},
    {"leaning", 80, 20, {0.05, 0.03, 0.001}, {0, -12, 2}, 600, 800},
    {"inward, backwards", 120, 180, {0.05, -0.03, 0.001}, {0, 8, 2}, 600, 800},
    {"finer", 80, 0, {0.05, 0.03, 0.001}, {0, -8, 2}, 600, 800, {0.02, 0.02}},
    {"coarser", 80, 0, {0.05, 0.03, 0.001}, {0, -8, 2}, 600, 800, {0.2, 0.2}},
    {"32 bits", 80, 0, {0.05, 0.03, 0.0001}, {0, -8, -10}, 600, 800},
};

TEST_F(DistortionResampleTest, ShowsThePartFromAbove) {
    for (const Turned& test : scans) {
        SCOPED_TRACE(test.name);
        scan(test);
        run(0);
        ASSERT_TRUE(RvoElementItem_IsMeasured(item));
        const Map<z16s> map = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
        const zPoint3d64f scale = RVOElementSurfaceData_OutputScale(surface, 0);
        const zPoint3d64f offset = RVOElementSurfaceData_OutputOffset(surface, 0);
        EXPECT_EQ(scale.x, test.spacing.x > 0 ? test.spacing.x : test.scale.x);
        z64f worst = 0, squares = 0;
        z64s count = 0, inHole = 0;
        for (z64s r = 0; r < map.rows; ++r)
            for (z64s c = 0; c < map.columns; ++c) {
                const z64f x = offset.x + z64f(c) * scale.x, y = offset.y + z64f(r) * scale.y;
                // heightAt jumps by 0.5 at y 2, so a small shift there would look like a large
                // error. Three cells on each side are left out, 0.6 mm at a spacing of 0.2, and at
                // least 0.15 mm.
                if (map.at(r, c) == noHeight || std::abs(y - 2) < 3 * std::max(0.05, scale.y)) continue;
                const z64f error = offset.z + map.at(r, c) * scale.z - heightAt(x, y);
                worst = std::max(worst, std::abs(error));
                squares += error * error;
                ++count;
                // Counts heights that lie more than 0.15 mm inside the rim of the hole.
                inHole += std::hypot(x - 100, y + 5) < 3 - 0.15;
            }
        // Seen outward, 18 degrees between 80 and 120 mm are about 1257 mm^2. The hole takes 28 of
        // them and the strip at the step a little more, so the limit leaves some room at the
        // border.
        EXPECT_GT(z64f(count) * scale.x * scale.y, 1100); // mm^2
        EXPECT_EQ(inHole, 0);
        // Rounding to whole counts alone gives an error of 1 / sqrt(12), or 0.29 counts, so little
        // is left for the resampling itself.
        EXPECT_LT(std::sqrt(squares / z64f(count)), 0.5 * scale.z);
        EXPECT_LT(worst, 3 * scale.z);
    }
}

TEST_F(DistortionResampleTest, HolesKeepTheirSize) {
    for (const Turned& test : scans) {
        SCOPED_TRACE(test.name);
        scan(test);
        run(0);
        const Map<z16s> map = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 0));
        const zPoint3d64f scale = RVOElementSurfaceData_OutputScale(surface, 0);
        const zPoint3d64f offset = RVOElementSurfaceData_OutputOffset(surface, 0);
        z64f cells = 0, sumX = 0, sumY = 0;
        for (z64s r = 0; r < map.rows; ++r)
            for (z64s c = 0; c < map.columns; ++c) {
                const z64f x = offset.x + z64f(c) * scale.x - 100, y = offset.y + z64f(r) * scale.y + 5;
                // x and y start from the middle of the hole. Half a mm beyond the rim still shows
                // a hole that grew, but keeps out the empty cells around the scan.
                if (map.at(r, c) != noHeight || std::hypot(x, y) > 3.5) continue;
                ++cells;
                sumX += x;
                sumY += y;
            }
        // The radius of a disc as large as all empty cells together. At 0.2 mm a cell has 0.04
        // mm^2 and the hole takes about 707 of them: sqrt(707 * 0.04 / pi) is 3.
        const z64f radius = std::sqrt(cells * scale.x * scale.y / std::numbers::pi);
        EXPECT_NEAR(radius, 3, 0.25 * std::max(0.05, scale.x));
        // The mean place of the empty cells tells whether the hole has moved.
        EXPECT_NEAR(sumX / cells, 0, 0.01);
        EXPECT_NEAR(sumY / cells, 0, 0.01);
    }
}

TEST_F(DistortionResampleTest, GivesPointsAndMeshesTheSameShape) {
    for (const Turned& test : scans) {
        SCOPED_TRACE(test.name);
        scan(test);
        run(1);
        ASSERT_TRUE(RvoElementItem_IsMeasured(item));
        const zPoint3d64f scale = RVOElementSurfaceData_OutputScale(surface, 1);
        const zPoint3d64f offset = RVOElementSurfaceData_OutputOffset(surface, 1);
        z64s count = 0;
        for (const zPoint3d16s point :
             itemsOf<zPoint3d16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 1))) {
            if (point.x == noHeight) continue;
            const zPoint3d64f p =
                offset + zPoint3d64f{point.x * scale.x, point.y * scale.y, point.z * scale.z};
            // Rounding to 16 bits can carry a point across the step at y 2, hence the exception
            // for points next to it.
            ASSERT_TRUE(std::abs(p.y - 2) < 0.01 || std::abs(p.z - heightAt(p.x, p.y)) < 0.001)
                << p.x << " " << p.y << " " << p.z << " " << heightAt(p.x, p.y);
            ++count;
        }
        EXPECT_GT(count, test.rows * test.columns / 2);

        run(2);
        ASSERT_TRUE(RvoElementItem_IsMeasured(item));
        RvoGeomBcd* const mesh = RVOElementSurfaceData_BcdFile(surface);
        // count is still that of the points from run(1), so the mesh must have one vertex for each
        // of them.
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), count);
        for (const zPoint3d32f p : itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)))
            ASSERT_TRUE(std::abs(p.y - 2) < 0.3 || std::abs(p.z - heightAt(p.x, p.y)) < 0.001)
                << p.x << " " << p.y << " " << p.z << " " << heightAt(p.x, p.y);
        RvoGeomBcd_UpdateNormal(mesh);
        // The normal of the slope is (-0.1, 0.05, 1) divided by its length, so z is about 0.99. A
        // facet wound the other way would give -0.99.
        const zPoint3d32f normal = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[1000];
        EXPECT_GT(normal.z, 0.9);
    }
}

TEST_F(DistortionResampleTest, LeavesTheOutputsWithoutACalibration) {
    const struct {
        const char* name;
        void (*spoil)(RvoGlobalParams* params, RVOElementSurfaceData* surface);
        z32s kind = 0;
    } cases[] = {
        {"no calibration", [](auto* params, auto*) { RvoGlobalParams_SetCalibrationPerformed(params, 0); }},
        {"no output",
         [](auto*, auto* surface) { RVOElementSurfaceData_SetSurfaceOutEnabled(surface, 0, 0); }},
        {"no such output", [](auto*, auto*) {}, 3},
        {"no turn",
         [](auto*, auto* surface) {
             RVOElementSurfaceData_SetScale(surface, {0.05, 0, 0.001});
         }},
        {"an endless grid", [](auto* params, auto*) { RvoGlobalParams_SetPolynRangeX(params, 1e12); }},
        {"no pixel",
         [](auto*, auto* surface) {
             for (z16s& mark : itemsOf<z16s>(RVOElementSurfaceData_MaskMap(surface))) mark = 0;
         }},
    };
    for (const auto& test : cases) {
        // Builds the fixture anew, as the settings spoiled by one case would otherwise last into
        // the next.
        SetUp();
        scan(scans[0]);
        // Must follow scan, which sets the scale and the mask that two of the cases spoil.
        test.spoil(params, surface);
        run(test.kind);
        EXPECT_FALSE(RvoElementItem_IsMeasured(item)) << test.name;
        EXPECT_FALSE(RVOElementSurfaceData_OutputExists(surface, 0)) << test.name;
    }
}

}
