#include "InfoManage/Items/MapStore.h"

namespace {

// A plane, a line or a point of a part whose own system is known.
struct Element {
    z32s type;
    zPoint3d64f point, axis;
};
constexpr Element ground = {RvoItemType_Plane, {7, -3, 0}, {0, 0, 1}},
                  right = {RvoItemType_Plane, {0, 40, 3}, {0, -1, 0.02}},
                  front = {RvoItemType_Plane, {0, 5, 9}, {-1, 0, 0}},
                  edge = {RvoItemType_Line, {30, 0, 4}, {1, 0, 0.1}}, // rises above the plane
    other = {RvoItemType_Line, {0, 25, 4}, {0, 1, 0}}, corner = {RvoItemType_Point, {0, 0, 5}},
                  onEdge = {RvoItemType_Point, {20, 0, 1}}, start = {RvoItemType_Point, {}},
                  along = {RvoItemType_Circle, {9, 0, 0}}, beside = {RvoItemType_Sphere, {4, 7, 0}};

}

// By three elements, whichever the user has chosen first.
TEST(SystemItemTest, LiesByThreeElements) {
    const struct {
        z32s command;
        Element elements[3];
        zPoint3d64f origin = {};
    } cases[] = {{RvoCommand_SystemPlaneLineLineNominal, {ground, edge, other}},
                 {RvoCommand_SystemPlaneLineLineNominal, {edge, other, ground}},
                 {RvoCommand_SystemPlaneLinePointNominal, {ground, corner, edge}},
                 {RvoCommand_SystemPlanePointPointNominal, {ground, corner, onEdge}},
                 {RvoCommand_SystemPlanePlanePlaneNominal, {ground, right, front}, {0, 39.94, 0}},
                 {RvoCommand_SystemPointPointPointNominal, {start, along, beside}}};
    const RvoTransform3D part =
        RvoGeomCommon_Transform3d({.X = 100, .Y = -20, .Z = 3, .A = 35, .B = 70, .C = 10});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.command);
        MapStore job;
        for (const Element& element : c.elements) {
            RvoElementItem* const item = job.add(element.type);
            const zPoint3d64f axis = lengthOf(element.axis) > 0 ? element.axis : zPoint3d64f{0, 0, 1};
            const RvoTransform3D own = RvoGeomCommon_TiltTransform3D(axis.x, axis.y, axis.z);
            RvoElementItem_SetCoordinate(
                item, RvoGeomCommon_CoordinateParams(
                          part * transformOf(axisX(own), axisY(own), axisZ(own), element.point)));
            ASSERT_EQ(RvoElementMapIO_AddSelectedItem(job, item), 1);
        }
        const auto make = [&](z32s command) {
            RvoElementItem* system = nullptr;
            EXPECT_EQ(RvoElementMapIO_CreateCoordinateElement(job, &system, {}, unitTransform, command, 0),
                      1);
            return RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(system));
        };
        const RvoTransform3D found = rigidInverse(part) * make(c.command);
        EXPECT_LT(lengthOf(originOf(found) - c.origin), 1e-9);
        EXPECT_LT(lengthOf(axisX(found) - zPoint3d64f{1, 0, 0}), 1e-9);
        EXPECT_LT(lengthOf(axisZ(found) - zPoint3d64f{0, 0, 1}), 1e-9);

        // The same elements in a command for others tell nothing.
        const bool hasPlane = c.command != RvoCommand_SystemPointPointPointNominal;
        const RvoTransform3D none = make(hasPlane ? RvoCommand_SystemPointPointPointNominal
                                                  : RvoCommand_SystemPlanePointPointNominal);
        EXPECT_LT(lengthOf(originOf(none)) + lengthOf(axisZ(none) - zPoint3d64f{0, 0, 1}), 1e-9);
    }
}
