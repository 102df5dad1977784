/*
 * Exercises a mesh through its C-style functions: construction, cloning, deviation range, scaling,
 * growth and texture contents. The tests build their own meshes, change them by calls or by
 * writing into the arrays that items<> opens, then read back counts, flags and elements. Expected
 * numbers follow from the grid: w by h points give w * h vertices, stored row by row with x
 * running fastest, and 2 * (w - 1) * (h - 1) facets. Arrays are fetched again after calls that can
 * replace them.
 */
#include "Meshes.h"
#include "Platform/Pixels.h"

#include <cmath>

namespace {

// The slope is gentle: a unit normal has z = 1 / sqrt(1 + 0.01 + 0.09), about 0.953, so the tests
// can ask for more than 0.9.
z64f ramp(z32s x, z32s y) { return 0.1 * x + 0.3 * y; }

TEST(MeshTest, SettingsSayWhichArraysAreMade) {
    RvoGeomBcdSettings settings;
    settings.vertexCount = 100;
    settings.facetCount = 150;
    // This shift doesn't become the current transformation, which still reads 0 after
    // construction.
    settings.transform.tx = 5;
    Owned<RvoGeomBcd> mesh;
    ASSERT_EQ(RvoGeomBcd_Construct(mesh.out(), settings, nullptr), 1);
    EXPECT_EQ(RvoGeomBcd_CurrentTransformation(mesh).tx, 0);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_Vertex(mesh)), 100);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_Facet(mesh)), 150);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_FacetDev(mesh)), 150);
    EXPECT_FALSE(RvoGeomBcd_HasVertexTexture(mesh));
    EXPECT_FALSE(RvoGeomBcd_HasData(mesh));

    zPoint3d64f origin, size;
    RvoGeomBcd_GetRange(mesh, &origin, &size);
    EXPECT_NEAR(origin.x, -6.4, 1e-6);
    EXPECT_NEAR(origin.y, -5.12, 1e-6);
    EXPECT_NEAR(origin.z, -5.12, 1e-6);
    EXPECT_NEAR(size.z, 10.24, 1e-6);

    // A negative count is accepted and gives a mesh without a vertex array, not an error.
    settings.vertexCount = -1;
    settings.facetCount = 0;
    ASSERT_EQ(RvoGeomBcd_Construct(mesh.out(), settings, nullptr), 1);
    EXPECT_EQ(RvoGeomBcd_Vertex(mesh), nullptr);
}

TEST(MeshTest, ACloneHasTheSurfaceItsTextureAndItsDeviations) {
    // 30 vertices and 40 facets, so indices 29 and 39 below are the last ones, which a copy that
    // stops short would miss.
    const Owned<RvoGeomBcd> mesh = gridMesh(
        6, 5, ramp, RvoBcdContent_VertexColours | RvoBcdContent_TextureUV | RvoBcdContent_VertexCurvature);
    zImage* image = nullptr;
    ASSERT_EQ(zImage_Construct(&image, typeOf<z8u>(), 7, 3, nullptr), 1);
    pixelsOf<z8u>(image).at(2, 6) = 99;
    RvoGeomBcd_SetTextureImage(mesh, image);
    items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[29] = {3, 2};
    RvoGeomBcd_SetTextureUVCount(mesh, 30);
    items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[39].Value = -8;
    items<z32f>(RvoGeomBcd_VertexCurvature(mesh))[3] = 0.5f;
    RvoGeomBcd_SetVertexCurvatureState(mesh, 1);
    RvoGeomBcd_SetDeviationRange(mesh, -0.01, 0.02, 1);

    Owned<RvoGeomBcd> copy;
    ASSERT_EQ(RvoGeomBcd_Clone(mesh, copy.out()), 1);
    EXPECT_TRUE(RvoGeomBcd_Compare(mesh, copy));
    EXPECT_EQ(RvoGeomBcd_TextureType(copy), RvoBcdTexture_GreyImage);
    ASSERT_TRUE(pixelsOf<z8u>(RvoGeomBcd_TextureImage(copy)));
    EXPECT_EQ(pixelsOf<z8u>(RvoGeomBcd_TextureImage(copy)).at(2, 6), 99);
    EXPECT_EQ(items<zPoint32f>(RvoGeomBcd_TextureUV(copy))[29].x, 3);
    EXPECT_EQ(RvoGeomBcd_TextureUVCount(copy), 30);
    EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(copy))[39].Value, -8);
    EXPECT_TRUE(RvoGeomBcd_HasCurvature(copy));
    EXPECT_EQ(items<z32f>(RvoGeomBcd_VertexCurvature(copy))[3], 0.5f);
    EXPECT_EQ(RvoGeomBcd_DeviationRangeMax(copy), RvoGeomBcd_DeviationRangeMax(mesh));

    // If the clone shared its parameters with the source, this write would change both and they
    // would still compare equal.
    RvoGeomBcd_Params(copy)->scale.x = 0.011f;
    EXPECT_FALSE(RvoGeomBcd_Compare(mesh, copy));
}

