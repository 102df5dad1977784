#include "Simulator/Scenes.h"

#include "InfoManage/Items/RvoElementMapIO.h"

#include <numbers>

namespace {

using std::numbers::pi;
const RvoCoordinate tilted = {120, -35, 410, 33, 70, -15};

TEST_F(SceneTest, BodiesAreClosedAndAsLargeAsTheirElementsSay) {
    using AddPart = zResult (*)(RvoSimulator*, RvoElementItem*);
    const struct {
        const char* name;
        AddPart add;
        zPoint3d64f size;
        z64f volume;
        z64f height = 0; // of the centre of the volume above the element's
    } cases[] = {
        {"box", RvoSimulator_AddCube, {40, 25, 7}, 7000},
        {"needle", RvoSimulator_AddCube, {900, 0.5, 0.25}, 112.5},
        {"pyramid", RvoSimulator_AddPyramid, {40, 20, 30}, 28000, 30.0 * 11 / 28},
        {"pointed pyramid", RvoSimulator_AddPyramid, {40, 0, 30}, 16000, 7.5},
        {"frustum", RvoSimulator_AddCone, {40, 20, 20}, pi * 20 / 3 * 700, 10 - 20.0 * 17 / 28},
        {"upside down", RvoSimulator_AddCone, {20, 40, 20}, pi * 20 / 3 * 700, 20.0 * 17 / 28 - 10},
        {"cone", RvoSimulator_AddCone, {40, 0, 30}, pi * 4000, -7.5},
        {"cylinder",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddCylinder(s, i, 0); },
         {20, 0, 40},
         pi * 4000},
        {"fine cylinder",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddCylinder(s, i, 1); },
         {36, 0, 40},
         pi * 12960},
        {"coin",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddCylinder(s, i, 0); },
         {200, 0, 1},
         pi * 10000},
        {"wire",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddCylinder(s, i, 0); },
         {1, 0, 1000},
         pi * 250},
        {"sphere",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddSphere(s, i, 0); },
         {30, 0, 0},
         pi * 4500},
        {"fine sphere",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddSphere(s, i, 1); },
         {30, 0, 0},
         pi * 4500},
        {"tetrahedron",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddTetrahedron(s, i, 0); },
         {60, 0, 0},
         216000 / std::sqrt(72)},
        {"square column",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddSquareColumn(s, i, 0); },
         {10, 0, 30},
         6000},
        {"pentagon column",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddPentagonColumn(s, i, 0); },
         {10, 0, 30},
         7500 * std::sin(2 * pi / 5)},
        {"hexagon column",
         [](RvoSimulator* s, RvoElementItem* i) { return RvoSimulator_AddHexagonColumn(s, i, 0); },
         {10, 0, 30},
         9000 * std::sin(pi / 3)},
        {"frame", RvoSimulator_AddHollowSquareColumn, {60, 40, 10}, 24000 - 6000},
    };
    RvoElementItem_SetNominalDim(item, {30, 20, 0});
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(tilted);
    for (const auto& [name, add, size, volume, height] : cases) {
        RvoSimulator_Clear(simulator);
        RvoElementItem_SetDimension(item, size);
        RvoElementItem_SetCoordinate(item, tilted);
        ASSERT_EQ(add(simulator, item), 1) << name;
        const Solid solid = solidOf(scene());
        EXPECT_EQ(solid.openEdges, 0) << name;
        EXPECT_NEAR(solid.volume / volume, 1, 1e-4) << name;
        const zPoint3d64f centre = RvoGeomCommon_TransFormPoint64f(pose, {0, 0, height});
        EXPECT_LT(lengthOf(solid.centre - centre), 2e-3) << name;
    }
}

