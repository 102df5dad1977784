#include "MeshData/Cutting/RvoBcdCut.h"

#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/Meshes.h"
#include "MeshData/RvoGeomBcd.x.h"

#include <algorithm>

namespace {

// A sheet of 60 x 40 cells of 1 mm, and the items that cut it.
class CutTest : public testing::Test {
protected:
    void SetUp() override {
        mesh = gridMesh(61, 41, [](z32s x, z32s) { return 0.1 * x; });
        ASSERT_EQ(RvoGeomBcd_SetElementMapIO(mesh, nullptr), 1);
    }
    RvoElementItem* add(z32s itemType, z32s command, const RvoCoordinate& pose, zPoint3d64f size) {
        RvoElementItem* item = nullptr;
        z32s count = 0;
        EXPECT_EQ(RvoElementMapIO_AddNewElementItem(RvoGeomBcd_ElementMap(mesh), &item, "", itemType, 0,
                                                    nullptr, nullptr, &count, 1),
                  1);
        RvoElementItem_SetCommand(item, command);
        RvoElementItem_SetCoordinate(item, pose);
        RvoElementItem_SetDimension(item, size);
        return item;
    }
    // Runs the cut and gives the area of what is left, seen from above.
    z64f areaAfter(z32s command, RvoElementItem* by) {
        RvoElementItem* const cut = add(RvoItemType_Surface, command, {}, {});
        if (by) RvoElementItem_AddChildItem(cut, by);
        EXPECT_EQ(RvoGeomMesh_RunCutSurface(mesh, cut), 1);
        isMeasured = RvoElementItem_IsMeasured(cut);
        return area();
    }
    z64f area() const {
        const auto vertices = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
        const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
        z64f sum = 0;
        for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) {
            const zPoint3d64f a = toDouble(vertices[facets[i].a]);
            sum += cross(toDouble(vertices[facets[i].b]) - a, toDouble(vertices[facets[i].c]) - a).z / 2;
        }
        return sum;
    }

    Owned<RvoGeomBcd> mesh;
    bool isMeasured = false;
};

}

TEST_F(CutTest, ShapesCutAndCrop) {
    const z64f pi = 3.14159265, all = 60 * 40;
    const struct {
        z32s itemType, cut, crop;
        RvoCoordinate pose;
        zPoint3d64f size;
        z64f area;
    } cases[] = {
        {RvoItemType_Circle,
         RvoCommand_CutCircle,
         RvoCommand_CropCircle,
         {.X = 30, .Y = 20},
         {30, 30, 0},
         pi * 225},
        {RvoItemType_Ellipse,
         RvoCommand_CutEllipse,
         RvoCommand_CropEllipse,
         {.X = 30, .Y = 20, .C = 30},
         {36, 18, 0},
         pi * 18 * 9},
        {RvoItemType_Rectangle,
         RvoCommand_CutRectangle,
         RvoCommand_CropRectangle,
         {.X = 30, .Y = 20, .C = 30},
         {30, 16, 0},
         30 * 16},
        {RvoItemType_Region,
         RvoCommand_CutInRegion,
         RvoCommand_CutOutsideRegion,
         {.X = 30, .Y = 20, .Z = 3},
         {30, 20, 2},
         20 * 20}, // heights from 2 to 4 mm
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.cut);
        const z64f rim = 2 * (c.size.x + c.size.y);
        SetUp();
        EXPECT_NEAR(areaAfter(c.cut, add(c.itemType, 0, c.pose, c.size)), all - c.area + rim / 2,
                    rim / 2 + 5);
        EXPECT_TRUE(isMeasured);
        SetUp();
        EXPECT_NEAR(areaAfter(c.crop, add(c.itemType, 0, c.pose, c.size)), c.area + rim / 2, rim / 2 + 5);
        SetUp();
        EXPECT_NEAR(areaAfter(c.cut, nullptr), all, 1e-3);
        EXPECT_EQ(isMeasured, c.itemType == RvoItemType_Region);
    }
}

