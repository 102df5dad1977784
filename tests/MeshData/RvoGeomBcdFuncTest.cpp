#include "MeshData/MeshFiles.h"

#include "Utilities/Drawing/RvoGeomFacet.h"

#include <cmath>

namespace {

// Every item knows the vertex or facet that it belongs to.
Owned<RvoGeomBcd> numberedMesh() {
    Owned<RvoGeomBcd> mesh = gridMesh(6, 5, dunes);
    RvoGeomBcd_SetVertexNormal(mesh, 1);
    RvoGeomBcd_InitVertexTexture(mesh, 3);
    RvoGeomBcd_TextureFacet(mesh);
    for (z32s i = 0; i < 30; ++i) {
        items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[i].green = z8u(i);
        items<z32f>(RvoGeomBcd_VertexCurvature(mesh))[i] = z32f(i);
    }
    for (z32s i = 0; i < 40; ++i) {
        items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh))[i].a = i;
        items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[i].Index = i;
        items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[i].x = z32f(i);
    }
    return mesh;
}

TEST(MeshPartTest, CleansUp) {
    const Owned<RvoGeomBcd> mesh = numberedMesh();
    const auto vertices = verticesOf(mesh);
    const auto facets = facetsOf(mesh);
    items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh))[0] = {2, 2, 5}; // these two and their vertex 0 go
    items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh))[1] = {0, 1, 30};
    items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[7].State = RvoBcdFlag_Marked;
    ASSERT_EQ(RvoGeomBcd_Cleanup(mesh), 1);
    ASSERT_EQ(RvoGeomBcd_FacetCount(mesh), 38);
    ASSERT_EQ(RvoGeomBcd_VertexCount(mesh), 29);
    for (z32s i = 0; i < 29; ++i) {
        EXPECT_TRUE(isAt(verticesOf(mesh)[size_t(i)], toDouble(vertices[size_t(i) + 1])));
        EXPECT_EQ(items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[i].green, i + 1);
        EXPECT_EQ(items<z32f>(RvoGeomBcd_VertexCurvature(mesh))[i], z32f(i + 1));
    }
    for (z32s i = 0; i < 38; ++i) {
        EXPECT_EQ(facetsOf(mesh)[size_t(i)].c, facets[size_t(i) + 2].c - 1);
        EXPECT_EQ(items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh))[i].a, i + 2);
        EXPECT_EQ(items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[i].x, z32f(i + 2));
        EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[i].Index, i + 2);
        EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[i].State, 0u);
    }
}

TEST(MeshPartTest, GivesMemoryBack) {
    const Owned<RvoGeomBcd> mesh = numberedMesh();
    RvoGeomBcd_AddItem(mesh, 1000, 2000);
    const auto vertices = verticesOf(mesh);
    const auto facets = facetsOf(mesh);
    ASSERT_EQ(RvoGeomBcd_ReduceDataSize(mesh, 1000, 2000), 1);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_Vertex(mesh)), 1030);
    ASSERT_EQ(RvoGeomBcd_ReduceDataSize(mesh, 7, 3), 1);
    for (zArray1* array :
         {RvoGeomBcd_Vertex(mesh), RvoGeomBcd_VertexNormal(mesh), RvoGeomBcd_VertexTexture(mesh)})
        EXPECT_EQ(zArray_Count(array), 37);
    for (zArray1* array : {RvoGeomBcd_Facet(mesh), RvoGeomBcd_FacetNormal(mesh),
                           RvoGeomBcd_TextureFacet(mesh), RvoGeomBcd_FacetDev(mesh)})
        EXPECT_EQ(zArray_Count(array), 43);
    EXPECT_EQ(RvoGeomBcd_AllocVertexCount(mesh), 37);
    EXPECT_EQ(std::memcmp(verticesOf(mesh).data(), vertices.data(), 30 * sizeof vertices[0]), 0);
    EXPECT_EQ(std::memcmp(facetsOf(mesh).data(), facets.data(), 40 * sizeof facets[0]), 0);
    EXPECT_EQ(items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[29].green, 29);
}

