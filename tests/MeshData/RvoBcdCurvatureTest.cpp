#include "MeshData/MeshFiles.h"

#include "MeshData/Planes/RvoBcdCurvature.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "Utilities/SeededRandom.h"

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

// Points 0.05 mm apart on a ball of 8 mm, with a noise of 0.5 um.
TEST_F(CurvatureTest, BearsNoise) {
    z64u i = 0;
    const Owned<RvoGeomBcd> ball = gridMesh(81, 81, [&](z32s x, z32s y) {
        return std::sqrt(160 * 160 - std::pow(x - 40, 2) - std::pow(y - 40, 2)) +
               0.01 * std::sqrt(12) * (randomAt(5, i++) - 0.5);
    });
    const auto isInside = [](zPoint3d32f p) { return std::hypot(p.x - 40, p.y - 40) < 25; };
    const auto [low, high] = curvatures(ball, 10, isInside);
    EXPECT_NEAR(low * 160, 1, 0.06);
    EXPECT_NEAR(high * 160, 1, 0.06);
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

// A surface of a sphere and a plane; the item refers to a part that lies on the sphere.
TEST_F(CurvatureTest, KeepsToASelectedSurface) {
    constexpr z32s columns = 40, cells = columns - 1;
    const auto height = [](z32s x, z32s y) {
        const z64f square = (x - 28.0) * (x - 28.0) + (y - 12.0) * (y - 12.0);
        return square < 100 ? std::sqrt(900 - square) - std::sqrt(800) : 0;
    };
    const Owned<RvoGeomBcd> mesh = gridMesh(columns, 25, height);
    std::vector<z32s> border, ring; // of the cells around (28, 12)
    for (z32s y = 8; y < 16; ++y)
        for (z32s x = 24; x < 32; ++x) {
            const z32s depth = std::min({y - 8, 15 - y, x - 24, 31 - x}), facet = 2 * (y * cells + x);
            if (depth < 2)
                (depth == 0 ? border : ring).insert((depth == 0 ? border : ring).end(), {facet, facet + 1});
        }
    Owned<RvoElementItem> surface;
    ASSERT_EQ(RvoElementItem_Construct(surface.out(), nullptr), 1);
    RvoElementItem_SetType(surface, RvoItemType_Surface);
    RvoElementItem_CreateExtraType(surface, RvoItemDataType_z32s, 100);
    for (const auto& list : {border, ring})
        for (const z32s facet : list) zArrayList_Add(RvoElementItem_ExtraParams(surface), &facet);
    RvoElementItem_SetSensitivity1(surface, z32s(border.size()));
    RvoElementItem_SetSensitivity2(surface, z32s(border.size() + ring.size()));
    ASSERT_EQ(RvoElementItem_AddChildItem(item, surface), 1);

    const auto isSelected = [](zPoint3d32f p) { return p.x >= 24 && p.x <= 32 && p.y >= 8 && p.y <= 16; };
    const auto [low, high] = curvatures(mesh, 1, isSelected);
    EXPECT_NEAR(low, 1 / 30.0, 0.003);
    EXPECT_NEAR(high, 1 / 30.0, 0.003);
    const auto others = [&](zPoint3d32f p) { return !isSelected(p); };
    EXPECT_EQ(curvatures(mesh, 1, others), std::pair(0.0, 0.0));
    EXPECT_EQ(RvoElementItem_PixelCount(surface), 2 * 8 * 8);
    EXPECT_NEAR(itemsOf<z32f>(RvoElementItem_ExtraParams(item))[0], 1 / 30.0, 0.003);
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    EXPECT_NEAR(records[2 * (12 * cells + 28)].Value, 333, 30); // steps of 0.0001
    EXPECT_EQ(records[2 * (12 * cells + 20)].Value, -1);
    EXPECT_NEAR(RvoGeomBcd_StandardDeviation(mesh), 1 / 30.0, 0.003);
}

TEST_F(CurvatureTest, BecomesAnElement) {
    const Owned<RvoGeomBcd> mesh = sphereMesh(10, {}, 3), empty = emptyMesh(0, 0);
    ASSERT_EQ(RvoGeomBcd_ApplyCurvature(mesh, 2), 1);
    const auto elements = itemsOf<RvoElementItem*>(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(mesh)));
    ASSERT_EQ(elements.count, 1);
    EXPECT_EQ(RvoElementItem_Command(elements[0]), RvoCommand_MeshCurvature);
    EXPECT_EQ(RvoElementItem_Sensitivity1(elements[0]), 2);
    EXPECT_EQ(RvoElementItem_IsMeasured(elements[0]), 1);
    EXPECT_EQ(RvoGeomBcd_ApplyCurvature(empty, 2), 1);
    EXPECT_EQ(zArrayList_Count(RvoElementMapIO_NewItemMap(RvoGeomBcd_ElementMapIO(empty))), 0);
}

}
