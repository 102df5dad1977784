// The steps that hosts run one by one on a mesh's facets and vertices.
#include "MeshData/Cutting/RvoBcdCut.h"
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "MeshData/Meshes.h"
#include "MeshData/MeshParts.x.h"
#include "MeshData/Selection/RvoBcdMaskBorder.h"

#include <algorithm>
#include <numbers>
#include <random>

namespace {

// Flat square sheets beside each other, their facets in any order.
Owned<RvoGeomBcd> sheets(const std::vector<z32s>& sides) {
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    for (const z32s side : sides) {
        const z32s first = z32s(vertices.size());
        for (z32s y = 0; y < side; ++y)
            for (z32s x = 0; x < side; ++x) {
                vertices.push_back({z32f(first + x), z32f(y), 0});
                if (x == 0 || y == 0) continue;
                const z32s d = first + y * side + x, c = d - 1, b = d - side, a = b - 1;
                facets.insert(facets.end(), {{a, b, d}, {a, d, c}});
            }
    }
    std::shuffle(facets.begin(), facets.end(), std::mt19937(7));
    return meshOf(vertices, facets);
}
z32s sheetOf(const std::vector<z32s>& sides, z32s vertex) {
    z32s sheet = 0;
    for (; vertex >= sides[size_t(sheet)] * sides[size_t(sheet)]; ++sheet)
        vertex -= sides[size_t(sheet)] * sides[size_t(sheet)];
    return sheet;
}

}

TEST(SurfaceLabelsTest, DropsSmallParts) {
    const std::vector<z32s> sides = {4, 20, 5, 20, 3};
    const auto mesh = sheets(sides);
    ASSERT_EQ(RvoGeomMesh_ResetVertexMask(mesh, -1, 0), 1);
    ASSERT_EQ(RvoGeomMesh_SetContinuousVertexMask(mesh), 1);
    ASSERT_EQ(RvoGeomMesh_DyeSurface(mesh), 1);
    ASSERT_EQ(RvoGeomMesh_SegmentAfterSurfaceSize(mesh), 1);
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    for (z32s i = 0; i < RvoGeomBcd_VertexCount(mesh); ++i) {
        const z32s side = sides[size_t(sheetOf(sides, i))];
        ASSERT_EQ(records[points[i].State].Value, side * side) << i;
    }
    ASSERT_EQ(RvoGeomMesh_EliminateLittelSurface(mesh, 0.05), 1); // 20 vertices
    ASSERT_EQ(RvoGeomBcd_Cleanup(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 2 * 400 + 25);
}

TEST(SurfaceLabelsTest, ClassesKeepPartsApart) {
    const auto mesh = sheets({20});
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    RvoGeomMesh_ResetVertexMask(mesh, -1, 0);
    RvoGeomMesh_SetContinuousVertexMask(mesh);
    const auto classOf = [](z32s vertex) { return vertex % 20 < 8 ? 0 : 1; };
    for (z32s i = 0; i < 400; ++i) points[i].Value = classOf(i);
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) records[i].Value = classOf(facets[i].a);
    ASSERT_EQ(RvoGeomMesh_DyeSurface(mesh), 1);
    for (z32s i = 0; i < 400; ++i) ASSERT_EQ(points[i].State, points[classOf(i) * 8].State) << i;
    EXPECT_NE(points[0].State, points[8].State);
}

