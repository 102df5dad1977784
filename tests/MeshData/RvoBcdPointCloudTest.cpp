#include "MeshData/MeshFiles.h"

#include "MeshData/HeightMaps/RvoBcdPointCloud.h"

#include <cmath>

namespace {

struct FloatGrid {
    FloatGrid(z32s rows, z32s columns, std::vector<z32s> numbers) {
        EXPECT_EQ(makeMap<zPoint3d32f>(points, rows, columns), 1);
        EXPECT_EQ(makeMap<z32s>(index, rows, columns), 1);
        std::copy(numbers.begin(), numbers.end(), mapOf<z32s>(index).data);
        for (z32s r = 0; r < rows; ++r)
            for (z32s c = 0; c < columns; ++c) mapOf<zPoint3d32f>(points).at(r, c) = {z32f(c), z32f(r), 0};
    }
    std::vector<std::vector<z32s>> facets(z32s gapFill, z32f lateralScale = 1) {
        mesh = emptyMesh(9, 0);
        RvoGeomBcd_Params(mesh)->LateralScale = lateralScale;
        EXPECT_EQ(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, points, index, nullptr, nullptr, gapFill), 1);
        std::vector<std::vector<z32s>> all;
        for (const RvoBcdFacet f : facetsOf(mesh)) all.push_back({f.a, f.b, f.c});
        return all;
    }
    Owned<zArray2> points, index;
    Owned<RvoGeomBcd> mesh;
};
using Facets = std::vector<std::vector<z32s>>;

TEST(PointGridTest, SplitsBlocks) {
    EXPECT_EQ(FloatGrid(2, 2, {0, 1, 2, 3}).facets(0), (Facets{{0, 3, 1}, {0, 2, 3}}));
    EXPECT_EQ(FloatGrid(2, 2, {0, 1, -1, 3}).facets(0), (Facets{{0, 3, 1}}));
    EXPECT_EQ(FloatGrid(2, 2, {0, -1, 2, 3}).facets(0), (Facets{{0, 2, 3}}));
    EXPECT_EQ(FloatGrid(2, 2, {0, 1, 2, -1}).facets(0), (Facets{{0, 2, 1}}));
    EXPECT_EQ(FloatGrid(2, 2, {-1, 1, 2, 3}).facets(0), (Facets{{1, 2, 3}}));
    EXPECT_EQ(FloatGrid(2, 2, {0, 1, 0, -1}).facets(0), Facets{});
    EXPECT_EQ(FloatGrid(2, 2, {0, 1, 9, 3}).facets(0), (Facets{{0, 3, 1}})); // there is no vertex 9

    FloatGrid longer(2, 2, {0, 1, 2, 3});
    mapOf<zPoint3d32f>(longer.points).at(1, 1).z = 0.5f;
    EXPECT_EQ(longer.facets(0), (Facets{{0, 2, 1}, {1, 2, 3}}));
    EXPECT_EQ(FloatGrid(3, 3, {0, 1, 2, 3, 4, 5, 6, 7, 8}).facets(0).size(), 8u);
}

TEST(PointGridTest, FillsGapsAndLeavesStepsOpen) {
    const std::vector<z32s> hole = {0, 1, 2, 3, -1, 5, 6, 7, 8};
    EXPECT_EQ(FloatGrid(3, 3, hole).facets(0).size(), 4u);
    FloatGrid filled(3, 3, hole);
    EXPECT_EQ(filled.facets(1).size(), 6u);
    EXPECT_EQ(mapOf<z32s>(filled.index).at(1, 1), 5);

    for (const auto& [height, count] : {std::pair{499.5f, 2u}, std::pair{500.f, 0u}}) {
        FloatGrid step(2, 2, {0, 1, 2, 3});
        for (z32s c = 0; c < 2; ++c) mapOf<zPoint3d32f>(step.points).at(1, c).z = height;
        EXPECT_EQ(step.facets(0, 0.5f).size(), count);
    }
}