// Hidden items only count for the scene's measure, and types without a body for nothing.
TEST_F(SceneTest, ItemsOnDisplayBecomeBodiesOfOneScene) {
    Owned<RvoElementMapIO> store;
    ASSERT_EQ(RvoElementMapIO_Construct(store.out(), nullptr), 1);
    ASSERT_EQ(RvoSimulator_AddElements(simulator, store), 1);
    ASSERT_TRUE(scene());
    EXPECT_EQ(RvoGeomBcd_FacetCount(scene()), 0);

    const struct {
        z32s type;
        zPoint3d64f size;
        z32s isShown;
    } items[] = {{RvoItemType_Region, {20, 10, 5}, 1},  {RvoItemType_Sphere, {500, 0, 0}, 0},
                 {RvoItemType_Circle, {20, 0, 0}, 1},   {RvoItemType_BallBar, {20, 20, 20}, 1},
                 {RvoItemType_Cylinder, {10, 0, 0}, 1}, {tetrahedronItem, {30, 0, 0}, 1}};
    z32s count = 0;
    for (const auto& [type, size, isShown] : items) {
        RvoElementItem* made = nullptr;
        ASSERT_EQ(RvoElementMapIO_AddNewElementItem(RvoElementMapIO_ElementMap(store), &made, "", type, 0,
                                                    nullptr, nullptr, &count, 1),
                  1);
        RvoElementItem_SetDimension(made, size);
        RvoElementItem_SetCoordinate(made, {40.0 * count, 0, 0});
        RvoElementItem_SetDisplayStatus(made, isShown);
        RvoElementItem_SetItemUsed(made, 1);
    }
    ASSERT_EQ(RvoSimulator_AddElements(simulator, store), 1);
    const Solid solid = solidOf(scene());
    EXPECT_NEAR(solid.volume, 1000 + 27000 / std::sqrt(72), 0.5);
    EXPECT_GT(solid.openEdges, 90); // the disc's rim
    const z32s facets = RvoGeomBcd_FacetCount(scene());
    ASSERT_EQ(RvoSimulator_AddElements(simulator, store), 1);
    EXPECT_EQ(RvoGeomBcd_FacetCount(scene()), 2 * facets);
}

// Greys of single vertices, found by where they lie.
TEST_F(SceneTest, CheckerBoardsBelongToTheBodyOrToThePlaneBelow) {
    const auto greyAt = [&](zPoint3d64f place) {
        const auto vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(scene()));
        z64s best = 0;
        for (z64s i = 0; i < RvoGeomBcd_VertexCount(scene()); ++i)
            if (lengthOf(toDouble(vertices[i]) - place) < lengthOf(toDouble(vertices[best]) - place))
                best = i;
        return itemsOf<zRgb>(RvoGeomBcd_VertexTexture(scene()))[best].green;
    };
    settings().SimulatorCheckBoardUsed = 1;
    settings().CheckerBoardSpacing = 5;
    RvoElementItem_SetDimension(item, {40, 30, 20});
    ASSERT_EQ(RvoSimulator_AddCube(simulator, item), 1);
    EXPECT_EQ(greyAt({0, 0, 10}), 240); // the mark
    EXPECT_EQ(greyAt({2, 0, 10}), 96);
    EXPECT_EQ(greyAt({5, 0, 10}), 240);
    EXPECT_EQ(greyAt({5, 5, 10}), 96);
    EXPECT_EQ(greyAt({20, 5, 5}), 96);
    EXPECT_EQ(greyAt({19, 0, 10}), 240); // the border

    RvoSimulator_Clear(simulator);
    settings().UseBottomPlane = 1;
    ASSERT_EQ(RvoSimulator_AddCube(simulator, item), 1);
    for (const zPoint3d64f& place : {zPoint3d64f{0, 0, 10}, {2, 0, 10}, {5, 0, 10}})
        EXPECT_EQ(greyAt(place), 160);

    RvoSimulator_Clear(simulator);
    settings().SimulatorCheckBoardUsed = 0;
    ASSERT_EQ(RvoSimulator_AddCube(simulator, item), 1);
    EXPECT_FALSE(RvoGeomBcd_HasVertexTexture(scene()));
    RvoElementItem_SetType(item, RvoItemType_Checkerboard); // always has its pattern
    RvoElementItem_SetDimension(item, {100, 60, 10});
    RvoElementItem_SetCoordinate(item, {0, 0, -50});
    ASSERT_EQ(RvoSimulator_AddPlane(simulator, item), 1);
    EXPECT_EQ(greyAt({2, 0, 10}), 160);
    EXPECT_EQ(greyAt({4, 0, -50}), 96);
    EXPECT_EQ(greyAt({10, 0, -50}), 240);
    EXPECT_EQ(greyAt({46, 0, -50}), 240);
}

}
