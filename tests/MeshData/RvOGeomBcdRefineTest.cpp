#include "MeshData/MeshFiles.h"

#include "MeshData/Repair/RvoGeomBcdReduce.h"
#include "MeshData/Repair/RvOGeomBcdRefine.h"
#include "Utilities/SeededRandom.h"

#include <cmath>
#include <set>

namespace {

// How often each edge is used, and in both directions: every edge of a closed surface once in each.
struct Edges {
    explicit Edges(RvoGeomBcd* mesh) {
        const auto all = verticesOf(mesh);
        for (const RvoBcdFacet f : facetsOf(mesh)) {
            if (f.a == f.b) continue;
            for (const auto& [from, to] : {std::pair{f.a, f.b}, {f.b, f.c}, {f.c, f.a}}) {
                isOriented &= used.insert({from, to}).second;
                longest =
                    std::max(longest, lengthOf(toDouble(all[size_t(from)]) - toDouble(all[size_t(to)])));
            }
        }
        for (const auto& [from, to] : used) open += !used.contains({to, from});
    }
    std::set<std::pair<z32s, z32s>> used;
    size_t open = 0;
    bool isOriented = true;
    z64f longest = 0;
};

z64f areaOf(RvoGeomBcd* mesh) {
    z64f sum = 0;
    for (const RvoBcdFacetDev& record : items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh)))
        sum += record.Area / 2;
    return sum;
}

// New vertices lie in the middle of edges, so a sphere stays a polyhedron inscribed in it; merging moves them
// by less than a step of DigResolution.
TEST(MeshRefinementTest, KeepsClosedSurfaces) {
    const zPoint3d64f centre = {5, 6, 7};
    const Owned<RvoGeomBcd> mesh = sphereMesh(10, centre, 2); // 66 vertices, 128 facets
    ASSERT_EQ(RvoGeomBcd_SetFaceNormal(mesh), 1);
    const z64f area = areaOf(mesh);
    const auto before = verticesOf(mesh);
    ASSERT_EQ(RvoGeomBcd_RefineSurface(mesh, 30), 1);
    const z32s facets = RvoGeomBcd_FacetCount(mesh), vertices = RvoGeomBcd_VertexCount(mesh);
    EXPECT_EQ(facets, 16 * 128); // the next pass would start with too many vertices that aren't joined yet
    EXPECT_EQ(facets, 2 * vertices - 4); // of a closed surface without holes
    const Edges edges(mesh);
    EXPECT_EQ(edges.open, 0u);
    EXPECT_TRUE(edges.isOriented);
    EXPECT_NEAR(areaOf(mesh), area, 1e-3 * area);

    const auto after = verticesOf(mesh);
    EXPECT_EQ(std::memcmp(after.data(), before.data(), before.size() * sizeof(zPoint3d32f)), 0);
    const auto normals = items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    for (size_t i = 0; i < after.size(); ++i) {
        const zPoint3d64f outward = toDouble(after[i]) - centre;
        EXPECT_LE(lengthOf(outward), 10.0003);
        EXPECT_GE(lengthOf(outward), 10 * std::cos(0.35));
        EXPECT_GT(dot(normalized(outward), toDouble(normals[z64s(i)])), 0.9);
    }
    zPoint3d64f origin, size;
    RvoGeomBcd_GetRange(mesh, &origin, &size);
    EXPECT_NEAR(size.x, 20, 1e-4);
}

TEST(MeshRefinementTest, KeepsOpenSurfacesColoursAndTextures) {
    const auto plane = [](z32s x, z32s y) { return 0.5 * x - 0.25 * y; };
    for (const bool hasTextureFacets : {false, true}) {
        const Owned<RvoGeomBcd> mesh =
            gridMesh(7, 4, plane, RvoBcdContent_VertexColours | RvoBcdContent_TextureUV);
        const auto vertices = verticesOf(mesh);
        for (z32s i = 0; i < 28; ++i) {
            const zPoint3d32f p = vertices[size_t(i)];
            items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[i] = {z8u(32 * p.x), z8u(64 * p.y), 7, 0};
            items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[i] = {10 * p.x, 20 * p.y};
        }
        if (hasTextureFacets) {
            ASSERT_EQ(RvoGeomBcd_InitTextureFacet(mesh), 1);
            std::ranges::copy(facetsOf(mesh), items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh)).data);
        }
        ASSERT_EQ(RvoGeomBcd_RefineSurface(mesh, 12), 1);
        const auto after = verticesOf(mesh);
        const auto colours = items<zRgb>(RvoGeomBcd_VertexTexture(mesh));
        for (size_t i = 0; i < after.size(); ++i) {
            EXPECT_NEAR(after[i].z, 0.5 * after[i].x - 0.25 * after[i].y, 2e-4);
            EXPECT_NEAR(colours[z64s(i)].blue, 32 * after[i].x, 3);
            EXPECT_NEAR(colours[z64s(i)].green, 64 * after[i].y, 3);
        }
        const auto facets = facetsOf(mesh);
        const auto corners = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh));
        const auto positions = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh));
        for (size_t i = 0; i < facets.size(); ++i) {
            ASSERT_LT(corners[z64s(i)].b, RvoGeomBcd_TextureUVCount(mesh));
            EXPECT_NEAR(positions[corners[z64s(i)].b].x, 10 * after[size_t(facets[i].b)].x, 0.01);
            EXPECT_NEAR(positions[corners[z64s(i)].b].y, 20 * after[size_t(facets[i].b)].y, 0.01);
        }
        const Edges edges(mesh);
        EXPECT_TRUE(edges.isOriented);
        EXPECT_NEAR(areaOf(mesh), 18 * std::sqrt(1 + 0.25 + 0.0625), 0.01);
    }
}