// A ball, a smaller one beside it, and a sheet on edge between them.
TEST(SurfaceLabelsTest, TellsWhatFacesTheView) {
    const auto mesh = sphereMesh(10, {}, 4);
    const z32s ownFacets = RvoGeomBcd_FacetCount(mesh);
    ASSERT_EQ(RvoGeomBcd_Add(mesh, sphereMesh(12, {30, 0, 0}, 3)), 1);
    RvoGeomBcd_SetScale(mesh, {0.1, 0.1, 0.01});
    const RvoTransform3D view = aboutX(0.3);
    EXPECT_EQ(RvoGeomMesh_SegmentVertexMapProjectSurface(mesh), 0); // no height map yet
    ASSERT_EQ(RvoGeomBcd_MeshProjectionHeightMap(mesh, view, 0, 1, 1), 1);
    ASSERT_EQ(RvoGeomMesh_SegmentVertexMapProjectSurface(mesh), 1);

    const auto vertices = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    z32s found[3] = {};
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const RvoBcdFacet f = facets[i];
        const zPoint3d64f p = toDouble(vertices[f.a]);
        const z64f facing =
            vectorToOuter(view, cross(toDouble(vertices[f.b]) - p, toDouble(vertices[f.c]) - p)).z;
        ASSERT_LE(records[i].State, 2u);
        ++found[records[i].State];
        ASSERT_TRUE(std::abs(facing) < 1e-4 || records[i].State == (i >= ownFacets ? 0u
                                                                    : facing > 0   ? 1u
                                                                                   : 2u))
            << i;
    }
    EXPECT_GT(found[1], 900);
    EXPECT_GT(found[2], 900);

    // What faces the view lies in the height map.
    ASSERT_EQ(RvoGeomBcd_ScaleVertexMapToPixels(mesh), 1);
    const auto map = items<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    const auto heights = mapOf<z32s>(RvoGeomBcd_HeightMap(mesh));
    for (z32s i = 0; i < ownFacets; ++i) {
        const RvoBcdVertexRecord& at = map[facets[i].a];
        if (records[i].State != 1 || at.Value < 0.5) continue;
        ASSERT_NEAR(heights.at(std::lround(at.Y), std::lround(at.X)), at.Z, 15) << i; // 0.15 mm
    }
}

TEST(SurfaceLabelsTest, OrdersTheCornersOfFacets) {
    using Check = RvoBcdFacetCheck;
    const struct {
        const char* what;
        z32f x[3], y[3];
        z32s state, check, isDrawn;
        z32f ordered[3];
    } cases[] = {
        {"any", {9, 3, 3}, {0, 90, 5}, -2, Check::RvoBcdFacetCheck_None, 1, {3, 3, 9}},
        {"on the map", {9, -3, 4}, {0, 90, 5}, -1, Check::RvoBcdFacetCheck_Map, 1, {-3, 4, 9}},
        {"without a place", {9, 3, 4}, {0, 9, 5}, -2, Check::RvoBcdFacetCheck_Map, 0, {}},
        {"beside the map", {-9, -3, -4}, {0, 9, 5}, -1, Check::RvoBcdFacetCheck_Map, 0, {}},
        {"on a path", {9, 3, 4}, {0, 20, 5}, 7, Check::RvoBcdFacetCheck_Map, 1, {3, 4, 9}},
        {"too long on it", {9, 3, 4}, {0, 21, 5}, 7, Check::RvoBcdFacetCheck_Map, 0, {}},
        {"across the seam", {358, 1, 359}, {0, 2, 5}, -1, Check::RvoBcdFacetCheck_Seam, 1, {358, 359, 361}},
        {"around half of it", {358, 40, 359}, {0, 2, 5}, -1, Check::RvoBcdFacetCheck_Seam, 0, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RvoBcdVertexRecord map[3], found[3] = {};
        zRgb colours[3] = {}, ordered[3] = {};
        for (z32s i = 0; i < 3; ++i) {
            map[i] = {0, c.x[i], c.y[i], z32f(i), c.state};
            colours[i].red = z8u(i);
        }
        const RvoBcdFacet facet = {0, 1, 2};
        if (c.check != RvoBcdFacetCheck_Seam) {
            ASSERT_EQ(RvoGeomCommon_OrderVertexMapTriangleWithTexture(
                          &found[0], &found[1], &found[2], &ordered[0], &ordered[1], &ordered[2], colours,
                          map, &facet, 0, 0, 360, 100, c.check),
                      c.isDrawn);
            for (z32s i = 0; i < 3 * c.isDrawn; ++i) EXPECT_EQ(ordered[i].red, found[i].Z);
        } else {
            EXPECT_EQ(RvoGeomCommon_OrderCylinderVertexMapTriangle(&found[0], &found[1], &found[2], map,
                                                                   &facet, 360),
                      1);
            EXPECT_EQ(found[2].X, c.isDrawn ? 361 : 359);
            EXPECT_EQ(map[1].X, c.x[1]);
        }
        ASSERT_EQ(RvoGeomCommon_OrderVertexMapTriangle(&found[0], &found[1], &found[2], map, &facet, 0, 0,
                                                       360, 100, c.check),
                  c.isDrawn);
        if (!c.isDrawn) continue;
        for (z32s i = 0; i < 3; ++i) EXPECT_EQ(found[i].X, c.ordered[i]);
        EXPECT_TRUE(found[0].X < found[1].X || found[0].Z < found[1].Z);
    }
}

TEST(SurfaceLabelsTest, LinksFacetsToVertices) {
    const auto mesh = sheets({12, 5});
    RvoGeomBcd_SetFaceNormal(mesh);
    ASSERT_EQ(RvoGeomBcd_InitSurfaceVertexLinkMap(mesh), 1);
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    const auto links = items<z32s>(RvoGeomBcd_VertexLinkFacets(mesh));
    for (z32s vertex = 0; vertex < RvoGeomBcd_VertexCount(mesh); ++vertex) {
        std::vector<z32s> around;
        for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i)
            if (facets[i].a == vertex || facets[i].b == vertex || facets[i].c == vertex) around.push_back(i);
        const z32s* const first = links.data + points[vertex].X;
        ASSERT_EQ(around, std::vector<z32s>(first, first + points[vertex].Y));
    }
    EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[0].Area, 1); // still there
}