TEST(MeshPartTest, TakesMarkedFacetsOut) {
    for (const zBool remove : {0, 1}) {
        const Owned<RvoGeomBcd> mesh = numberedMesh(), part = emptyMesh(0, 0);
        const auto facets = facetsOf(mesh);
        const auto vertices = verticesOf(mesh);
        const auto records = items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
        records[0].State = records[1].State = RvoBcdFlag_Marked | RvoBcdFlag_Front;
        records[5].State = RvoBcdFlag_Front;
        ASSERT_EQ(RvoGeomBcd_ExtractPartBcd(mesh, part, remove), 1);
        ASSERT_EQ(RvoGeomBcd_VertexCount(part), 4);
        ASSERT_EQ(RvoGeomBcd_FacetCount(part), 2);
        for (size_t i = 0; i < 2; ++i)
            EXPECT_TRUE(
                isAt(verticesOf(part)[size_t(facetsOf(part)[i].c)], toDouble(vertices[size_t(facets[i].c)])));
        EXPECT_EQ(RvoGeomBcd_FacetCount(mesh), remove ? 38 : 40);
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), remove ? 29 : 30);
        for (const RvoBcdFacetDev& record : items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh)))
            EXPECT_EQ(record.State, 0u);
    }
}

TEST(MeshPartTest, FindsTips) {
    // The tip of a cone of six right angles' worth of slope: its angles are atan-based and below 360 degrees.
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, [](z32s x, z32s y) { return x == 2 && y == 2 ? 1 : 0; });
    RvoGeomBcd_SetVertexNormal(mesh, 1);
    zArray1_Zero(RvoGeomBcd_VertexMap(mesh));
    ASSERT_EQ(RvoGeomBcd_SumVertexAngles(mesh), 1);
    const auto records = items<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    EXPECT_NEAR(records[12].Value, 360, 1e-3); // seen along the normal
    EXPECT_NEAR(records[0].Value, 90, 1e-3);
    records[12].Value = 359.4f;
    records[13].Value = 370;
    ASSERT_EQ(RvoGeomBcd_SetVertexAngleDefect(mesh), 1);
    EXPECT_EQ(records[0].State, 270 * 256);
    EXPECT_EQ(records[12].State, 256);
    EXPECT_EQ(records[13].State, 0);
    EXPECT_EQ(records[12].Value, 0);
}

TEST(MeshTextureTest, BecomesVertexColours) {
    const Owned<RvoGeomBcd> mesh = gridMesh(4, 3, dunes);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<zRgb>(), 20, 10, nullptr), 1);
    for (z32s y = 0; y < 10; ++y)
        for (z32s x = 0; x < 20; ++x)
            *static_cast<zRgb*>(zImage_Pixel(image, x, y)) = {z8u(10 * x), z8u(20 * y), 30, 99};
    RvoGeomBcd_SetTextureImage(mesh, image);
    const auto uv = items<zPoint32f>(RvoGeomBcd_TextureUV(mesh));
    for (z32s i = 0; i < 12; ++i) uv[i] = {z32f(i) + 0.3f, 2.25f};
    uv[3] = {19, 2};
    const auto textures = items<RvoBcdFacet>(RvoGeomBcd_TextureFacet(mesh));
    const auto facets = facetsOf(mesh);
    std::copy(facets.begin(), facets.end(), textures.data);
    textures[0].a = 10; // vertex 0 has facets 0 and 1
    textures[5].a = -1;

    ASSERT_EQ(RvoGeomBcd_ConvertTexture(mesh), 1);
    EXPECT_FALSE(RvoGeomBcd_HasTextureImage(mesh));
    ASSERT_TRUE(RvoGeomBcd_HasVertexTexture(mesh));
    const auto colours = items<zRgb>(RvoGeomBcd_VertexTexture(mesh));
    EXPECT_EQ(colours[1].blue, 13);
    EXPECT_EQ(colours[1].green, 45);
    EXPECT_EQ(colours[1].red, 30);
    EXPECT_EQ(colours[1].unused, 0);
    EXPECT_EQ(colours[0].blue, (3 + 103) / 2);
    EXPECT_EQ(colours[3].red, 0);
    EXPECT_EQ(RvoGeomBcd_ConvertTexture(mesh), 1);
}

}