// A strip of triangles with all mixtures of long and short edges. Holes would show as open edges inside.
TEST(MeshRefinementTest, LeavesNoCracksBesideShortEdges) {
    const auto uneven = [](z32s x, z32s y) { return ((x * 7 + y * 5) % 4) * 1.7; };
    const Owned<RvoGeomBcd> mesh = gridMesh(12, 9, uneven);
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) p.x = p.x * p.x / 10;
    ASSERT_EQ(RvoGeomBcd_SetFaceNormal(mesh), 1);
    const z64f area = areaOf(mesh);
    ASSERT_EQ(RvoGeomBcd_RefineSurface(mesh, 9), 1);
    const Edges edges(mesh);
    EXPECT_TRUE(edges.isOriented);
    EXPECT_NEAR(areaOf(mesh), area, 1e-3 * area);
    size_t border = 0; // edges that lie on the border of the grid
    const auto vertices = verticesOf(mesh);
    for (const auto& [from, to] : edges.used) {
        const zPoint3d32f a = vertices[size_t(from)], b = vertices[size_t(to)];
        for (const z32f x : {0.f, 12.1f}) border += std::abs(a.x - x) < 1e-3 && std::abs(b.x - x) < 1e-3;
        for (const z32f y : {0.f, 8.f}) border += std::abs(a.y - y) < 1e-3 && std::abs(b.y - y) < 1e-3;
    }
    EXPECT_EQ(edges.open, border);
}

TEST(MeshRefinementTest, StopsWhereItShould) {
    const auto refined = [](z64f factor, z32f lateralScale) {
        const Owned<RvoGeomBcd> mesh = sphereMesh(10, {}, 1);
        RvoGeomBcd_Params(mesh)->LateralScale = lateralScale;
        EXPECT_EQ(RvoGeomBcd_RefineSurface(mesh, factor), 1);
        return RvoGeomBcd_FacetCount(mesh);
    };
    EXPECT_EQ(refined(1, 0.01f), 32);
    EXPECT_EQ(refined(-1, 0.01f), 32);
    EXPECT_EQ(refined(1000, 2), 32 * 4); // one pass, with edges above 2.5
    const Owned<RvoGeomBcd> empty = emptyMesh(0, 0);
    EXPECT_EQ(RvoGeomBcd_RefineSurface(empty, 5), 1);
    EXPECT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(empty, 5), 1);
}

TEST(MeshRefinementTest, ReachesADistance) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 5, [](z32s x, z32s y) { return 3 * ((x + y) % 2); });
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) p.x *= 4, p.y *= 4;
    const auto before = verticesOf(mesh);
    for (const z64f distance : {0.0, -1.0, 3.0}) {
        ASSERT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(mesh, distance), 1);
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 45);
    }
    ASSERT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(mesh, 0.5), 1);
    const Edges edges(mesh);
    EXPECT_LT(edges.longest, 2 * 2.8 * 0.5);
    EXPECT_TRUE(edges.isOriented);
    EXPECT_GT(facetsOf(mesh).size(), 2000u);
}

// 300 vertices would become hundreds of millions.
TEST(MeshRefinementTest, RefusesDistancesThatAreFarTooSmall) {
    const auto mesh = gridMesh(20, 15, [](z32s x, z32s) { return 0.1 * x; });
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) p.x *= 10, p.y *= 10;
    ASSERT_EQ(RvoGeomBcd_SetRange(mesh), 1);
    const auto before = verticesOf(mesh);
    EXPECT_NE(RvoGeomBcd_RefineSurfaceWithDistance(mesh, 0.02), 1);
    EXPECT_EQ(RvoGeomBcd_FacetCount(mesh), 2 * 19 * 14);
    ASSERT_EQ(z64s(verticesOf(mesh).size()), z64s(before.size()));
    EXPECT_EQ(RvoGeomBcd_RefineSurfaceWithDistance(mesh, 1), 1);
    EXPECT_GT(RvoGeomBcd_FacetCount(mesh), 20000);
}