TEST(PointGridTest, KeepsDeviationsAndGreyValues) {
    FloatGrid grid(3, 4, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11});
    const Owned<RvoGeomBcd> mesh =
        emptyMesh(12, 0, RvoBcdContent_VertexColours | RvoBcdContent_VertexCurvature);
    RvoGeomBcd_Params(mesh)->DigResolution = 0.01f;
    RvoGeomBcd_Params(mesh)->LateralScale = 1;
    Owned<zArray2> deviations; // every second column repeats
    ASSERT_EQ(makeMap<z32f>(deviations, 3, 2), 1);
    for (z32s i = 0; i < 6; ++i) mapOf<z32f>(deviations).data[i] = z32f(i * i);
    const z8u grey[12] = {9, 8, 7, 6, 5, 4, 3, 2, 1, 0, 11, 12};
    ASSERT_EQ(RvoGeomBcd_PolygonizeFromPoint3d32f(mesh, grid.points, grid.index, grey, deviations, 0), 1);
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    for (z32s f = 0; f < 12; ++f) {
        EXPECT_EQ(records[f].Value, f < 6 ? (0 + 1 + 4 + 9) * 25 : (4 + 9 + 16 + 25) * 25);
        EXPECT_EQ(records[f].State, RvoBcdFlag_HasDeviation);
        EXPECT_NEAR(records[f].Area, 1, 1e-3);
    }
    const zArray1* colours = RvoGeomBcd_VertexTexture(mesh);
    EXPECT_EQ(itemsOf<zRgb>(colours)[10].green, 11);
}

constexpr z32s side = 41;

// A tilted plane, which smoothing doesn't change.
zPoint3d16s pointAt(z32s r, z32s c) { return {z16s(100 * c), z16s(50 * r), z16s(3 * c + 7 * r)}; }

TEST(PointGridTest, TurnsPointsOfArrays) {
    Owned<zArray2> points;
    ASSERT_EQ(makeMap<zPoint3d16s>(points, side, side), 1);
    for (z32s r = 0; r < side; ++r)
        for (z32s c = 0; c < side; ++c) mapOf<zPoint3d16s>(points).at(r, c) = pointAt(r, c);
    mapOf<zPoint3d16s>(points).at(1, 3).y = -32768;
    const z64f x = 5, y = 0.5, z = 0.22; // of the third vertex: row 1, column 5, for a unit of 0.01
    const zPoint3d64f expected[] = {{x, y, -z},  {x, -y, z},  {-x, y, z},  {-x, -y, -z}, {y, x, z},
                                    {y, -x, -z}, {-y, x, -z}, {-y, -x, z}, {x, -y, z}};
    for (z32s orientation = 0; orientation < 9; ++orientation) {
        const Owned<RvoGeomBcd> mesh = emptyMesh(0, 0);
        ASSERT_EQ(RvoGeomBcd_PolygonizeFromPoint3d16sArray(mesh, points, 2, 0.01, orientation), 1);
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 399);
        EXPECT_TRUE(isAt(verticesOf(mesh)[1], expected[orientation], 0.02)) << orientation;
        EXPECT_GT(RvoGeomBcd_FacetCount(mesh), 700);
    }
    Owned<zArray2> few;
    ASSERT_EQ(makeMap<zPoint3d16s>(few, 7, 7), 1);
    EXPECT_EQ(RvoGeomBcd_PolygonizeFromPoint3d16sArray(emptyMesh(0, 0), few, 2, 0.01, 0), 0);
}

TEST(PointGridTest, LeavesOutSparsePointsOfWindows) {
    constexpr z32s stride = side + 6;
    std::vector<zPoint3d16s> points(size_t(stride * (side + 2)), zPoint3d16s{-32768, 0, 0});
    for (z32s r = 0; r < side; ++r)
        for (z32s c = 0; c < 26; ++c) points[size_t((r + 2) * stride + c + 4)] = pointAt(r, c);
    const z64f scale[] = {0.01, 0.02, 0.03}, offset[] = {1, 2, 3};
    const auto build = [&](RvoGeomBcd* mesh, z32s width, z32s reduce) {
        return RvoGeomBcd_PolygonizeFromPoint3d16sPoints(mesh, points.data(), nullptr, scale, offset, 4, 2,
                                                         width, side, stride, 1, 4, reduce, 2 * 26 * side, 0);
    };
    const Owned<RvoGeomBcd> mesh = emptyMesh(0, 0);
    ASSERT_EQ(build(mesh, side, 0), 1);
    // 9 columns on each side don't count; column 25 has 9 of 17 columns with points around it: 153 of 289.
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), (25 - 9 + 1) * (side - 18));
    EXPECT_TRUE(isAt(verticesOf(mesh)[1], {1 + 10, 2 - 9, 3 + 0.03 * 93}, 0.05));
    EXPECT_EQ(items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh))[16].State, 153 - 144);

    ASSERT_EQ(build(mesh, side, 1), 1); // steps of 2 * 2 and 2 / 2
    EXPECT_EQ(RvoGeomBcd_StepX(mesh), 4);
    EXPECT_EQ(RvoGeomBcd_StepY(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 5 * (side - 18));
    EXPECT_EQ(build(mesh, 18, 0), 0);
}

}
