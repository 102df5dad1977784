// A host's way from a scan to all the planes in it.
#include "ElementTree/Job.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "SurfaceGeometry/RvoSegmentPlanes.h"

#include <cmath>
#include <random>

namespace {

constexpr z64s rows = 300, columns = 400;
constexpr zPoint3d64f scale = {0.02, 0.025, 0.001}, offset = {-3.2, 10, 5};
constexpr z64f ridge = 5, slope = 0.4; // mm from the first column, mm per mm

// A roof with a ridge along the columns, as a sensor sees it: with noise, and with some pixels missing.
TEST(PlaneSegmentation, FindsTheSidesOfARoof) {
    std::mt19937 random(5);
    std::normal_distribution<z64f> noise(0, 4);
    std::vector<z16s> heights;
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            const z64f height = -slope * std::abs(z64f(x) * scale.x - ridge) / scale.z + noise(random);
            heights.push_back((3 * y + 7 * x) % 29 ? z16s(std::lround(height)) : z16s(-32768));
        }
    for (const z32s command : {RvoCommand_PlaneSegments, RvoCommand_PlaneSegmentsAll}) {
        SCOPED_TRACE(command);
        Job job;
        RvoElementItem* const item = job.add(RvoItemType_Plane, command);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns, rows, 0),
                  1);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
        ASSERT_EQ(RvoElement_Apply(job), 1);

        EXPECT_TRUE(RvoElementItem_IsProcessed(item));
        const auto planes = itemsOf<RvoPlaneParam>(RvoElementItem_ExtraParams(item));
        ASSERT_EQ(planes.count, 2);
        const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
        for (const RvoPlaneParam& plane : planes) {
            const z64f x = plane.point.x - offset.x, side = x < ridge ? -1 : 1;
            EXPECT_NEAR(plane.normal.x / plane.normal.z, side * slope, 0.0005);
            EXPECT_NEAR(plane.normal.y, 0, 0.0005);
            EXPECT_NEAR(plane.point.z - offset.z, -slope * std::abs(x - ridge), 0.0005);
            EXPECT_EQ(mask.at(151, side < 0 ? 50 : 350), plane.planeIndex);
        }
    }
}

}