TEST(MeshRefinementTest, JoinsNewVerticesOnTheGrid) {
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, [](z32s, z32s) { return 0; });
    RvoGeomBcd_Params(mesh)->DigResolution = 0.01f;
    const auto vertices = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    vertices[20] = {1.2345f, 0, 0}; // the last row is new; 20 repeats 21, and 22 and 23 share cell 0
    vertices[21] = {1.2399f, 0, 0};
    vertices[22] = {-0.004f, 0, 0};
    vertices[23] = {0.004f, 0, 0};
    vertices[24] = {4, 3, 0}; // that of vertex 19, which is old
    RvoGeomBcd_SetVertexOffset(mesh, 20);
    const RvoBcdFacet last = facetsOf(mesh).back();
    ASSERT_EQ(RvoGeomBcd_CombinePoint(mesh), 1);
    ASSERT_EQ(RvoGeomBcd_VertexCount(mesh), 23);
    const auto after = verticesOf(mesh);
    EXPECT_TRUE(isAt(after[20], {0, 0, 0}));
    EXPECT_TRUE(isAt(after[21], {1.23, 0, 0}));
    EXPECT_TRUE(isAt(after[22], {4, 3, 0}));
    EXPECT_EQ(last.b, 24);
    EXPECT_EQ(facetsOf(mesh).back().b, 22);

    RvoGeomBcd_SetVertexOffset(mesh, 20);
    items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[22].x = 1e12f;
    EXPECT_NE(RvoGeomBcd_CombinePoint(mesh), 1);
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 23);
}

// ---- small and sharp triangles

// A flat grid with one triangle (its corners are vertices 25 to 27) besides.
Owned<RvoGeomBcd> gridWith(zPoint3d32f a, zPoint3d32f b, zPoint3d32f c) {
    const Owned<RvoGeomBcd> grid = gridMesh(5, 5, [](z32s, z32s) { return 0; });
    auto vertices = verticesOf(grid);
    auto facets = facetsOf(grid);
    vertices.insert(vertices.end(), {a, b, c});
    facets.push_back({25, 26, 27});
    return meshOf(vertices, facets);
}

TEST(MeshReductionTest, CollapsesShortEdgesOfNewVertices) {
    const zPoint3d32f a = {0, 9, 0}, b = {0.3f, 9, 0}, c = {0, 9.3f, 0}, far = {0, 12, 0};
    const auto reduced = [&](zPoint3d32f third, z32s firstNew) {
        Owned<RvoGeomBcd> mesh = gridWith(a, b, third);
        RvoGeomBcd_SetVertexOffset(mesh, firstNew);
        EXPECT_EQ(RvoGeomBcd_DeleteSharpTriangle(mesh, 0.5), 1);
        EXPECT_EQ(RvoGeomBcd_FacetCount(mesh), 33);
        return mesh;
    };
    const Owned<RvoGeomBcd> all = reduced(c, 25), edge = reduced(far, 26), old = reduced(far, 27);
    EXPECT_TRUE(isAt(verticesOf(all)[25], {0.1, 9.1, 0}));
    EXPECT_EQ(facetsOf(all)[32].c, 25);
    EXPECT_TRUE(isAt(verticesOf(edge)[25], {0.15, 9, 0}));
    EXPECT_TRUE(isAt(verticesOf(edge)[26], {0.15, 9, 0}));
    EXPECT_EQ(facetsOf(edge)[32].c, 25);
    EXPECT_EQ(facetsOf(old)[32].c, 27);
    EXPECT_TRUE(isAt(verticesOf(old)[25], toDouble(a)));
}

// Joining across edges or from one side of a thin part to the other would change the part.
TEST(MeshReductionTest, KeepsTheShapeOfModels) {
    const struct {
        const char* name;
        Owned<RvoGeomBcd> (*make)();
        z64f volume, tolerance;
    } models[] = {{"box",
                   [] {
                       return boxMesh({20, 30, 8});
                   },
                   4800, 0.01},
                  {"sheet",
                   [] {
                       return boxMesh({20, 30, 0.3});
                   },
                   180, 0.2},
                  {"rod", [] { return polygonMesh(24, 1, 200); }, 621.166, 7},
                  {"cylinder", [] { return polygonMesh(48, 7, 20); }, 3069.98, 4}};
    for (const auto& model : models)
        for (const bool refines : {true, false}) {
            SCOPED_TRACE(testing::Message() << model.name << refines);
            const Owned<RvoGeomBcd> mesh = model.make();
            ASSERT_EQ(refines ? RvoGeomBcd_RefineSurfaceWithDistance(mesh, 1)
                              : RvoGeomBcd_RemoveSharpTriangles(mesh),
                      1);
            EXPECT_NEAR(volumeInside(mesh), model.volume, model.tolerance);
            const Edges edges(mesh); // facets that fold over each other use edges twice
            EXPECT_TRUE(edges.isOriented);
            EXPECT_EQ(edges.open, 0u);
        }
}

