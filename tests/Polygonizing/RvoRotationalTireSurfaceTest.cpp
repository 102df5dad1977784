#include "Polygonizing/RoundScan.h"

#include "DataManage/OutputSlots.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/RvoGeomBcd.h"
#include "Utilities/Geometry/Vector.h"

#include <map>

namespace {

// A ring with a round profile about the z axis. It has a thicker part, which lies at 30 to 75 degrees when
// the turn is 0.
constexpr z64f ringRadius = 50, thickness = 12, bump = 0.5;
bool isThick(z64f turn) { return turn > 30 && turn < 75; }

z64f fromSurface(zPoint3d64f p, z64f turned) {
    const z64f angle = std::atan2(p.y, p.x) * degreesPerRadian + turned;
    const bool thick = isThick(angle - 360 * std::floor(angle / 360));
    return std::hypot(std::hypot(p.x, p.y) - ringRadius, p.z) - thickness - (thick ? bump : 0);
}

class TireSurface : public testing::Test {
protected:
    enum Output { heights, cloud, mesh };

    void SetUp() override {
        RvoGlobalParams_SetSurfaceOutputTransUsed(job.params(), 1);
        RvoGlobalParams_SetPointCloudOutputUsed(job.params(), 1);
        RvoGlobalParams_SetMeshOutputUsed(job.params(), 1);
        RvoGlobalParams_UpdateSurfaceOutMode(job.params(), 1);
        scan.scale = {0.1, 1, 0.001};
        scan.columns = 230, scan.rows = 360;
        scan.offset = {-11.5, 7, 0}; // the scan begins at 7 degrees
        for (const z64f direction : {25.0, 90.0, 155.0})
            scan.sensors.push_back({.X = ringRadius, .B = direction});
    }
    zResult run(Output output) {
        item->block.Sensitivity2 = output;
        scan.feed(job, [&](zPoint3d64f from, zPoint3d64f up, z32s row) {
            const z64f turned = rate * (scan.offset.y + row * scan.scale.y);
            z64f t = 30;
            for (z32s i = 0; i < 200 && t > 0; ++i) {
                const z64f distance = fromSurface(from + t * up, turned);
                if (distance < 1e-7) return t;
                t -= distance;
            }
            return missed;
        });
        return RvoElement_Apply(job);
    }

    Job job;
    RoundScan scan;
    z64f rate = 1; // of the turn, by what its encoder tells
    RvoElementItem* item = job.add(14, RvoCommand_TireSurface);
};

bool isBesideBump(z64f turn) { return std::abs(turn - 30) < 3 || std::abs(turn - 75) < 3; }

TEST_F(TireSurface, EveryPointLiesOnTheTire) {
    scan.noise = 0.005, scan.missing = 0.1, scan.outliers = 0.02;
    ASSERT_EQ(run(cloud), 1);
    EXPECT_TRUE(RvoElementItem_IsMeasured(item));
    const z32s slot = findOutput(RvoElement_SurfaceData(job), RvoSurfaceOutputType_PointCloud);
    const Map<zPoint3d16s> map = mapOf<zPoint3d16s>(RvoElement_SurfaceOutputMap(job, slot));
    const zPoint3d64f scale = RvoElement_OutputScale(job, slot), offset = RvoElement_OutputOffset(job, slot);
    ASSERT_EQ(map.columns, 360);
    z64f count = 0, off = 0;
    for (z64s row = 0; row < map.rows; ++row)
        for (z64s column = 0; column < 360; ++column) {
            const zPoint3d16s raw = map.at(row, column);
            const zPoint3d64f p = {raw.x * scale.x + offset.x, raw.y * scale.y + offset.y,
                                   raw.z * scale.z + offset.z};
            const z64f turn = std::atan2(p.y, p.x) * degreesPerRadian;
            const bool isOutlier =
                std::abs(std::remainder(turn - z64f(column), 360)) > 0.01; // in its own rows
            if (raw.x == RoundScan::none || isOutlier || isBesideBump(z64f(column))) continue;
            ++count;
            off += std::abs(fromSurface(p, 0)) > 0.03;
        }
    EXPECT_GT(count, 150000);
    EXPECT_LT(off / count, 0.002);
}

// Some of them seem to be seen from behind.
TEST_F(TireSurface, OutliersDontGatherInOnePlace) {
    constexpr z32s fewest = 5;
    scan.outliers = 0.02, scan.outlierSize = 25;
    ASSERT_EQ(run(cloud), 1);
    const z32s slot = findOutput(RvoElement_SurfaceData(job), RvoSurfaceOutputType_PointCloud);
    std::map<std::tuple<z16s, z16s, z16s>, z32s> counts;
    for (const zPoint3d16s p : itemsOf<zPoint3d16s>(RvoElement_SurfaceOutputMap(job, slot)))
        if (p.x != RoundScan::none) ++counts[{p.x, p.y, p.z}];
    EXPECT_GT(counts.size(), 50000);
    for (const auto& [point, count] : counts) EXPECT_LT(count, fewest) << std::get<0>(point);
}

// Of a round profile whose upper and lower sides are seen equally far.
TEST_F(TireSurface, TheMapShowsDistancesWithoutASeam) {
    ASSERT_EQ(run(heights), 1);
    const z32s slot = findOutput(RvoElement_SurfaceData(job), RvoSurfaceOutputType_Transformed);
    const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, slot));
    const zPoint3d64f scale = RvoElement_OutputScale(job, slot), offset = RvoElement_OutputOffset(job, slot);
    ASSERT_EQ(map.columns, 360);
    EXPECT_NEAR(scale.y * z64f(map.rows), 360, 1e-9);
    const z64s quarter = map.rows / 4;
    for (z64s i = -quarter; i < quarter; ++i) { // the tread lies at both ends of the map
        const z64s row = (i + map.rows) % map.rows;
        const auto at = [&](z64s column) { return map.at(row, column) * scale.z + offset.z; };
        for (z64s column = 0; column < 360; ++column) {
            ASSERT_NE(map.at(row, column), RoundScan::none) << row << " " << column;
            if (isBesideBump(z64f(column))) continue;
            const bool thick = isThick(z64f(column));
            EXPECT_NEAR(at(column), at(thick ? 50 : 200), 0.004) << row << " " << column;
        }
        EXPECT_NEAR(at(50) - at(200), bump, 0.05); // seen from the profile's own centre, it would be exact
    }
}