// Each cuts its part at once. A crop keeps what lies in any of them.
TEST_F(CutTest, SeveralMarksCutTogether) {
    for (const z32s command : {RvoCommand_CutMark, RvoCommand_CropMark}) {
        SetUp();
        for (const z64f x : {15, 45}) {
            RvoGeomBcdMarking marking;
            marking.type = x < 30 ? RvoItemType_Rectangle : RvoItemType_Circle;
            marking.size = {10, 10, 0};
            marking.frame.tx = x;
            marking.frame.ty = 20;
            ASSERT_EQ(zArrayList_Add(RvoGeomBcd_Marking(mesh), &marking), 1);
        }
        const z64f marked = 100 + 3.14159265 * 25, rim = 36;
        ASSERT_EQ(RvoGeomMesh_ApplyCutSurface(mesh, command), 1);
        EXPECT_NEAR(area(), (command == RvoCommand_CutMark ? 60 * 40 - marked : marked) + rim, rim + 10);
    }
}

// Heights rise from 0 to 6 mm along x.
TEST_F(CutTest, LimitsTrimTheFacetsThatCrossThem) {
    ASSERT_EQ(RvoGeomBcd_InitVertexCurvature(mesh), 1);
    for (z64s i = 0; i < verticesOf(mesh).count; ++i)
        itemsOf<z32f>(mesh->Core->VertexCurvature)[i] = verticesOf(mesh)[i].x;
    RvoElementItem* const plane = add(RvoItemType_Plane, 0, {.X = 20, .Y = 7, .Z = 2.04}, {100, 100, 0});
    EXPECT_NEAR(areaAfter(RvoCommand_CutBelowPlane, plane), (60 - 20.4) * 40, 3);
    const auto lowest = [&] {
        const auto vertices = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
        return std::min_element(vertices.data, vertices.data + RvoGeomBcd_VertexCount(mesh),
                                [](auto a, auto b) { return a.z < b.z; })
            ->z;
    };
    EXPECT_NEAR(lowest(), 2.04, 1e-5);
    ASSERT_EQ(RvoGeomMesh_CutSurfaceZminZmax(mesh, 2.55, 4.44), 1);
    EXPECT_NEAR(area(), (4.44 - 2.55) * 10 * 40, 6);
    for (z64s i = 0; i < verticesOf(mesh).count; ++i) // their values go with them
        ASSERT_NEAR(itemsOf<z32f>(mesh->Core->VertexCurvature)[i], verticesOf(mesh)[i].x, 1e-3);
    EXPECT_NEAR(lowest(), 2.55, 1e-5);
    EXPECT_NE(RvoGeomMesh_CutSurfaceZminZmax(mesh, 4, 3), 1);
}

// Facets of models reach far beyond the limit; the walls have to stay where they are.
TEST_F(CutTest, LimitsTrimModels) {
    const auto surfaceOf = [](RvoGeomBcd* model) {
        z64f sum = 0;
        for (const RvoBcdFacet& f : facetsOf(model)) {
            const zPoint3d64f a = toDouble(verticesOf(model)[f.a]);
            sum +=
                lengthOf(cross(toDouble(verticesOf(model)[f.b]) - a, toDouble(verticesOf(model)[f.c]) - a)) /
                2;
        }
        return sum;
    };
    const auto plate = drilledPlateMesh({80, 50, 10}, 12, 64);
    ASSERT_EQ(RvoGeomMesh_CutSurfaceZminZmax(plate, 4, 20), 1);
    EXPECT_NEAR(surfaceOf(plate), 5560.5, 0.1);
    for (const zPoint3d32f p : verticesOf(plate)) {
        EXPECT_GE(p.z, 4);
        const z64f fromWall = std::min({std::abs(std::abs(p.x) - 40), std::abs(std::abs(p.y) - 25),
                                        std::abs(std::hypot(p.x, p.y) - 12)});
        EXPECT_LT(fromWall, 0.02);
    }
    const auto block = boxMesh({40, 30, 20});
    ASSERT_EQ(RvoGeomMesh_CutSurfaceZminZmax(block, 5, 12), 1);
    EXPECT_NEAR(surfaceOf(block), 140 * 7, 0.01);
}

