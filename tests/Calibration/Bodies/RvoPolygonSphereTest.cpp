#include "Calibration/BodyChecks.h"

#include "Calibration/Bodies/RvoPolygonSphere.h"
#include "InfoManage/Job/RvoGlobalParams.h"

namespace {

class PolygonSphereTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(params.out(), nullptr), 1);
        ASSERT_EQ(RvoPolygonSphere_Construct(target.out(), nullptr), 1);
        ASSERT_EQ(RvoPolygonSphere_SetGlobalParams(target, params), 1);
        ASSERT_EQ(RvoPolygonSphere_SetModelCoordinate(target, &pose), 1);
    }
    Items<RvoPlaneRecord> planes() { return itemsOf<RvoPlaneRecord>(RvoPolygonSphere_CmmPlanes(target)); }

    const RvoCoordinate pose = {100, 20, -30, 90, 90, 0};
    Owned<RvoGlobalParams> params;
    Owned<RvoPolygonSphere> target;
    Scratch scratch;
};

TEST_F(PolygonSphereTest, HasTheSidesAndTheBallOfTheSettings) {
    for (const z32s sides : {4, 5, 6}) {
        RvoGlobalParams_SetCalibrationBodyInt(params, sides, 56);
        ASSERT_EQ(RvoPolygonSphere_CreateCalibTarget(target), 1);
        ASSERT_EQ(planes().count, sides + 3);
        const RvoTransform3D frame = RvoGeomCommon_Transform3d(pose);
        expectNear(planes()[0].normal, vectorToOuter(frame, {0, 0, -1}), 1e-9);
        expectNear(planes()[1].point, pointToOuter(frame, {0, 0, 2.5}), 1e-9);
        for (z32s i = 0; i < sides; ++i) {
            const z64f angle = 2 * std::numbers::pi * (i + 1) / sides;
            const zPoint3d64f normal = {std::cos(angle), std::sin(angle), 0};
            expectNear(planes()[2 + i].normal, vectorToOuter(frame, normal), 1e-9);
            expectNear(planes()[2 + i].point,
                       pointToOuter(frame, 7 * std::cos(std::numbers::pi / sides) * normal), 1e-9);
        }
        expectNear(planes()[sides + 2].point, pointToOuter(frame, {0, 0, 6}), 1e-9);
    }
    RvoGlobalParams_SetCalibrationBodyInt(params, 7, 56);
    EXPECT_EQ(RvoPolygonSphere_CreateCalibTarget(target), 0);
    EXPECT_EQ(planes().count, 9);
}

TEST_F(PolygonSphereTest, TakesOverTheMeasuredBody) {
    ASSERT_EQ(RvoPolygonSphere_CreateCalibTarget(target), 1);
    // The real one is a little larger, and its ball lies elsewhere.
    const auto vertices = itemsOf<zPoint3d64f>(RvoPolygonSphere_Vertex(target));
    const zPoint3d64f middle = {100, 20, -30};
    const zPoint3d64f ball = planes()[8].point + zPoint3d64f{0.05, -0.04, 0.03};
    std::vector<zPoint3d64f> real;
    for (const zPoint3d64f& vertex : vertices) real.push_back(middle + 1.01 * (vertex - middle));
    CmmFile file;
    for (z32s i = 0; i < 8; ++i) {
        const z32s* const corner = planes()[i].vertexIndex;
        const zPoint3d64f corners[] = {real[size_t(corner[0])], real[size_t(corner[1])],
                                       real[size_t(corner[2])], real[size_t(corner[3])]};
        file.addFace(corners);
    }
    file.addSphere(ball, 5.02);
    scratch.write("points.txt", file.text);
    ASSERT_EQ(voPolygonSphere_ImportCmmPoints(target, scratch.path("points.txt").c_str()), 1);
    ASSERT_EQ(RvoPolygonSphere_UseCmmCorrection(target), 1);
    const auto found = itemsOf<zPoint3d64f>(RvoPolygonSphere_Vertex(target));
    for (z64s i = 0; i < found.count; ++i) expectNear(found[i], real[size_t(i)], 1e-3);
    EXPECT_NEAR(RvoGlobalParams_CalibrationBody(params, RvoCalibrationBodyType_PolygonSphere).x, 5.02, 1e-3);

    // It is the same when it is built again from the settings.
    expectNear(planes()[8].point, ball, 1e-3);
    ASSERT_EQ(voPolygonSphere_ImportCmmPoints(target, scratch.path("none").c_str()), 1);
    EXPECT_EQ(RvoPolygonSphere_UseCmmCorrection(target), 0);
    expectNear(planes()[8].point, ball, 1e-3);
}

}
