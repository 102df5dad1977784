// Meshes that belong to the element, and meshes that stay the host's.
#include "ElementTree/Job.h"
#include "MeshData/Meshes.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/RVOElement.x.h"
#include "InputManage/RVOElementIO.h"

#include <cmath>

namespace {

Owned<RvoGeomBcd> saddle() {
    Owned<RvoGeomBcd> mesh = gridMesh(20, 10, [](z32s x, z32s y) { return x * y * 0.1; });
    EXPECT_EQ(RvoGeomBcd_SetRange(mesh), 1);
    return mesh;
}

// What a tool does that has made a mesh, or a host that lends one.
void hand(const Job& job, RvoGeomBcd* mesh, bool owned) {
    EXPECT_EQ(RVOElementSurfaceData_SetBcdFile(RvoElement_SurfaceData(job), mesh, owned), 1);
    EXPECT_EQ(RvoElement_AttachElementMapToBcdFile(job), 1);
}

TEST(ElementMeshTest, DestroysItsOwnMeshesOnly) {
    Owned<RvoGeomBcd> hosts = saddle();
    for (const bool owned : {true, false, true, false}) {
        Job job;
        hand(job, owned ? saddle().release() : hosts.get(), owned);
        EXPECT_TRUE(RvoElement_UseBcdFile(job));
        hand(job, RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)), false); // the same once more
        zArray2* heights = nullptr;
        ASSERT_EQ(zArray2_Construct(&heights, xxz32s_type, 30, 40, nullptr), 1);
        RVOElementSurfaceData_SetHeightMap(RvoElement_SurfaceData(job), heights);
        RvoElementItem* plane = job.add(RvoItemType_Plane, 4508);
        RvoElementItem_SetDetectionMode(plane, 4);
        RvoElement_ResetElementItems(job);
        EXPECT_EQ(RvoElement_RunProcess(job), 1);
        EXPECT_TRUE(RvoElementItem_IsMeasured(plane));
        if (owned) hand(job, saddle().release(), true); // in the place of the first one
    }
    EXPECT_EQ(RvoGeomBcd_VertexCount(hosts), 200);
}

TEST(ElementMeshTest, PlacesPlanesAtADistance) {
    Job job;
    hand(job, saddle().release(), true);
    const struct {
        z32s order;
        z64f a, b;
        zPoint3d64f position;
    } cases[] = {{0, 0, 0, {0, 0, 5}},   {1, 180, 0, {0, 0, -5}},  {2, 90, 0, {5, 0, 0}},
                 {4, 90, 90, {0, 5, 0}}, {5, 90, 270, {0, -5, 0}}, {6, 30, 0, {2.5, 0, 5 * std::sqrt(0.75)}}};
    for (const auto& test : cases) {
        RvoElementItem* plane = job.add(RvoItemType_Plane, 4508);
        RvoElementItem_SetDetectionMode(plane, 4);
        RvoElementItem_SetDetectionOrder(plane, test.order);
        RvoElementItem_SetFilterWidth(plane, 5);
        RvoElementItem_SetAngleMax(plane, 30);
        EXPECT_EQ(RvoElement_RunItem(job, plane, 1), 1);
        const RvoCoordinate place = RvoElementItem_Coordinate(plane);
        EXPECT_NEAR(lengthOf(positionOf(place) - test.position), 0, 1e-12) << test.order;
        EXPECT_EQ(place.A, test.a);
        EXPECT_EQ(place.B, test.b);
        EXPECT_EQ(RvoElementItem_Dimension(plane).x, 19);
        EXPECT_EQ(RvoElementItem_Command(plane), 4508);
    }
}

TEST(ElementMeshTest, CopiesShareTheTemplate) {
    Job source;
    RvoGeomBcd* mesh = saddle().release();
    source->TemplateBcdFile.set(mesh, true);
    for (z32s i = 0; i < 2; ++i) {
        Job copy;
        RVOElementSurfaceData* surface = RvoElement_SurfaceData(copy);
        ASSERT_EQ(RvoElement_Assign(copy, source), 1);
        EXPECT_EQ(RVOElementSurfaceData_TemplateBcdFile(surface), mesh);
    }
    EXPECT_EQ(RvoGeomBcd_VertexCount(mesh), 200);
}

}
