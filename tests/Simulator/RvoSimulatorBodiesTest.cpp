#include "Simulator/Scenes.h"

#include "InfoManage/RvoElementMapIO.h"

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
        printf("%-18s vertices %8d  volume %+.6f  centre %.6f\n", name, RvoGeomBcd_VertexCount(scene()),
               solid.volume / volume - 1, lengthOf(solid.centre - centre));
    }
}

}
