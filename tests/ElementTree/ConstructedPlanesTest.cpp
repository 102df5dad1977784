#include "ElementTree/Job.h"

namespace {

struct Drawn {
    z32s type;
    zPoint3d64f point, axis = {0, 0, 1};
    z64f diameter = 0;
};
constexpr Drawn ball = {RvoItemType_Sphere, {1, 2, 3}, {0, 0, 1}, 10},
                above = {RvoItemType_Point, {1, 2, 20}}, corner = {RvoItemType_Point, {4, 0, 1}},
                centre = {RvoItemType_Circle, {4, 9, 1}}, level = {RvoItemType_Plane, {5, 5, 2}},
                left = {RvoItemType_Plane, {-3, 1, 0}, {-1, 0, 0}},
                right = {RvoItemType_Plane, {9, 2, 1}, {1, 0, 0}}, step = {RvoItemType_Plane, {30, 5, 4}},
                roof = {RvoItemType_Plane, {-2, 0, 8}, {-0.6, 0, 0.8}},
                otherRoof = {RvoItemType_Plane, {2, 1, 8}, {0.6, 0, 0.8}},
                alongX = {RvoItemType_Line, {0, 1, 5}, {1, 0, 0}},
                noisyAlongX = {RvoItemType_Line, {0, 9, 5}, {1, 0.003, 0.004}},
                alongY = {RvoItemType_Line, {7, 0, 0}, {0, 1, 0}};

RvoElementItem* construct(Job& job, z32s type, z32s command, const std::vector<Drawn>& elements) {
    RvoElementItem* const constructed = job.add(type, command);
    for (const Drawn& drawn : elements) {
        constexpr z32s commands[] = {RvoCommand_PointManual, RvoCommand_LineManual, RvoCommand_CircleManual,
                                     RvoCommand_SphereManual, RvoCommand_PlaneDrawn};
        RvoElementItem* const item = job.add(drawn.type, *std::ranges::find_if(commands, [&](z32s candidate) {
                                                 return candidate / 500 == drawn.type;
                                             }));
        const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(drawn.axis.x, drawn.axis.y, drawn.axis.z);
        RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(transformOf(
                                               axisX(tilt), axisY(tilt), axisZ(tilt), drawn.point)));
        RvoElementItem_SetDimension(item, {drawn.diameter, drawn.diameter, 0});
        EXPECT_EQ(RvoElementItem_AddChildItem(constructed, item), 1);
    }
    return constructed;
}

}

TEST(ConstructedPlanesTest, LieByTheirElements) {
    const struct {
        z32s command;
        std::vector<Drawn> elements;
        zPoint3d64f normal, point; // 0 0 0: the elements leave the plane open
    } cases[] = {
        {RvoCommand_PlaneTangentToSphere, {ball, above}, {0, 0, 1}, {0, 0, 8}},
        {RvoCommand_PlaneTangentToSphere, {left, ball}, {1, 0, 0}, {-4, 0, 0}},
        {RvoCommand_PlanePointParallelToPlane, {corner, right}, {1, 0, 0}, {4, 0, 0}},
        {RvoCommand_PlanePointNormalToPlane, {corner, centre, level}, {1, 0, 0}, {4, 0, 0}},
        {RvoCommand_PlanePointNormalToPlane, {corner, level}, {}, {}},
        {RvoCommand_PlanePointParallelToLine, {corner, centre, alongX}, {0, 0, 1}, {0, 0, 1}},
        {RvoCommand_PlanePointParallelToLine, {corner, alongY}, {1, 0, 3}, {7, 0, 0}},
        {RvoCommand_PlaneSymmetry, {left, right}, {1, 0, 0}, {3, 0, 0}},
        {RvoCommand_PlaneSymmetry, {level, step}, {0, 0, 1}, {0, 0, 3}},
        {RvoCommand_PlaneSymmetry, {roof, otherRoof}, {1, 0, 0}, {}},
        {RvoCommand_PlaneSymmetry, {level, corner}, {}, {}},
        {RvoCommand_PlaneLineParallelToLine, {alongX, alongY}, {0, 0, 1}, {0, 0, 5}},
        {RvoCommand_PlaneLineParallelToLine, {alongX, noisyAlongX}, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.command << " from " << c.elements[0].type);
        Job job;
        RvoElementItem* const plane = construct(job, RvoItemType_Plane, c.command, c.elements);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        const bool isOpen = lengthOf(c.normal) == 0;
        EXPECT_EQ(RvoElementItem_IsMeasured(plane) == 0, isOpen);
        const std::string message = RvoGlobalParams_ErrorMessage(job.params());
        EXPECT_EQ(message.find("leave it open") != message.npos, isOpen) << message;
        if (isOpen) continue;
        const RvoTransform3D found = RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(plane));
        EXPECT_LT(lengthOf(cross(axisZ(found), normalized(c.normal))), 1e-9);
        EXPECT_NEAR(dot(axisZ(found), originOf(found) - c.point), 0, 1e-9);
    }
}

// The others are measured all the same.
TEST(ConstructedPointsTest, ParallelLinesHaveNone) {
    Job job;
    const Drawn besideX = {RvoItemType_Line, {0, 9, 5}, {1, 0, 0}};
    RvoElementItem* const section =
        construct(job, RvoItemType_Point, RvoCommand_PointLineLine, {alongX, besideX});
    RvoElementItem* const foot = construct(job, RvoItemType_Point, RvoCommand_PointOnLine, {corner, alongX});
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_FALSE(RvoElementItem_IsMeasured(section));
    EXPECT_TRUE(RvoElementItem_IsMeasured(foot));
    const std::string message = RvoGlobalParams_ErrorMessage(job.params());
    EXPECT_NE(message.find("leave it open"), message.npos) << message;
}
