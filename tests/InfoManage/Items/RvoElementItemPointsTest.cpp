/*
 * Constructs points from pairs of reference items and compares their positions and normals with
 * values worked out by hand. The references are added to a job, then construct() adds a point with
 * a command, attaches them as children in the given order and updates it. The outcome is read from
 * the point itself, which expectAt() and expectNormal() use afterwards, so they apply to the
 * latest construction.
 */
#include "InfoManage/Items/MapStore.h"

#include <cmath>

namespace {

class ConstructedPointTest : public testing::Test {
protected:
    // With A and B at 0 a line or a plane's normal points along z. A = 90 turns it to x, and B =
    // 90 on top of that to y.
    RvoElementItem* element(z32s type, RvoCoordinate place, zPoint3d64f dimension = {}) {
        RvoElementItem* item = job.add(type);
        RvoElementItem_SetCoordinate(item, place);
        RvoElementItem_SetDimension(item, dimension);
        return item;
    }
    // False when the point wasn't constructed.
    bool construct(z32s command, RvoElementItem* first, RvoElementItem* second,
                   RvoElementItem* other = nullptr) {
        point = job.add(RvoItemType_Point, command);
        for (RvoElementItem* reference : {first, second})
            if (reference) RvoElementItem_AddChildItem(point, reference);
        EXPECT_EQ(RvoElementItem_UpdateItemCoordinate(point, other), 1);
        return RvoElementItem_IsMeasured(point) != 0;
    }
    // Without an item the latest constructed point is checked. Coordinates are doubles, which
    // permits the narrow tolerance.
    void expectAt(zPoint3d64f expected, RvoElementItem* item = nullptr) {
        const zPoint3d64f position = positionOf(RvoElementItem_Coordinate(item ? item : point));
        EXPECT_NEAR(lengthOf(position - expected), 0, 1e-9)
            << position.x << " " << position.y << " " << position.z;
    }
    void expectNormal(zPoint3d64f expected) {
        const RvoCoordinate record = RvoElementItem_Coordinate(point);
        EXPECT_NEAR(lengthOf(RvoGeomCommon_Normal_FromAB(record.A, record.B) - expected), 0, 1e-9);
    }

