#include "Meshes.h"

#include <cmath>
#include <cstring>

namespace {

z64f hills(z32s x, z32s y) { return std::sin(0.7 * x) + 0.5 * std::cos(1.1 * y + 0.3 * x); }

zPoint3d64f point(RvoGeomBcd* mesh, z32s index) {
    return toDouble(items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[index]);
}

template <class T> std::string bytesOf(zArray1* array) {
    const Items<T> all = items<T>(array);
    return {reinterpret_cast<const char*>(all.data), z64u(all.count) * sizeof(T)};
}

void expectNear(zPoint3d32f value, zPoint3d64f expected) {
    EXPECT_NEAR(lengthOf(toDouble(value) - expected), 0, 1e-5);
}

TEST(MeshNormalTest, NormalsComeFromTheVertices) {
    const Owned<RvoGeomBcd> mesh = gridMesh(9, 7, hills);
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    facets[20] = {5, 5, 6};
    facets[21] = {5, 6, 63};
    ASSERT_EQ(RvoGeomBcd_SetVertexNormal(mesh, 1), 1);

    const auto normals = items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh));
    const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    zPoint3d64f sums[63] = {};
    z64f areas = 0;
    for (z32s f = 0; f < facets.count; ++f) {
        const auto [a, b, c] = facets[f];
        if (f == 20 || f == 21) {
            EXPECT_TRUE(a == 0 && b == 0 && c == 0);
            continue;
        }
        const zPoint3d64f area = cross(point(mesh, b) - point(mesh, a), point(mesh, c) - point(mesh, a));
        const zPoint3d64f normal = normalized(area);
        EXPECT_GT(normal.z, 0);
        expectNear(normals[f], normal);
        EXPECT_NEAR(records[f].Area, lengthOf(area), 1e-5);
        areas += lengthOf(area) / 2;
        for (const z32s vertex : {a, b, c}) sums[vertex] += normal;
    }
    EXPECT_NEAR(RvoGeomBcd_AverageArea(mesh), areas / z64f(facets.count - 2), 1e-5);
    for (z32s v = 0; v < 63; ++v)
        expectNear(items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[v], normalized(sums[v]));
}

TEST(MeshNormalTest, StoredNormalsDecideTheWinding) {
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 4, hills);
    RvoGeomBcd_SetFaceNormal(mesh);
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    const auto normals = items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh));
    const RvoBcdFacet before = facets[3];
    normals[3] = {0, 0, -1};
    normals[4] = {};
    RvoGeomBcd_CheckFacetNormal(mesh);
    EXPECT_LT(normals[3].z, 0);
    EXPECT_EQ(facets[3].b, before.c);
    EXPECT_EQ(facets[3].c, before.b);
    EXPECT_GT(normals[4].z, 0);

    const std::string surface = bytesOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    RvoGeomBcd_InversSurface(mesh);
    EXPECT_NE(bytesOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)), surface);
    EXPECT_GT(normals[3].z, 0);
    RvoGeomBcd_InversSurface(mesh);
    EXPECT_EQ(bytesOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)), surface);

    // The other way round: the vertices decide, and the winding stays.
    RvoGeomBcd_SetFacetNormalState(mesh, 0);
    RvoGeomBcd_SetVertexNormal(mesh, 1);
    RvoGeomBcd_CheckFaceNormalFromVertex(mesh);
    EXPECT_EQ(bytesOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)), surface);
    EXPECT_GT(normals[3].z, 0);
}

TEST(MeshNormalTest, SmoothingPassesLevelTheNormals) {
    const auto roughness = [](z32s passes) {
        const Owned<RvoGeomBcd> mesh =
            gridMesh(20, 20, [](z32s x, z32s y) { return (x * 7 + y * 3) % 5 * 0.1; });
        RvoGeomBcd_SetVertexNormal(mesh, passes);
        z64f tilt = 0;
        for (const zPoint3d32f n : items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))) tilt += 1 - n.z;
        return tilt;
    };
    EXPECT_EQ(roughness(0), roughness(1));
    EXPECT_LT(roughness(2), 0.7 * roughness(1));
    EXPECT_LT(roughness(6), 0.7 * roughness(2));
}

TEST(MeshNormalTest, WorkersChangeNoByte) {
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 5, nullptr), 1);
    std::string results[2];
    for (const bool parallel : {false, true}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(520, 510, hills, RvoBcdContent_FacetNormals, 1);
        if (parallel) RvoGeomBcd_SetJobQueue(mesh, queue);
        RvoGeomBcd_SetVertexNormal(mesh, 2);
        RvoGeomBcd_SetRange(mesh);
        RvoGeomBcd_SetVertexNet(mesh);
        const z64f area = RvoGeomBcd_AverageArea(mesh);
        zPoint3d64f range[2];
        RvoGeomBcd_GetRange(mesh, &range[0], &range[1]);
        std::string& result = results[parallel];
        result = bytesOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh)) +
                 bytesOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh));
        result.append(reinterpret_cast<const char*>(&area), sizeof area);
        result.append(reinterpret_cast<const char*>(range), sizeof range);
        for (zArrayList* facets : itemsOf<zArrayList*>(RvoGeomBcd_VertexNet(mesh)))
            for (const z32s facet : itemsOf<z32s>(facets)) result += char(facet % 251);
    }
    EXPECT_TRUE(results[0] == results[1]);
}

TEST(MeshNetTest, ListsTheFacetsOfEachVertexInOrder) {
    const Owned<RvoGeomBcd> mesh = gridMesh(6, 5, hills);
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    facets[0] = {8, 8, 9}; // leaves vertex 1 with two facets
    const auto net = itemsOf<zArrayList*>(RvoGeomBcd_VertexNet(mesh));
    ASSERT_EQ(net.count, 30);
    for (z32s v = 0; v < 30; ++v) {
        std::vector<z32s> expected;
        for (z32s f = 1; f < facets.count; ++f)
            if (facets[f].a == v || facets[f].b == v || facets[f].c == v) expected.push_back(f);
        const Items<z32s> list = itemsOf<z32s>(net[v]);
        EXPECT_EQ(std::vector<z32s>(list.begin(), list.end()), expected) << v;
    }
    EXPECT_EQ(RvoGeomBcd_VertexNet(emptyMesh(20, 20)), nullptr);
}

TEST(MeshSampleTest, SamplesLieAtEqualStepsOfArea) {
    const Owned<RvoGeomBcd> mesh = gridMesh(400, 2, [](z32s, z32s) { return 0; });
    RvoGeomBcd_SetStep(mesh, 4);
    ASSERT_EQ(RvoGeomBcd_SetVertexWeightStep(mesh), 1);
    z32s samples = 0, last = 0;
    const auto points = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    for (z32s i = 0; i < 800; ++i) {
        if (points[i].State < 0) continue;
        EXPECT_EQ(points[i].State, samples++);
        EXPECT_LE(i - last, 6);
        last = i;
    }
    EXPECT_NEAR(samples, 200, 5);
}

}