TEST_F(TireSurface, TurnsAsFarAsTheCalibrationSays) {
    rate = 1.05;
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RvoSensorConfig_SetFitAxisPosition(config, RvoAxisSlot_R, 1);
    RvoSensorConfig_SetAxisScaling(config, RvoAxisSlot_R, rate);
    ASSERT_EQ(run(heights), 1);
    const z32s slot = findOutput(RvoElement_SurfaceData(job), RvoSurfaceOutputType_Transformed);
    const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, slot));
    const zPoint3d64f scale = RvoElement_OutputScale(job, slot);
    for (z64s column = 0; column < map.columns; ++column)
        if (const z64f turn = z64f(column) * scale.x; !isBesideBump(turn)) {
            EXPECT_EQ((map.at(0, column) - map.at(0, 0)) * scale.z > bump / 2, isThick(turn)) << turn;
        }
}

// They would move the centre that the distances count from.
TEST_F(TireSurface, StraysChangeNoDistances) {
    const auto distance = [&] {
        EXPECT_EQ(run(heights), 1);
        const z32s slot = findOutput(RvoElement_SurfaceData(job), RvoSurfaceOutputType_Transformed);
        const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(job, slot));
        return map.at(0, 200) * RvoElement_OutputScale(job, slot).z + RvoElement_OutputOffset(job, slot).z;
    };
    const z64f truth = distance();
    scan.outliers = 0.02, scan.outlierSize = 15, scan.missing = 0.2;
    EXPECT_NEAR(distance(), truth, 0.05);
}

TEST_F(TireSurface, TheMeshFacesOutwards) {
    ASSERT_EQ(run(mesh), 1);
    RvoGeomBcd* const found = RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job));
    ASSERT_TRUE(found);
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(found));
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(found));
    ASSERT_GT(RvoGeomBcd_VertexCount(found), 100000);
    z64s inwards = 0, off = 0;
    for (z64s i = 0; i < RvoGeomBcd_VertexCount(found); ++i) {
        const zPoint3d64f p = toDouble(vertices[i]);
        const z64f r = std::hypot(p.x, p.y), part = (r - ringRadius) / r;
        inwards += dot({p.x * part, p.y * part, p.z}, toDouble(normals[i])) < 0;
        off += !isBesideBump(std::atan2(p.y, p.x) * degreesPerRadian) && std::abs(fromSurface(p, 0)) > 0.02;
    }
    EXPECT_LT(inwards, 100);
    EXPECT_LT(off, 100);
}

TEST_F(TireSurface, WithoutInputOrOutputThereIsNoResult) {
    scan.missing = 1;
    EXPECT_EQ(run(cloud), -997);
    EXPECT_FALSE(RvoElementItem_IsMeasured(item));
    scan.missing = 0;
    EXPECT_EQ(run(Output(3)), 0);
    EXPECT_TRUE(RvoGlobalParams_HasErrorMessage(job.params()));
}

}
