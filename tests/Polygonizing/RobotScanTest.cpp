// A robot moves a line sensor over a tilted plane.
#include "DataManage/SurfaceFixture.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "Polygonizing/RvoActiveRobotStitching.h"
#include "Polygonizing/RvoMultiFrameMatching.h"
#include "Utilities/SeededRandom.h"

#include <numbers>

namespace {

class RobotScanTest : public SurfaceFixture {
protected:
    static constexpr z32s columns = 200, rows = 160;
    static constexpr zPoint3d64f scale = {0.1, 0.1, 0.001};

    void SetUp() override {
        SurfaceFixture::SetUp();
        useSensors(1);
        surface->SurfaceOutCount = 1;
        surface->SurfaceOuts[0] = {RvoSurfaceOutputType_Transformed, 1};
        ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
        const RvoCoordinate start = {.X = 100, .Y = 50, .Mode = RvoCoordinateMode_EulerZYX},
                            end = {.X = 100, .Y = 50 + 0.1 * (rows - 1), .Mode = RvoCoordinateMode_EulerZYX};
        RvoGlobalParams_SetRobotScanMode(params, 1, 0);
        RvoGlobalParams_SetRobotStartCoordinate(params, &start);
        RvoGlobalParams_SetRobotCenterCoordinate(params, &start);
        RvoGlobalParams_SetRobotEndCoordinate(params, &end);
    }
    // z rises by `slope` along x and half of that along y.
    void scanPlane(z64f slope, z64f noise) {
        heights.clear();
        for (z32s i = 0; i < rows * columns; ++i) {
            const z64f normal = std::sqrt(-2 * std::log(1 - randomAt(3, 2 * z64u(i)))) *
                                std::cos(2 * std::numbers::pi * randomAt(3, 2 * z64u(i) + 1));
            const z64f z =
                planeAt(slope, 100 + i % columns * scale.x, 50 + i / columns * scale.y) + noise * normal;
            heights.push_back(i % 97 == 0 ? noHeight : z16s(std::lround(z / scale.z)));
        }
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, {}, columns, rows, 0);
    }
    static z64f planeAt(z64f slope, z64f x, z64f y) { return slope * (x - 110) + slope / 2 * (y - 58); }
    zResult run() {
        Owned<RvoActiveRobotStitching> tool;
        EXPECT_EQ(RvoActiveRobotStitching_Construct(tool.out(), nullptr), 1);
        RvoActiveRobotStitching_SetSurface(tool, surface);
        return RvoActiveRobotStitching_Run(tool, item);
    }
    std::vector<z16s> heights;
    Owned<RvoElementItem> item;
};

TEST_F(RobotScanTest, HeightMapsLieOnThePart) {
    for (const z64f slope : {0., 0.3, 0.9})
        for (const z64f noise : {0., 0.01}) {
            SCOPED_TRACE(testing::Message() << slope << " mm per mm, noise " << noise);
            scanPlane(slope, noise);
            ASSERT_EQ(run(), 1);
            EXPECT_TRUE(RvoElementItem_IsMeasured(item));
            const auto map = mapOf<z16s>(surface->sensors[0].slots[0].SurfaceMap);
            ASSERT_TRUE(map);
            const RvoTransform3D frame = RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(item));
            const zPoint3d64f step = RVOElementSurfaceData_OutputScale(surface, 0);
            const zPoint3d64f offset = RVOElementSurfaceData_OutputOffset(surface, 0);
            z64f sum = 0, squares = 0, worst = 0;
            z64s count = 0;
            for (z64s y = 0; y < map.rows; ++y)
                for (z64s x = 0; x < map.columns; ++x) {
                    if (map.at(y, x) == noHeight) continue;
                    const zPoint3d64f p =
                        pointToOuter(frame, {z64f(x) * step.x + offset.x, z64f(y) * step.y + offset.y,
                                             map.at(y, x) * step.z + offset.z});
                    const z64f error = p.z - planeAt(slope, p.x, p.y);
                    ++count;
                    sum += error;
                    squares += error * error;
                    worst = std::max(worst, std::abs(error));
                }
            EXPECT_GT(z64f(count), 0.95 * z64f(map.count()) - 2000);
            EXPECT_LT(std::abs(sum / z64f(count)), 0.0003);
            EXPECT_LT(std::sqrt(squares / z64f(count)), noise > 0 ? 0.009 : 0.001);
            EXPECT_LT(worst, noise > 0 ? 0.06 : 0.002);
        }
}

TEST_F(RobotScanTest, OtherOutputs) {
    scanPlane(0.3, 0);
    RvoElementItem_SetSensitivity2(item, 2);
    ASSERT_EQ(run(), 1);
    RvoGeomBcd* const mesh = RVOElementSurfaceData_BcdFile(surface);
    ASSERT_TRUE(mesh);
    const auto vertices = verticesOf(mesh);
    EXPECT_EQ(vertices.count, rows * columns - (rows * columns + 96) / 97);
    for (const zPoint3d32f v : vertices) ASSERT_NEAR(v.z, planeAt(0.3, v.x, v.y), 0.002);
}

TEST_F(RobotScanTest, NothingIsMeasuredWithoutPoints) {
    Owned<RvoMultiFrameMatching> tool;
    ASSERT_EQ(RvoMultiFrameMatching_Construct(tool.out(), nullptr), 1);
    RvoMultiFrameMatching_SetSurface(tool, surface);
    ASSERT_EQ(RvoMultiFrameMatching_Run(tool, item), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(item));
    scanPlane(0, 0);
    std::fill(heights.begin(), heights.end(), noHeight);
    ASSERT_EQ(RvoMultiFrameMatching_Run(tool, item), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(item));
    scanPlane(0, 0);
    ASSERT_EQ(RvoMultiFrameMatching_Run(tool, item), 1);
    EXPECT_TRUE(RvoElementItem_IsMeasured(item));
}

}
