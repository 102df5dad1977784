#include "MeshData/MeshFiles.h"

#include "MeshData/RvoBcdCurvature.h"
#include "MeshData/RvoGeomBcdDeviation.h"

#include <cmath>

namespace {

class CurvatureTest : public testing::Test {
protected:
    CurvatureTest() { EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1); }

    // Lowest and highest curvature of the vertices that `counts`.
    template <class Counts> std::pair<z64f, z64f> curvatures(RvoGeomBcd* mesh, z32s level, Counts&& counts) {
        RvoElementItem_SetSensitivity1(item, level);
        EXPECT_EQ(RvoGeomBcd_RunCurvature(mesh, item), 1);
        const auto vertices = verticesOf(mesh);
        std::pair range = {1e9, -1e9};
        for (size_t i = 0; i < vertices.size(); ++i) {
            const z64f value = items<z32f>(RvoGeomBcd_VertexCurvature(mesh))[z64s(i)];
            if (counts(vertices[i])) range = {std::min(range.first, value), std::max(range.second, value)};
        }
        return range;
    }
    Owned<RvoElementItem> item;
};

constexpr auto everywhere = [](zPoint3d32f) { return true; };

TEST_F(CurvatureTest, TellsRadii) {
    for (const z32s level : {0, 1, 3})
        for (const zPoint3d64f centre : {zPoint3d64f{}, {60, -80, 10}}) {
            const Owned<RvoGeomBcd> sphere = sphereMesh(10, centre, 5);
            const auto [low, high] = curvatures(sphere, level, everywhere);
            EXPECT_NEAR(low, 0.1, 0.01); // the normals of an uneven net lean a little
            EXPECT_NEAR(high, 0.1, 0.002);
            EXPECT_EQ(RvoElementItem_IsMeasured(item), 1);
            RvoGeomBcd_InversSurface(sphere);
            EXPECT_NEAR(curvatures(sphere, level, everywhere).first, -0.1, 0.002) << level;
        }
    const auto bent = [](z32s x, z32s) { return std::sqrt(400 - (x - 10.0) * (x - 10.0)); };
    const auto inside = [](zPoint3d32f p) { return p.x > 3 && p.x < 17 && p.y > 3 && p.y < 17; };
    const Owned<RvoGeomBcd> cylinder = gridMesh(21, 21, bent);
    const auto [low, high] = curvatures(cylinder, 1, inside);
    EXPECT_NEAR(low, 0.05, 0.002);
    EXPECT_NEAR(high, 0.05, 0.002);
}

TEST_F(CurvatureTest, IsZeroOnPlanes) {
    const Owned<RvoGeomBcd> mesh = gridMesh(40, 40, [](z32s x, z32s y) { return 0.3 * x + 0.7 * y; });
    EXPECT_EQ(curvatures(mesh, 1, everywhere), std::pair(0.0, 0.0));
    EXPECT_NEAR(RvoGeomBcd_Range(mesh)->deviationMaximum, 0.0001, 1e-9);
    EXPECT_NEAR(RvoGeomBcd_Range(mesh)->deviationMinimum, -0.0001, 1e-9);
}

TEST_F(CurvatureTest, GivesTheItemPercentiles) {
    // Half of the surface is flat, half bends with a radius of 20.
    const auto height = [](z32s x, z32s) {
        return x < 20 ? 0 : std::sqrt(400 - (x - 20.0) * (x - 20.0)) - 20;
    };
    const Owned<RvoGeomBcd> mesh = gridMesh(36, 30, height);
    curvatures(mesh, 1, everywhere);
    const auto percentiles = itemsOf<z32f>(RvoElementItem_ExtraParams(item));
    ASSERT_EQ(percentiles.count, 21);
    EXPECT_NEAR(percentiles[6], 0, 1e-3);
    EXPECT_NEAR(percentiles[15], 0.05, 3e-3);
    EXPECT_TRUE(std::is_sorted(percentiles.begin(), percentiles.end()));
    EXPECT_TRUE(RvoGeomBcd_HasCurvature(mesh));
}

TEST_F(CurvatureTest, BecomesAnElement) {
    const Owned<RvoGeomBcd> mesh = sphereMesh(10, {}, 3), empty = emptyMesh(0, 0);
    ASSERT_EQ(RvoGeomBcd_ApplyCurvature(mesh, 2), 1);
    const auto elements = itemsOf<RvoElementItem*>(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(mesh)));
    ASSERT_EQ(elements.count, 1);
    EXPECT_EQ(RvoElementItem_Command(elements[0]), 7038);
    EXPECT_EQ(RvoElementItem_Sensitivity1(elements[0]), 2);
    EXPECT_EQ(RvoElementItem_IsMeasured(elements[0]), 1);
    EXPECT_EQ(RvoGeomBcd_ApplyCurvature(empty, 2), 1);
    EXPECT_EQ(zArrayList_Count(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(empty))), 0);
}

}