TEST(MeshTest, TheRangeOfColoursHasAStepToSpare) {
    const Owned<RvoGeomBcd> mesh = emptyMesh(0, 0);
    RvoGeomBcd_SetScale(mesh, {0.02, 0.03, 0.001});
    // Both ends are widened by one z step of 0.001: -0.05 becomes -0.051 and 0.12 becomes 0.121.
    RvoGeomBcd_SetDeviationRange(mesh, -0.05, 0.12, 1);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMin(mesh), -0.051, 1e-7);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMax(mesh), 0.121, 1e-7);
    // With 0 as the last argument the automatic range isn't replaced, so SetDeviationAutoRange
    // brings back the -0.051 from the call with 1.
    RvoGeomBcd_SetDeviationRange(mesh, -1, 1, 0);
    RvoGeomBcd_SetDeviationAutoRange(mesh);
    EXPECT_NEAR(RvoGeomBcd_DeviationRangeMin(mesh), -0.051, 1e-7);
}

TEST(MeshTest, SmallMeshesDontUseTheQueue) {
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 40, nullptr), 1);
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, ramp);
    RvoGeomBcd_SetJobQueue(mesh, queue);
    // A queue made with 40 counts as 32 here, and no queue counts as 1, not 0.
    EXPECT_EQ(RvoGeomBcd_JobQueueCount(mesh), 32);
    RvoGeomBcd_SetJobQueue(mesh, nullptr);
    EXPECT_EQ(RvoGeomBcd_JobQueueCount(mesh), 1);
}

// ---- scale

TEST(MeshScaleTest, AGridFitsTheSurface) {
    // The points span 40 by 10, or 80 by 20 once doubled. At a step of 0.04 the field is 80 / 0.04
    // = 2000 by 20 / 0.04 = 500.
    const Owned<RvoGeomBcd> mesh = gridMesh(41, 11, [](z32s, z32s) { return 0; });
    RvoGeomBcd_Params(mesh)->field = {{0, 0}, {0.4f, 0.1f}, RvoBcdFieldEnds_Seen};
    ASSERT_EQ(RvoGeomBcd_Scaling(mesh, 2), 1);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->field.ends, RvoBcdFieldEnds_Unknown); // it had the old size
    EXPECT_FLOAT_EQ(RvoGeomBcd_LateralScale(mesh), 0.04f);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.x, 2000);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.y, 500);

    // Factor 0 flattens y while x keeps its 80. SetRealSolution then spreads the 80 over exactly
    // 2048 steps, and the field has no height.
    ASSERT_EQ(RvoGeomBcd_NewScaling(mesh, RvoBcdScaling_Y, 0), 1);
    RvoGeomBcd_SetRange(mesh);
    RvoGeomBcd_SetRealSolution(mesh);
    EXPECT_EQ(RvoGeomBcd_LateralScale(mesh), 80.0f / 2048);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.x, 2048);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.y, 0);

    RvoGeomBcd_Scaling(mesh, 0); // one point left: no grid fits it
    EXPECT_EQ(RvoGeomBcd_LateralScale(mesh), 80.0f / 2048);
}

TEST(MeshScaleTest, ACommandScalesItsAxis) {
    // Vertex 19 starts at (4, 3, 1.5), and factor 3 makes 12, 9 or 4.5 of the coordinates a
    // command scales. A command that is no scaling still returns 1 and moves nothing. These values
    // are exact in a float, so == will do.
    const struct {
        z32s command;
        zPoint3d32f last;
    } cases[] = {
        {RvoBcdScaling_X, {12, 3, 1.5f}},      {RvoBcdScaling_Y, {4, 9, 1.5f}},
        {RvoBcdScaling_Z, {4, 3, 4.5f}},       {RvoBcdScaling_All, {12, 9, 4.5f}},
        {RvoCommand_SingleView, {4, 3, 1.5f}},
    };
    for (const auto& c : cases) {
        const Owned<RvoGeomBcd> mesh =
            gridMesh(5, 4, [](z32s x, z32s y) { return x == 4 && y == 3 ? 1.5 : 0; });
        ASSERT_EQ(RvoGeomBcd_NewScaling(mesh, c.command, 3), 1);
        const zPoint3d32f last = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[19];
        EXPECT_TRUE(last.x == c.last.x && last.y == c.last.y && last.z == c.last.z) << c.command;
    }
}