    MapStore job;
    RvoElementItem* point = nullptr;
};

TEST_F(ConstructedPointTest, Sections) {
    // The two lines pass each other at (5, 2), one at z = 1 and the other at z = 3, so they have
    // no common point.
    RvoElementItem* alongX = element(RvoItemType_Line, {.Y = 2, .Z = 1, .A = 90});
    RvoElementItem* alongY = element(RvoItemType_Line, {.X = 5, .Z = 3, .A = 90, .B = 90});
    RvoElementItem* level = element(RvoItemType_Plane, {.Z = 4});
    RvoElementItem* wall = element(RvoItemType_Plane, {.X = 3, .Y = 9, .Z = 9, .A = 90});
    ASSERT_TRUE(construct(RvoCommand_PointLineLine, alongX, alongY));
    expectAt({5, 2, 2}); // half way between them
    ASSERT_TRUE(construct(RvoCommand_PointLinePlane, alongX, wall));
    expectAt({3, 2, 1});
    EXPECT_FALSE(construct(RvoCommand_PointLinePlane, alongX, level));

    // A line found on a surface has its direction in C.
    RvoElementItem* onSurface = element(RvoItemType_Line, {.Y = 1, .C = 45}, {10, 0, 0});
    // This command makes the line run along C. At x = 3 it has risen to y = 1 + 3 = 4. Read from A
    // and B it would point along z and miss the wall.
    RvoElementItem_SetCommand(onSurface, RvoCommand_LineEdge);
    ASSERT_TRUE(construct(RvoCommand_PointLinePlane, onSurface, wall));
    expectAt({3, 4, 0});

    // The wall cuts the circle of radius 5 at 3 from its centre, so the points are 4 above and
    // below y = 1. The second solution goes to the extra item, and is dropped when none is given.
    RvoElementItem* circle = element(RvoItemType_Circle, {.X = 0, .Y = 1, .Z = 4}, {10, 10, 0});
    RvoElementItem* other = job.add();
    ASSERT_TRUE(construct(RvoCommand_PointCirclePlane, circle, wall, other));
    expectAt({3, 5, 4});
    expectAt({3, -3, 4}, other);
    ASSERT_TRUE(construct(RvoCommand_PointCirclePlane, circle,
                          element(RvoItemType_Plane, {.Y = 5, .A = 90, .B = 90})));
    expectAt({3, 5, 4});
    EXPECT_FALSE(construct(RvoCommand_PointCirclePlane, circle, level)); // the circle's own plane
    EXPECT_FALSE(construct(RvoCommand_PointCirclePlane, circle,
                           element(RvoItemType_Plane, {.X = 5, .A = 90}))); // touches it
    // References of the wrong type, or a missing one, leave the point unmeasured.
    EXPECT_FALSE(construct(RvoCommand_PointLineCylinder, circle, wall));
    EXPECT_FALSE(construct(RvoCommand_PointLinePlane, alongX, nullptr));
}

TEST_F(ConstructedPointTest, Projections) {
    // The angle C and the dimension have no part in the projection; they are there to show that
    // the point takes them over.
    RvoElementItem* from = element(RvoItemType_Point, {.X = 3, .Y = 4, .Z = 2, .C = 7}, {1, 2, 3});
    ASSERT_TRUE(construct(RvoCommand_PointOnPlane, from, element(RvoItemType_Plane, {.Z = 9})));
    expectAt({3, 4, 9});
    EXPECT_EQ(RvoElementItem_CoordinateC(point), 7);
    EXPECT_EQ(RvoElementItem_DimensionZ(point), 3);
    ASSERT_TRUE(construct(RvoCommand_PointOnLine, from, element(RvoItemType_Line, {.Z = 9, .A = 90})));
    expectAt({3, 0, 9});
    // The point is 5 away from the axis and the radius is 10, so x and y double while z stays.
    ASSERT_TRUE(construct(RvoCommand_PointOnCylinder, from, element(RvoItemType_Cylinder, {}, {20, 20, 5})));
    expectAt({6, 8, 2});
    expectNormal({0.6, 0.8, 0});
    ASSERT_TRUE(
        construct(RvoCommand_PointOnSphere, from, element(RvoItemType_Sphere, {.X = 3, .Y = 4}, {10, 0, 0})));
    expectAt({3, 4, 5});
    expectNormal({0, 0, 1});
    // From the centre of the sphere no direction is preferred, so there is no point.
    EXPECT_FALSE(construct(RvoCommand_PointOnSphere, from,
                           element(RvoItemType_Sphere, {.X = 3, .Y = 4, .Z = 2}, {10, 0, 0})));

    // Radius 5 in the middle, 1 less for each unit upwards: a cone of 45 degrees.
    ASSERT_TRUE(construct(RvoCommand_PointOnCone, from, element(RvoItemType_Cone, {}, {14, 6, 4})));
    expectAt({1.8, 2.4, 2});
    const RvoCoordinate onCone = RvoElementItem_Coordinate(point);
    const zPoint3d64f normal = RvoGeomCommon_Normal_FromAB(onCone.A, onCone.B);
    EXPECT_NEAR(dot(normal, {-1.8, -2.4, 3}), 0, 1e-9); // perpendicular to the line to the apex
    // Only the size is compared, so the normal may point up or down.
    EXPECT_NEAR(std::abs(normal.z), std::sqrt(0.5), 1e-9);
    ASSERT_TRUE(
        construct(RvoCommand_PointOnCone, from, element(RvoItemType_Cone, {}, {20, 20, 4}))); // has no apex
    expectNormal({0.6, 0.8, 0});
}

TEST_F(ConstructedPointTest, AxisDependenceReservesItsSlot) {
    RvoElementItem *contour = job.add(RvoItemType_Contour3D), *plain = job.add();
    // The query also writes slot 48. It is set beforehand here to show that a negative answer
    // clears it, and the slots may only be read after both queries.
    RvoElementItem_SetEditItemReserved(plain, 48, 1);
    EXPECT_EQ(RvoElementItem_HasAxisDependence(contour), 1);
    EXPECT_EQ(RvoElementItem_HasAxisDependence(plain), 0);
    EXPECT_NE(RvoElementItem_EditItemReserved(contour, 48), 0);
    EXPECT_EQ(RvoElementItem_EditItemReserved(plain, 48), 0);
}

}
