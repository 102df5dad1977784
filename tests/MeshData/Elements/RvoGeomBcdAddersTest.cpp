// Elements from marked shapes, and the surfaces of cuts, as the creators see them.
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/Meshes.h"

TEST(NewElementsTest, AreAcceptedWithTheHostsCommand) {
    Owned<RvoGeomBcd> mesh = gridMesh(20, 20, [](z32s, z32s) { return 0; });
    ASSERT_EQ(RvoGeomBcd_SetElementMapIO(mesh, nullptr), 1);
    RvoElementItem* plane = nullptr;
    ASSERT_EQ(RvoGeomBcd_CreatePlaneElement(mesh, &plane, nullptr, RvoCommand_PlaneDrawn, 0), 1);
    ASSERT_TRUE(plane);
    const auto elementCount = [&] { return zArrayList_Count(RvoGeomBcd_ElementMap(mesh)); };
    EXPECT_EQ(RvoGeomBcd_AddGroupElement(mesh, RvoCommand_PlaneDetectAuto), 1); // one isn't a group
    EXPECT_EQ(elementCount(), 0);
    EXPECT_EQ(RvoGeomBcd_AddSingleElement(mesh, RvoCommand_PlaneDetectAuto), 1);
    EXPECT_EQ(elementCount(), 1);
    EXPECT_EQ(RvoElementItem_Command(plane), RvoCommand_PlaneDetectAuto);
    EXPECT_EQ(zArrayList_Count(RvoGeomBcd_NewElementMap(mesh)), 0);
}
