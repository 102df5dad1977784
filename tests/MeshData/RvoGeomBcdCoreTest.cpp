#include "Meshes.h"

namespace {

class CoreTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoGeomBcdCore_Construct(core.out(), nullptr), 1); }

    static zArray1* facets(z64s count) {
        Owned<zArray1> array;
        EXPECT_EQ(makeArray<RvoBcdFacet>(array, count), 1);
        return array.release();
    }

    Owned<RvoGeomBcdCore> core;
};

TEST_F(CoreTest, AnArrayIsMadeZeroedAndFollowsItsAllocatedCount) {
    EXPECT_EQ(RvoGeomBcdCore_Vertex(core), nullptr);
    RvoGeomBcdCore_SetAllocVertexCount(core, 20);
    zArray1* array = RvoGeomBcdCore_Vertex(core);
    ASSERT_EQ(zArray_Count(array), 20);
    EXPECT_EQ(items<zPoint3d32f>(array)[19].z, 0);
    items<zPoint3d32f>(array)[4].y = 7;
    zBool unchanged = 0;
    EXPECT_EQ(RvoGeomBcdCore_InitVertex(core, &unchanged), 1);
    EXPECT_TRUE(unchanged);

    for (const z32s count : {5, 300}) {
        RvoGeomBcdCore_SetAllocVertexCount(core, count);
        EXPECT_EQ(RvoGeomBcdCore_InitVertex(core, &unchanged), 1);
        EXPECT_FALSE(unchanged);
        const auto vertices = items<zPoint3d32f>(RvoGeomBcdCore_Vertex(core));
        ASSERT_EQ(vertices.count, count);
        EXPECT_EQ(vertices[4].y, 7);
    }
}

TEST_F(CoreTest, ANewArraySetsTheCountOrFollowsIt) {
    EXPECT_EQ(RvoGeomBcdCore_SetFacet(core, nullptr), 0);
    EXPECT_EQ(RvoGeomBcdCore_SetFacet(core, facets(500)), 1);
    EXPECT_EQ(RvoGeomBcdCore_AllocFacetCount(core), 500u);

    Owned<zArray1> normals, colours;
    ASSERT_EQ(makeArray<zPoint3d32f>(normals, 100), 1);
    items<zPoint3d32f>(normals)[99].x = 1;
    EXPECT_EQ(RvoGeomBcdCore_SetFacetNormal(core, normals.release()), 1);
    const auto kept = items<zPoint3d32f>(RvoGeomBcdCore_FacetNormal(core));
    ASSERT_EQ(kept.count, 500);
    EXPECT_EQ(kept[99].x, 1);

    RvoGeomBcdCore_SetAllocVertexCount(core, 50);
    ASSERT_EQ(makeArray<zRgb>(colours, 49), 1);
    EXPECT_EQ(RvoGeomBcdCore_SetVertexTexture(core, colours), 0); // and it stays the caller's
}

TEST_F(CoreTest, AMeshHasDataFromElevenPlacesOn) {
    const struct {
        z32s allocVertices, allocFacets, vertices, facets;
        bool hasData;
    } cases[] = {
        {11, 11, 3, 1, true},  {10, 11, 3, 1, false}, {11, 10, 3, 10, false},
        {11, 11, 2, 1, false}, {11, 11, 3, 0, false},
    };
    for (const auto& c : cases) {
        RvoGeomBcdCore_DeleteAll(core);
        RvoGeomBcdCore_SetAllocVertexCount(core, c.allocVertices);
        RvoGeomBcdCore_SetAllocFacetCount(core, c.allocFacets);
        RvoGeomBcdCore_SetVertexCount(core, c.vertices);
        RvoGeomBcdCore_SetFacetCount(core, c.facets);
        EXPECT_FALSE(RvoGeomBcdCore_HasData(core)); // no arrays yet
        RvoGeomBcdCore_Vertex(core);
        RvoGeomBcdCore_Facet(core);
        EXPECT_EQ(bool(RvoGeomBcdCore_HasData(core)), c.hasData) << c.allocVertices << ' ' << c.allocFacets;
    }
}

TEST_F(CoreTest, ACopyHasTheSameArraysAndSharesNone) {
    RvoGeomBcdCore_SetFacet(core, facets(30));
    items<RvoBcdFacet>(RvoGeomBcdCore_Facet(core))[29] = {1, 2, 3};
    Owned<RvoGeomBcdCore> copy;
    ASSERT_EQ(RvoGeomBcdCore_Clone(core, copy.out()), 1);
    items<RvoBcdFacet>(RvoGeomBcdCore_Facet(core))[29] = {};
    ASSERT_EQ(zArray_Count(RvoGeomBcdCore_Facet(copy)), 30);
    EXPECT_EQ(items<RvoBcdFacet>(RvoGeomBcdCore_Facet(copy))[29].c, 3);

    RvoGeomBcdCore_DeleteAll(core);
    EXPECT_EQ(RvoGeomBcdCore_Assign(copy, core), 1);
    EXPECT_EQ(RvoGeomBcdCore_Facet(copy), nullptr);
}

}