TEST(SurfaceLabelsTest, SmoothsNormalsAlongContours) {
    constexpr z32s count = 60;
    const auto contour = [] { // the normals of a circle, shaken
        std::mt19937 random(5);
        std::normal_distribution<z64f> noise(0, 0.2);
        std::vector<RvoProfilePoint> points(count);
        for (z32s i = 0; i < count; ++i) {
            const z64f angle = 2 * std::numbers::pi * i / count;
            points[size_t(i)].nx = z32f(std::cos(angle) + noise(random));
            points[size_t(i)].ny = z32f(std::sin(angle) + noise(random));
        }
        return points;
    };
    const auto before = contour();
    for (const z32u isClosed : {0u, 1u}) {
        auto points = contour();
        ASSERT_EQ(RvoGeomBcd_SmoothContourNormal(points.data(), nullptr, count, isClosed, 5), 1);
        for (z32s i = 0; i < count; ++i) {
            const RvoProfilePoint& p = points[size_t(i)];
            const z64f angle = 2 * std::numbers::pi * i / count;
            EXPECT_NEAR(std::hypot(p.nx, p.ny, p.nz), 1, 1e-6);
            const bool isNearEnd = !isClosed && (i < 6 || i > count - 7);
            EXPECT_TRUE(isNearEnd || p.nx * std::cos(angle) + p.ny * std::sin(angle) > 0.98) << i;
        }
        const z64f length = std::hypot(before[0].nx, before[0].ny);
        EXPECT_TRUE(isClosed || std::abs(points[0].ny - before[0].ny / length) < 1e-6);
    }
    auto points = contour();
    ASSERT_EQ(RvoGeomBcd_SmoothContourNormalComponent(points.data(), nullptr, 3, 1, 1, 1), 1);
    EXPECT_NEAR(points[2].ny, (before[0].ny + before[1].ny + before[2].ny) / 3, 1e-6);
    EXPECT_EQ(points[2].nx, before[2].nx);
    EXPECT_LT(RvoGeomBcd_SmoothContourNormalComponent(points.data(), nullptr, 3, 3, 1, 1), 0);
}