// A left part as the template of the right one.
TEST(MeshScaleTest, TheMirrorImageHasItsOutsideOutside) {
    for (const z32s command : {RvoBcdScaling_X, RvoBcdScaling_Y, RvoBcdScaling_All}) {
        const Owned<RvoGeomBcd> mesh = gridMesh(5, 4, [](z32s, z32s) { return 0; });
        ASSERT_EQ(RvoGeomBcd_NewScaling(mesh, command, -1), 1);
        ASSERT_EQ(RvoGeomBcd_SetFaceNormal(mesh), 1);
        // A mirror in x or y leaves the top of the flat sheet on top, so its normal stays +1,
        // while negating all three axes puts the top below. In all three cases the vertex order of
        // the facets has to be reversed, or the computed normal would point inwards.
        const z32f up = command == RvoBcdScaling_All ? -1 : 1;
        EXPECT_EQ(items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[3].z, up) << command;
    }
}

// ---- growth

TEST(MeshGrowthTest, AnAddedMeshLiesBehindTheFirst) {
    const z8u content = RvoBcdContent_VertexColours | RvoBcdContent_TextureUV;
    // The part has 12 vertices and 12 facets, so index 11 is the last of both, and the marks set
    // there show that the arrays are appended to their end.
    const Owned<RvoGeomBcd> part = gridMesh(4, 3, ramp, content), mesh = emptyMesh(0, 0);
    items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(part))[11].Value = 5;
    items<zRgb>(RvoGeomBcd_VertexTexture(part))[11].green = 200;
    items<zPoint32f>(RvoGeomBcd_TextureUV(part))[11].y = 8;
    for (const z32s round : {0, 1, 2}) {
        ASSERT_EQ(RvoGeomBcd_Add(mesh, part), 1);
        EXPECT_EQ(RvoGeomBcd_DataInitMode(mesh), content);
        EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 12 * (round + 1));
        EXPECT_EQ(RvoGeomBcd_AllocFacetCount(mesh), 12 * (round + 1));
        const z32s last = 12 * round + 11;
        const RvoBcdFacet facet = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh))[last];
        // Facets name their vertices by index, so an added part is shifted by the vertices already
        // present: 0, 12, then 24.
        EXPECT_EQ(facet.b, items<RvoBcdFacet>(RvoGeomBcd_Facet(part))[11].b + 12 * round);
        EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[last].Value, 5);
        EXPECT_EQ(items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[last].green, 200);
        EXPECT_EQ(items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[last].y, 8);
        EXPECT_GT(items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[last].z, 0.9);
    }
    // Source and target are the same here, so the 36 facets become 72. Facet 71 is a copy of facet
    // 35, which already carried an offset of 24, and 24 + 36 = 60.
    ASSERT_EQ(RvoGeomBcd_Add(mesh, mesh), 1);
    EXPECT_EQ(items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh))[71].b,
              items<RvoBcdFacet>(RvoGeomBcd_Facet(part))[11].b + 60);
}