TEST(MeshReductionTest, KeepsRoundShapesAtLongDistances) {
    for (const z64f distance : {0.5, 3., 100.}) {
        const Owned<RvoGeomBcd> ball = sphereMesh(10, {}, 5);
        const z64f volume = volumeInside(ball);
        EXPECT_EQ(RvoGeomBcd_DeleteSharpTriangle(ball, distance), 1);
        EXPECT_NEAR(volumeInside(ball), volume, 0.01 * volume) << distance;
    }
}

// A scan with points in irregular places has as many sharp triangles with noise as without.
TEST(MeshReductionTest, RemovesSharpTrianglesOfNoisyScans) {
    for (const z64f noise : {0., 0.05, 0.1}) {
        SCOPED_TRACE(noise);
        const Owned<RvoGeomBcd> mesh = gridMesh(60, 60, [](z32s, z32s) { return 0; });
        z64u next = 0;
        for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))) {
            const z64f x = randomAt(1, ++next), y = randomAt(2, next), z = randomAt(3, next);
            p = toFloat(toDouble(p) +
                        zPoint3d64f{0.98 * x - 0.49, 0.98 * y - 0.49, noise * std::sqrt(12) * (z - 0.5)});
        }
        const z32s before = RvoGeomBcd_FacetCount(mesh);
        ASSERT_EQ(RvoGeomBcd_RemoveSharpTriangles(mesh), 1);
        EXPECT_LT(RvoGeomBcd_FacetCount(mesh), 0.93 * before);
        EXPECT_TRUE(Edges(mesh).isOriented);
    }
}

TEST(MeshReductionTest, RemovesSharpTriangles) {
    struct Case {
        zPoint3d32f a, b, c;
        z32s vertices; // besides the grid. Only joined ones go
    };
    for (const Case& test : {Case{{0, 9, 0}, {0.1f, 9, 0}, {0, 9.1f, 0}, 1},    // tiny
                             Case{{0, 9, 0}, {0.1f, 9, 0}, {0, 20, 0}, 2},      // a needle
                             Case{{0, 9, 0}, {2, 9, 0}, {0.9f, 9.01f, 0}, 2},   // flat
                             Case{{0, 9, 0}, {1, 9, 0}, {0.5f, 9.8f, 0}, 3}}) { // a good one
        const Owned<RvoGeomBcd> mesh = gridWith(test.a, test.b, test.c);
        ASSERT_EQ(RvoGeomBcd_RemoveSharpTriangles(mesh), 1);
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 25 + test.vertices);
        EXPECT_EQ(RvoGeomBcd_FacetCount(mesh), 32 + test.vertices / 3);
    }
    // Facets without an area make the mean edge shorter: this one isn't tiny any more.
    const Owned<RvoGeomBcd> collapsed = gridWith({0, 9, 0}, {0.15f, 9, 0}, {0.07f, 9.13f, 0});
    for (z32s i = 0; i < 16; ++i) items<RvoBcdFacet>(RvoGeomBcd_Facet(collapsed))[i] = {};
    ASSERT_EQ(RvoGeomBcd_RemoveSharpTriangles(collapsed), 1);
    EXPECT_EQ(RvoGeomBcd_VertexCount(collapsed), 28);
    EXPECT_EQ(RvoGeomBcd_FacetCount(collapsed), 17);

    // Inside a surface the neighbours close the gap, and colours stay with their vertices.
    const Owned<RvoGeomBcd> mesh = gridMesh(
        9, 9, [](z32s, z32s) { return 0; }, RvoBcdContent_VertexColours);
    for (z32s i = 0; i < 81; ++i) items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[i].red = z8u(i);
    items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[40] = {4.97f, 4.97f, 0}; // nearly on its neighbour
    ASSERT_EQ(RvoGeomBcd_RemoveSharpTriangles(mesh), 1);
    EXPECT_LT(RvoGeomBcd_VertexCount(mesh), 81);
    const auto vertices = verticesOf(mesh);
    for (size_t i = 0; i < vertices.size(); ++i) {
        const z32s from = items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[z64s(i)].red;
        EXPECT_TRUE(isAt(vertices[i], {z64f(from % 9), z64f(from / 9), 0}, 1.4)) << from;
    }
    ASSERT_EQ(RvoGeomBcd_SetFaceNormal(mesh), 1);
    EXPECT_TRUE(Edges(mesh).isOriented);
}

}
