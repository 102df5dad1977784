#include "MeshData/Meshes.h"

#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/View/RvoGeomBcdView.h"

namespace {

class NewElementTest : public testing::Test {
protected:
    NewElementTest() : mesh(gridMesh(5, 5, [](z32s, z32s) { return 0; })) {}

    zArrayList* map() { return RvoGeomBcd_ElementMap(mesh); }
    RvoElementItem* add(z32s type, z32s command) {
        RvoElementItem* item = nullptr;
        EXPECT_EQ(RvoElementMapIO_AddNewElementItem(map(), &item, "", type, 0, RvoGeomBcd_GlobalParams(mesh),
                                                    nullptr, nullptr, 1),
                  1);
        RvoElementItem_SetCommand(item, command);
        return item;
    }
    RvoElementItem* create(z32s command) {
        mesh->NewElement = nullptr;
        EXPECT_EQ(RvoGeomBcd_CreateNewElement(mesh, RvoItemType_Transform, command, 0, 0, 0, 0, 0), 1);
        return mesh->NewElement;
    }
    std::vector<z32s> commandsBelow(RvoElementItem* item) {
        std::vector<z32s> commands;
        for (RvoElementItem* child : itemsOf<RvoElementItem*>(RvoElementItem_RefTab(item)))
            commands.push_back(RvoElementItem_Command(child));
        return commands;
    }
    Owned<RvoGeomBcd> mesh;
};

TEST_F(NewElementTest, RecordsOperations) {
    struct Case {
        z32s command;
        const char* label;
        z32s added; // to the element map
        std::vector<z32s> below;
    };
    z32s count = 0;
    for (const Case& test : std::initializer_list<Case>{
             {RvoCommand_MeshCurvature, "Mesh Curvature 0", 0, {}},
             {RvoCommand_MeshVertexDistance, "Smooth Mesh Surface 0", 0, {}},
             {RvoCommand_DeviationMap, "Deviation Map 0", 1, {}},
             {RvoCommand_FineMatching, "Fine Matching 1", 2, {RvoCommand_SystemOfElement}},
             {RvoCommand_FineMatchingInBox,
              "Fine Matching (BoundingBox) 3",
              3,
              {RvoCommand_RegionBoundingBox, RvoCommand_SystemOfElement}},
             {RvoCommand_CoarseMatchingOfSegments,
              "Coarse Matching (Segmentation) 6",
              2,
              {RvoCommand_SystemOfElement}},
             {RvoCommand_CoarseMatchingByPoints,
              "Coarse Matching (Pass Points) 8",
              2,
              {RvoCommand_SystemOfElement}},
         }) {
        SCOPED_TRACE(test.command);
        RvoElementItem* item = create(test.command);
        ASSERT_NE(item, nullptr);
        EXPECT_STREQ(RvoElementItem_Label(item), test.label);
        EXPECT_EQ(commandsBelow(item), test.below);
        EXPECT_EQ(zArrayList_Count(map()), count += test.added);
        EXPECT_EQ(zArrayList_Count(RvoGeomBcd_NewElementMap(mesh)), test.added == 0);
    }
    const auto items = itemsOf<RvoElementItem*>(map());
    EXPECT_STREQ(RvoElementItem_Label(items[4]), "Bounding Box 6");
    EXPECT_EQ(RvoElementItem_LowThreshold(items[4]), -1);
    EXPECT_EQ(RvoElementItem_Sensitivity1(items[1]), 100); // fine matching: iterations
    EXPECT_EQ(create(RvoCommand_EyeHandAlign), nullptr);
    EXPECT_EQ(zArrayList_Count(map()), count);
}

TEST_F(NewElementTest, LimitsMatchingByTheActiveElement) {
    mesh->ActiveElement = add(RvoItemType_Region, RvoCommand_RegionBoundingBox);
    EXPECT_EQ(commandsBelow(create(RvoCommand_CoarseMatchingInBox)),
              (std::vector<z32s>{RvoCommand_RegionBoundingBox, RvoCommand_SystemOfElement}));
    EXPECT_EQ(zArrayList_Count(map()), 3);
    mesh->ActiveElement = add(RvoItemType_Group, RvoCommand_GroupSurfaces);
    EXPECT_EQ(commandsBelow(create(RvoCommand_FineMatchingOfSegments)),
              (std::vector<z32s>{RvoCommand_GroupSurfaces, RvoCommand_SystemOfElement}));
}

TEST_F(NewElementTest, CreatesNothingForOtherTypes) {
    for (const auto& [type, command] : {std::pair{8, z32s(RvoCommand_ContourSection)},
                                        {16, 1},
                                        {18, 1},
                                        {21, 1},
                                        {23, 1},
                                        {7, RvoCommand_ContourEdge},
                                        {13, RvoCommand_ContourSection},
                                        {17, 8545},
                                        {22, 11000}})
        EXPECT_EQ(RvoGeomBcd_CreateNewElement(mesh, type, command, 1, 2, 3, 4, 5), 1) << type;
    EXPECT_EQ(zArrayList_Count(map()) + zArrayList_Count(RvoGeomBcd_NewElementMap(mesh)), 0);
    EXPECT_EQ(mesh->CreationValues[2], 3);
    EXPECT_EQ(mesh->CreationCounts[1], 5);
}

TEST_F(NewElementTest, FindsAndActivatesElements) {
    RvoElementItem* const point = add(RvoItemType_Point, RvoCommand_PointManual);
    RvoElementItem* const plane = add(RvoItemType_Plane, RvoCommand_PlaneDrawn);
    RvoElementItem_SetID(point, 7);
    EXPECT_EQ(RvoGeomBcd_ActiveElementAfterID(mesh, 1), plane);
    EXPECT_EQ(RvoGeomBcd_ActiveElementAfterID(mesh, 7), nullptr); // not below the number of elements

    EXPECT_EQ(RvoGeomBcd_DisplayActiveElement(mesh, 1, 0), plane);
    EXPECT_EQ(RvoGeomBcd_CurrentActiveElement(mesh), nullptr);
    EXPECT_EQ(RvoGeomBcd_DisplayActiveElement(mesh, 1, 1), plane);
    EXPECT_EQ(RvoGeomBcd_CurrentActiveElement(mesh), plane);
    EXPECT_EQ(RvoElementMapIO_ActiveElement(RvoGeomBcd_ElementMapIO(mesh)), plane);
    for (const z32s index : {-1, 2}) {
        EXPECT_EQ(RvoGeomBcd_DisplayActiveElement(mesh, index, 1), nullptr);
        EXPECT_EQ(RvoGeomBcd_EditActiveElement(mesh, index), 0);
    }
    EXPECT_EQ(RvoGeomBcd_EditActiveElement(mesh, 0), 0); // points aren't edited in the view
    EXPECT_EQ(RvoGeomBcd_CurrentActiveElement(mesh), point);
    EXPECT_EQ(mesh->DrawMode, 0);
}

TEST_F(NewElementTest, HidesTheMeshOrItsElements) {
    EXPECT_EQ(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Depth), 1);
    EXPECT_EQ(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdViewCommand_HideMesh), 1);
    EXPECT_EQ(mesh->MeshHidden, 1);
    EXPECT_EQ(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdViewCommand_HideElements), 1);
    EXPECT_EQ(mesh->MeshHidden, 0);
    EXPECT_EQ(mesh->ElementDisplayMode, 0);
    EXPECT_EQ(RvoGeomBcd_ViewImageMode(mesh), RvoBcdImageMode_Depth);

    ASSERT_EQ(RvoGeomBcd_InitVertexTexture(mesh, 3), 1);
    items<zRgb>(RvoGeomBcd_VertexTexture(mesh))[3] = {10, 20, 30, 0};
    EXPECT_EQ(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Texture), 1);
    EXPECT_EQ(items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh))[3].Value, 660510);
    EXPECT_EQ(mesh->ElementDisplayMode, 1);
}

}
