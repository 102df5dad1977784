/*
 * Checks how a surface handles a mesh that is handed to it and how it repairs its working maps.
 * The mesh tests hand over a mesh, apply a transform and then look at the vertices or at the scale
 * of the frame. The mesh belongs to the test, so the vertices can be read there after the surface
 * has moved them. The gap test needs no mesh: it punches a hole into the height map and the mask
 * and expects both to be filled.
 */
#include "SurfaceFixture.h"

#include "MeshData/Meshes.h"

namespace {

class SurfaceMeshTest : public SurfaceFixture {};

// The mesh is seen from the frame that the transform describes.
TEST_F(SurfaceMeshTest, MovesItsMesh) {
    Owned<RvoGeomBcd> mesh = gridMesh(5, 4, [](z32s x, z32s y) { return 0.5 * x * y; });
    RVOElementSurfaceData_SetBcdFile(surface, mesh, 0);
    // Three rows of four: x' = 10 - y, y' = 20 + x, z' = 30 + z. The mesh gets the inverse, so (3,
    // 2, 3) goes to (-18, 7, -27).
    const RvoTransform3D quarterTurn = {0, -1, 0, 10, 1, 0, 0, 20, 0, 0, 1, 30};
    ASSERT_EQ(RVOElementSurfaceData_TransformBcd(surface, quarterTurn, 1), 1);
    const zPoint3d32f corner = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh))[2 * 5 + 3]; // was (3, 2, 3)
    EXPECT_FLOAT_EQ(corner.x, 2 - 20);
    EXPECT_FLOAT_EQ(corner.y, -(3 - 10));
    EXPECT_FLOAT_EQ(corner.z, 3 - 30);

    RVOElementSurfaceData_SetBcdFile(surface, nullptr, 0);
    // Without a mesh, moving it succeeds with nothing to do, while updating the frame from it
    // returns 0.
    EXPECT_EQ(RVOElementSurfaceData_TransformBcd(surface, quarterTurn, 1), 1);
    EXPECT_EQ(RVOElementSurfaceData_UpdateBcdTransform(surface, quarterTurn, 1, 0), 0);
}

// 0 stands for its own one.
TEST_F(SurfaceMeshTest, ShowsItsMeshInTheScaleThatIsChosenNow) {
    Owned<RvoGeomBcd> mesh = gridMesh(40, 30, [](z32s x, z32s y) { return 0.01 * x * y; });
    ASSERT_EQ(RvoGeomBcd_SetRange(mesh), 1);
    ASSERT_EQ(RvoGeomBcd_SetScale(mesh, {0.25, 0.25, 0.001}), 1);
    RVOElementSurfaceData_SetBcdFile(surface, mesh, 0);
    RvoGlobalParams* const params = RVOElementSurfaceData_GlobalParams(surface);
    RvoGlobalParams_SetWorkingScaleEditable(params, 1);
    // The second 0 shows that the 0.5 chosen before leaves no trace in the mesh's own scale.
    for (const z64f scale : {0.0, 0.5, 0.0}) {
        RvoGlobalParams_SetWorkingScaleX(params, scale);
        RvoGlobalParams_SetWorkingScaleY(params, scale);
        ASSERT_EQ(RVOElementSurfaceData_UpdateBcdTransform(surface, unitTransform, 1, 0), 1);
        EXPECT_EQ(surface->frame().Scale.x, scale ? scale : 0.25);
    }
    RVOElementSurfaceData_SetBcdFile(surface, nullptr, 0);
}

TEST_F(SurfaceMeshTest, FillsSmallGapsOfTheWorkingMaps) {
    RVOElementSurfaceData_SetHeightMap(surface, numberedMap<z32s>(30, 40, 1000));
    RVOElementSurfaceData_SetMaskMap(surface, numberedMap<z16s>(30, 40));
    const auto heights = mapOf<z32s>(surface->frame().HeightMap);
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    // The whole mask is set to 1 first, so that the one pixel cleared below is the only gap.
    std::fill_n(mask.data, mask.count(), 1);
    const z32s before = heights.at(15, 20);
    heights.at(15, 20) = mask.at(15, 20) = 0;
    ASSERT_EQ(RVOElementSurfaceData_FillFrameGaps(surface), 1);
    EXPECT_NEAR(heights.at(15, 20), before, 2);
    EXPECT_EQ(mask.at(15, 20), 1);
}

}
