// Meshes as output points.
#include "SurfaceFixture.h"

#include "MeshData/Meshes.h"

namespace {

constexpr zPoint3d16s none = {-32768, -32768, -32768};
bool operator==(zPoint3d16s a, zPoint3d16s b) { return a.x == b.x && a.y == b.y && a.z == b.z; }

// Each test has four output slots and one mesh, which the fixture keeps for as long as the surface
// may refer to it.
class PointOutputTest : public SurfaceFixture {
protected:
    void SetUp() override {
        SurfaceFixture::SetUp();
        RVOElementSurfaceData_SetSurfaceOutCount(surface, 4);
        surface->IntensityOutputMode = 1;
    }
    // 25 vertices that span 64 x 32 x 8, from (10, 0, 0) on.
    void useMesh(z8u content = RvoBcdContent_FacetNormals) {
        // The 5 x 5 grid is flat but for one vertex of height 8 at (1, 0), which is item 1 of the
        // vertex list.
        mesh = gridMesh(
            5, 5, [](z32s x, z32s y) { return x == 1 && y == 0 ? 8 : 0; }, content);
        for (auto& vertex : itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)))
            vertex = {10 + vertex.x * 16, vertex.y * 8, vertex.z};
        RVOElementSurfaceData_SetBcdFile(surface, mesh, 0);
    }
    RvoSurfaceDataSlot& slot(z32s index) { return surface->sensor().slots[index]; }

    Owned<RvoGeomBcd> mesh;
};

}

TEST_F(PointOutputTest, LastPointSlotHoldsTheVertices) {
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1); // no mesh
    EXPECT_FALSE(RVOElementSurfaceData_OutputTransformed(surface));
    useMesh();
    // Slots 1 and 2 both ask for points, but just the last one gets them, so slot 1 must stay
    // without a map.
    for (const z32s i : {1, 2}) RVOElementSurfaceData_SetSurfaceOutMode(surface, 6, i);
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1);
    EXPECT_EQ(slot(1).SurfaceMap.get(), nullptr);
    EXPECT_EQ(slot(2).IntensityMap.get(), nullptr);
    EXPECT_TRUE(slot(2).Exists);
    const auto points = mapOf<zPoint3d16s>(slot(2).SurfaceMap);
    ASSERT_EQ(points.rows, 10);
    ASSERT_EQ(points.columns, 3);
    // The offset is the middle of the extent, 10 + 64 / 2 = 42 along x, so the first vertex
    // becomes (10 - 42) / 0.002 = -16000.
    EXPECT_DOUBLE_EQ(slot(2).Scale.z, 0.002);
    EXPECT_DOUBLE_EQ(slot(2).Offset.x, 42);
    EXPECT_TRUE((points.data[0] == zPoint3d16s{-16000, -8000, -2000}));
    EXPECT_TRUE((points.data[1] == zPoint3d16s{-8000, -8000, 2000}));
    EXPECT_TRUE((points.data[24] == zPoint3d16s{16000, 8000, -2000}));
    // The map has 10 x 3 = 30 places for 25 vertices, and the last five are filled with the mark
    // for a missing point.
    for (z32s i = 25; i < 30; ++i) EXPECT_TRUE(points.data[i] == none);
    EXPECT_EQ(RVOElementSurfaceData_Length(surface), 32);

    const void* made = slot(2).SurfaceMap; // once is enough
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1);
    EXPECT_EQ(slot(2).SurfaceMap.get(), made);
}

// Wherever the origin is, a point times the scale plus the offset is its vertex.
TEST_F(PointOutputTest, CentreOfTheInputMovesOnlyTheOrigin) {
    useMesh();
    RVOElementSurfaceData_SetSurfaceOutMode(surface, 6, 0);
    surface->Centre = {5, 1000, 0}; // the second one is too far away for 16 bits
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1);
    const zPoint3d16s first = mapOf<zPoint3d16s>(slot(0).SurfaceMap).data[0];
    // The centre is added to the middle of the mesh, 42 + 5 = 47. Along y, 1016 / 0.002 = 508000
    // steps would not fit.
    EXPECT_DOUBLE_EQ(slot(0).Offset.x, 47);
    EXPECT_NEAR(first.x * slot(0).Scale.x + slot(0).Offset.x, 10, 0.002);
    EXPECT_NEAR(first.y * slot(0).Scale.y + slot(0).Offset.y, 0, 0.002);
}

TEST_F(PointOutputTest, IntensityOfColoursOrNormals) {
    RVOElementSurfaceData_SetSurfaceOutMode(surface, 6, 0);
    useMesh();
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1);
    // The map is looked up anew at each call, because a later output may replace it.
    const auto intensity = [&] { return valuesOf<z8u>(slot(0).IntensityMap); };
    ASSERT_EQ(intensity().size(), 30U);
    EXPECT_EQ(intensity()[24], 255); // level
    EXPECT_LT(intensity()[1], 255);  // at the peak
    EXPECT_EQ(intensity()[25], 0);

    useMesh(RvoBcdContent_VertexColours);
    // The mean of 30, 60 and 91 is 60.3, and the map is expected to hold 60.
    itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh))[7] = {30, 60, 91, 0};
    // A slot that exists is kept as it is, so this must be cleared for the colours to reach the
    // map.
    slot(0).Exists = 0;
    ASSERT_EQ(RVOElementSurfaceData_CreateOutputPointCloud(surface, 1), 1);
    EXPECT_EQ(intensity()[7], 60);
    EXPECT_EQ(intensity()[8], 0);
}