TEST(MeshGrowthTest, RoomIsMadeWhenTooLittleIsLeft) {
    const Owned<RvoGeomBcd> mesh = gridMesh(11, 11, ramp); // 121 vertices, 200 facets
    RvoGeomBcd_SetVertexCount(mesh, 100);
    RvoGeomBcd_SetFacetCount(mesh, 150);
    items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[149].State = RvoBcdFlag_Marked;

    // 150 + 50 just fits into 200. With 51 it doesn't, and the array grows by the whole reserve of
    // 1000, not by what is lacking.
    EXPECT_EQ(RvoGeomBcd_CheckFacetCount(mesh, 50, 1000), 1);
    EXPECT_EQ(RvoGeomBcd_AllocFacetCount(mesh), 200);
    EXPECT_EQ(RvoGeomBcd_CheckFacetCount(mesh, 51, 1000), 1);
    EXPECT_EQ(RvoGeomBcd_AllocFacetCount(mesh), 1200);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_Facet(mesh)), 1200);
    EXPECT_EQ(items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[149].State, RvoBcdFlag_Marked);

    RvoGeomBcd_CopyVertexBack(mesh);
    // 100 + 20 stays below 121, but 100 + 21 reaches it, and that already makes the array grow.
    EXPECT_EQ(RvoGeomBcd_CheckVertexCount(mesh, 20, 1000, 1), 1);
    EXPECT_EQ(RvoGeomBcd_AllocVertexCount(mesh), 121);
    EXPECT_EQ(RvoGeomBcd_CheckVertexCount(mesh, 21, 1000, 1), 1); // stricter than for facets
    EXPECT_EQ(RvoGeomBcd_AllocVertexCount(mesh), 1121);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_VertexBack(mesh)), 1121);
    // In rows of 11, vertex 99 opens a row and vertex 98 closes the one before, so x is 0 and 10
    // if the used vertices were carried over.
    EXPECT_EQ(items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[99].x, 0);
    EXPECT_EQ(items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[98].x, 10);

    const Owned<RvoGeomBcd> none = emptyMesh(0, 0);
    // Without arrays the check reports success but makes no room; AddItem does make the first
    // array.
    EXPECT_EQ(RvoGeomBcd_CheckFacetCount(none, 10, 10), 1);
    EXPECT_EQ(RvoGeomBcd_AllocFacetCount(none), 0);
    EXPECT_EQ(RvoGeomBcd_AddItem(none, 0, 12), 1);
    EXPECT_EQ(zArray_Count(RvoGeomBcd_Facet(none)), 12);
    // 12 + 2147483647 overflows a signed 32-bit count, so the call has to fail and leave the 12
    // facets alone.
    EXPECT_NE(RvoGeomBcd_AddItem(none, 0, 2147483647), 1);
    EXPECT_EQ(RvoGeomBcd_AllocFacetCount(none), 12);
}

// ---- contents

TEST(MeshContentTest, FlagsFollowTheTexture) {
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, ramp, 0);
    EXPECT_EQ(RvoGeomBcd_TextureType(mesh), RvoBcdTexture_None);
    RvoGeomBcd_InitVertexTexture(mesh, 3);
    EXPECT_EQ(RvoGeomBcd_TextureType(mesh), RvoBcdTexture_ColourVertices);
    RvoGeomBcd_DeleteVertexTexture(mesh);
    EXPECT_EQ(RvoGeomBcd_TextureType(mesh), RvoBcdTexture_None);

    // An image by itself doesn't count as a texture. The type changes only after the texture
    // coordinates have been fetched and one was written.
    RvoGeomBcd_InitTextureImage(mesh);
    EXPECT_EQ(RvoGeomBcd_TextureType(mesh), RvoBcdTexture_None);
    items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[1].x = 4;
    EXPECT_EQ(RvoGeomBcd_TextureType(mesh), RvoBcdTexture_ColourImage);
    EXPECT_EQ(items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[1].x, 4);
    RvoGeomBcd_InitTextureUV(mesh);
    EXPECT_EQ(items<zPoint32f>(RvoGeomBcd_TextureUV(mesh))[1].x, 0);
    EXPECT_EQ(RvoGeomBcd_DataInitMode(mesh), RvoBcdContent_TextureImage | RvoBcdContent_TextureUV);
    RvoGeomBcd_DeleteTextureUV(mesh);
    RvoGeomBcd_DeleteTextureImage(mesh);
    EXPECT_EQ(RvoGeomBcd_DataInitMode(mesh), 0);
}

TEST(MeshContentTest, ASleepingMeshComputesItsNormalsAgain) {
    const Owned<RvoGeomBcd> mesh = gridMesh(5, 5, ramp);
    RvoGeomBcd_CheckVertexNormal(mesh);
    // Copied by value, as the array may not outlive Sleep. Computing again from the same surface
    // has to give the same bits, hence EXPECT_EQ.
    const zPoint3d32f normal = items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[7];
    EXPECT_GT(normal.z, 0.9);
    RvoGeomBcd_Sleep(mesh, 31);
    RvoGeomBcd_CheckVertexNormal(mesh);
    EXPECT_EQ(items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[7].z, normal.z);
}

}