// The shape lies within a facet. Models have fine details elsewhere, here a wall that stands upright.
TEST_F(CutTest, ShapesCutModels) {
    std::vector<zPoint3d32f> vertices = {{0, 0, 0},  {60, 0, 0}, {60, 40, 0}, {0, 40, 0},
                                         {30, 0, 0}, {0, 20, 0}, {60, 20, 0}, {30, 40, 0},
                                         {15, 0, 0}, {45, 0, 0}, {15, 40, 0}, {45, 40, 0}};
    std::vector<RvoBcdFacet> facets = {{0, 8, 5},  {8, 4, 5},  {4, 9, 5}, {9, 1, 6},  {9, 6, 5},
                                       {6, 2, 11}, {6, 11, 7}, {6, 7, 5}, {7, 10, 5}, {10, 3, 5}};
    const struct {
        z32s command, itemType;
        z64f area; // seen from above
    } cases[] = {{RvoCommand_CropCircle, RvoItemType_Circle, 3.14159265 * 9},
                 {RvoCommand_CutCircle, RvoItemType_Circle, 2400 - 3.14159265 * 9},
                 {RvoCommand_CutOutsideRegion, RvoItemType_Region, 36}};
    for (const bool hasDetails : {false, true}) {
        if (hasDetails) {
            const Owned<RvoGeomBcd> details = gridMesh(40, 40, [](z32s, z32s) { return 0; });
            const z32s first = z32s(vertices.size());
            for (const zPoint3d32f& p : verticesOf(details)) vertices.push_back({80, p.x / 20, p.y / 20});
            for (const auto& [a, b, c] : facetsOf(details))
                facets.push_back({first + a, first + b, first + c});
        }
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << c.command << (hasDetails ? ", with details" : ""));
            mesh = meshOf(vertices, facets);
            ASSERT_EQ(RvoGeomBcd_SetElementMapIO(mesh, nullptr), 1);
            const z64f left = areaAfter(c.command, add(c.itemType, 0, {.X = 33, .Y = 15}, {6, 6, 2}));
            EXPECT_TRUE(isMeasured);
            EXPECT_NEAR(left, c.area, 8);
        }
    }
}

TEST_F(CutTest, PaintAndIsolatedParts) {
    for (const z32s command : {RvoCommand_CropPaint, RvoCommand_CutPaint}) {
        EXPECT_NEAR(areaAfter(command, nullptr), 60 * 40, 1e-3); // nothing is painted
        EXPECT_FALSE(isMeasured);
    }
    const auto paint = [&](z32s from, z32s to) {
        for (z32s i = from; i < to; ++i)
            items<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh))[i].State = RvoBcdFlag_Marked;
    };
    paint(120, 240); // the second row: leaves the first one alone, a fortieth of the rest
    EXPECT_NEAR(areaAfter(RvoCommand_CutPaint, nullptr), 60 * 39, 1e-3);
    EXPECT_NEAR(areaAfter(RvoCommand_CutIsolated, nullptr), 60 * 39, 1e-3);
    paint(20, 120); // ten cells are left of it
    areaAfter(RvoCommand_CutPaint, nullptr);
    EXPECT_NEAR(areaAfter(RvoCommand_CutIsolated, nullptr), 60 * 38, 1e-3);
    EXPECT_TRUE(isMeasured);
}

TEST_F(CutTest, HostsCropToABox) {
    const zPoint3d64f size = {20.5, 10.5, 100};
    EXPECT_EQ(RvoGeomMesh_CutRegion(mesh, &size), 0); // no backup yet
    RvoGeomBcd_SetViewTransform(mesh, transformOf({0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {30, 20, 0}));
    ASSERT_EQ(RvoGeomBcd_VertexTransform(mesh, 1), 1);
    ASSERT_EQ(RvoGeomMesh_CutRegion(mesh, &size), 1);
    EXPECT_NEAR(area(), 22 * 12, 0.001); // with the facets on the box
}
