/*
 * Checks how a mesh moves: by a transformation, by centring, in its backup copy, and by the
 * command of an element. Expected positions come from pointToInner, which expresses a start point
 * in the target frame, so the tests keep a copy of the start vertices and compare against it after
 * the moves. Commands reach the mesh in two ways, directly through TransformSurface or through
 * PerformActiveElement, which needs an element map and an active element set beforehand. The two
 * treat the same command differently in places.
 */
#include "InfoManage/Items/MapStore.h"
#include "MeshData/MeshFiles.h"

#include "Calibration/System/RvoSensorConfig.h"

namespace {

// A turn without any symmetry, and a shift.
const RvoTransform3D frame = [] {
    RvoTransform3D turn = aboutZ(0.4) * aboutY(-0.3) * aboutX(1.1);
    turn.tx = 5, turn.ty = -2, turn.tz = 0.5;
    return turn;
}();

// Vertex normals and range are computed up front, so that the tests can see whether a move carries
// them along.
Owned<RvoGeomBcd> duneMesh(z8u sortMode = 0) {
    Owned<RvoGeomBcd> mesh = gridMesh(9, 6, dunes, RvoBcdContent_FacetNormals, sortMode);
    RvoGeomBcd_SetVertexNormal(mesh, 1);
    RvoGeomBcd_SetRange(mesh);
    return mesh;
}

// The size check comes first because the loop indexes both lists. A failed ASSERT leaves only this
// helper, not the calling test, and the index in the message names the first vertex that is off.
void expectPoints(const std::vector<zPoint3d32f>& points, const std::vector<zPoint3d32f>& from,
                  const RvoTransform3D& pose) {
    ASSERT_EQ(points.size(), from.size());
    for (size_t i = 0; i < points.size(); ++i)
        ASSERT_TRUE(isAt(points[i], pointToInner(pose, toDouble(from[i])), 1e-5)) << i;
}

TEST(MeshMoveTest, ExpressesMeshAndElementsInTheFrame) {
    MapStore job;
    RvoElementItem* item = job.add(RvoItemType_Point, RvoCommand_PointTouch);
    RvoElementItem_SetCoordinate(item, {1, 2, 3, 0, 0, 0});
    const Owned<RvoGeomBcd> mesh = duneMesh();
    RvoGeomBcd_SetElementMapIO(mesh, job);
    const auto start = verticesOf(mesh);
    // Both normals are copied before the move, which changes the arrays they come from.
    const zPoint3d32f vertexNormal = items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[13];
    const zPoint3d32f facetNormal = items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[13];

    ASSERT_EQ(RvoGeomBcd_Transformation(mesh, frame, 1), 1);
    expectPoints(verticesOf(mesh), start, frame);
    // Normals are directions: they take the turn of the frame but not its shift, hence
    // vectorToInner instead of pointToInner.
    EXPECT_TRUE(isAt(items<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh))[13],
                     vectorToInner(frame, toDouble(vertexNormal))));
    EXPECT_TRUE(isAt(items<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh))[13],
                     vectorToInner(frame, toDouble(facetNormal))));
    const zPoint3d64f point = positionOf(RvoElementItem_Coordinate(item));
    EXPECT_NEAR(lengthOf(point - pointToInner(frame, {1, 2, 3})), 0, 1e-6);
    zPoint3d64f origin, size;
    RvoGeomBcd_GetRange(mesh, &origin, &size);
    z32f lowest = 1e9f;
    for (const zPoint3d32f p : verticesOf(mesh)) lowest = std::min(lowest, p.y);
    EXPECT_EQ(z32f(origin.y), lowest);

    // To a pose that counts from the start, which moves the elements as far as the mesh.
    const RvoTransform3D pose = aboutY(0.2) * aboutZ(2);
    ASSERT_EQ(RvoGeomBcd_Transformation(mesh, pose, 0), 1);
    expectPoints(verticesOf(mesh), start, pose);
    EXPECT_NEAR(lengthOf(positionOf(RvoElementItem_Coordinate(item)) - pointToInner(pose, {1, 2, 3})), 0,
                1e-6);
    // With 0 as the last argument the unit transform means back to the start. With 1 it would be a
    // step from the current pose and move nothing.
    ASSERT_EQ(RvoGeomBcd_Transformation(mesh, unitTransform, 0), 1);
    expectPoints(verticesOf(mesh), start, unitTransform);
}

TEST(MeshMoveTest, Centres) {
    RvoTransform3D applied;
    const Owned<RvoGeomBcd> mesh = gridMesh(11, 5, [](z32s x, z32s) { return x == 3 ? 2 : 0; });
    ASSERT_EQ(RvoGeomBcd_Centralize(mesh, &applied), 1);
    // The box is 10 by 4 by 2, the ridge at x = 3 giving the height, so its centre (5, 2, 1) moves
    // to the origin and vertex 0 to the negative of that. At a step of 0.005 the field is 10 /
    // 0.005 = 2000 by 4 / 0.005 = 800.
    EXPECT_TRUE(isAt(verticesOf(mesh)[0], {-5, -2, -1}));
    EXPECT_EQ(originOf(applied).y, 2);
    EXPECT_EQ(RvoGeomBcd_LateralScale(mesh), 0.005f);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.x, 2000);
    EXPECT_EQ(RvoGeomBcd_Params(mesh)->fieldSize.y, 800);

    // Two columns of facets are wide and count more.
    const Owned<RvoGeomBcd> plate = gridMesh(9, 3, [](z32s, z32s) { return 1; });
    // Columns 7 and 8 move to x = 14 and 22. Weighted by area, the centre is (6 * 3 + 16 * 14) /
    // 22 = 11, while the plain mean of the vertices would be 57 / 9, about 6.3.
    for (zPoint3d32f& p : items<zPoint3d32f>(RvoGeomBcd_Vertex(plate)))
        p.x = p.x > 6 ? 6 + 8 * (p.x - 6) : p.x;
    ASSERT_EQ(RvoGeomBcd_WeightedCentralize(plate, &applied), 1);
    EXPECT_NEAR(applied.tx, 11, 1e-6);
    EXPECT_NEAR(applied.ty, 1, 1e-6);
    EXPECT_NEAR(applied.tz, 1, 1e-6);
}

TEST(MeshMoveTest, KeepsTheMeshWhileItsBackupMoves) {
    const Owned<RvoGeomBcd> mesh = duneMesh();
    const auto start = verticesOf(mesh);
    const auto backup = [&] {
        const auto all = items<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh));
        return std::vector<zPoint3d32f>(all.data, all.data + all.count);
    };
    ASSERT_EQ(RvoGeomBcd_VertexNormalBackSetup(mesh), 1);
    expectPoints(backup(), start, unitTransform);
    RvoGeomBcd_VertexNormalBackTransform(mesh, aboutX(1));
    // Each call starts from the mesh itself, not from the backup's last pose, so the turn by
    // aboutX(1) leaves no trace.
    RvoGeomBcd_VertexNormalBackTransform(mesh, frame);
    expectPoints(backup(), start, frame);
    RvoGeomBcd_SetViewTransform(mesh, aboutX(1));
    ASSERT_EQ(RvoGeomBcd_VertexTransform(mesh, 1), 1);
    expectPoints(backup(), start, aboutX(1));
    expectPoints(verticesOf(mesh), start, unitTransform);

    // With a step the backup holds only a sample of the vertices, packed without gaps. The State
    // of a view point is the vertex's place in the backup, or negative if it was left out, so the
    // places count up in vertex order.
    RvoGeomBcd_SetStep(mesh, 3);
    ASSERT_EQ(RvoGeomBcd_VertexNormalBackSetup(mesh), 1);
    ASSERT_EQ(RvoGeomBcd_VertexNormalBackTransform(mesh, frame), 1);
    const auto samples = items<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    z32s count = 0;
    for (z32s i = 0; i < samples.count; ++i) {
        if (samples[i].State < 0) continue;
        EXPECT_EQ(samples[i].State, count);
        EXPECT_TRUE(isAt(backup()[size_t(count++)], pointToInner(frame, toDouble(start[size_t(i)]))));
    }
    EXPECT_GT(count, 9);
    EXPECT_LT(count, 30);
}

class MeshCommandTest : public testing::Test {
protected:
    zResult run(z32s command) {
        RvoElementItem_SetCommand(item, command);
        return RvoGeomBcd_TransformSurface(mesh, item);
    }

    // The order matters: item is made from job, so job has to be declared first, and the mesh that
    // may refer to both is destroyed before job.
    MapStore job;
    RvoElementItem* item = job.add(RvoItemType_Coordinate, RvoCommand_SystemOriginal);
    Owned<RvoGeomBcd> mesh = duneMesh();
};

TEST_F(MeshCommandTest, MovesTheMeshAndComesBack) {
    const auto start = verticesOf(mesh);
    ASSERT_EQ(run(RvoCommand_SystemCentered), 1);
    // The command writes its result into the element: the centre of the 8 by 5 grid, and its size.
    EXPECT_NEAR(RvoElementItem_Coordinate(item).X, 4, 1e-5);
    EXPECT_NEAR(RvoElementItem_Coordinate(item).Y, 2.5, 1e-5);
    EXPECT_NEAR(RvoElementItem_Dimension(item).x, 8, 1e-5);
    EXPECT_NEAR(RvoElementItem_Dimension(item).y, 5, 1e-5);

    RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame));
    const auto centred = verticesOf(mesh);
    ASSERT_EQ(run(RvoCommand_SystemOfElement), 1);
    expectPoints(verticesOf(mesh), centred, frame);
    // The coordinate still holds the frame, but this command doesn't apply it a second time.
    ASSERT_EQ(run(RvoCommand_SystemPlanePointPoint), 1);
    expectPoints(verticesOf(mesh), centred, frame);

    // The view transform is the inverse of the pose it stands for, so the mesh ends up expressed
    // in aboutZ(1) itself.
    RvoGeomBcd_SetViewTransform(mesh, rigidInverse(aboutZ(1)));
    const auto before = verticesOf(mesh);
    ASSERT_EQ(run(RvoCommand_SystemOfView), 1);
    expectPoints(verticesOf(mesh), before, aboutZ(1));

    ASSERT_EQ(run(RvoCommand_SystemOriginal), 1);
    expectPoints(verticesOf(mesh), start, unitTransform);
    // The size is now measured symmetrically about the origin: x runs from 0 to 8, so the width is
    // 2 * 8 = 16.
    EXPECT_NEAR(RvoElementItem_Dimension(item).x, 16, 1e-4); // about the origin
    ASSERT_EQ(run(RvoCommand_SystemInput), 1);
    EXPECT_EQ(RvoElementItem_Coordinate(item).X, 0);
    expectPoints(verticesOf(mesh), start, unitTransform);
}

TEST_F(MeshCommandTest, RunsTheActiveElement) {
    EXPECT_EQ(RvoGeomBcd_PerformActiveElement(mesh, nullptr), 0);
    RvoGeomBcd_SetElementMapIO(mesh, job);
    RvoGeomBcd_SetActiveElement(mesh, item);
    const auto start = verticesOf(mesh);
    const auto perform = [&](z32s command) {
        // Set anew for each command, since a command can overwrite the coordinate of its element.
        RvoElementItem_SetCoordinate(item, RvoGeomCommon_CoordinateParams(frame));
        RvoElementItem_SetCommand(item, command);
        return RvoGeomBcd_PerformActiveElement(mesh, nullptr);
    };
    for (const z32s command : {RvoCommand_SystemByPoints, RvoCommand_SystemPointPointPointNominal,
                               RvoCommand_FineMatching, RvoCommand_DeviationMap, RvoCommand_PointTouch})
        EXPECT_EQ(perform(command), 0) << command;
    // Here the centring command applies the coordinate stored in the element, the frame, whereas
    // TransformSurface worked out the centre itself. SystemOriginal ignores the stored frame and
    // returns to the start.
    EXPECT_EQ(perform(RvoCommand_SystemCentered), 1);
    expectPoints(verticesOf(mesh), start, frame);
    EXPECT_EQ(perform(RvoCommand_SystemOriginal), 1);
    expectPoints(verticesOf(mesh), start, unitTransform);
}

TEST_F(MeshCommandTest, PutsAxesWhereTheElementSays) {
    Owned<RvoSensorConfig> config;
    ASSERT_EQ(RvoSensorConfig_Construct(config.out(), nullptr), 1);
    RvoElementMapIO_SetSensorConfig(job, config);
    RvoElementItem_SetSensorConfig(item, config);
    RvoSensorConfig_SetSensorCoordZ(config, 70, 0);
    RvoGeomBcd_SetElementMapIO(mesh, job);
    RvoGeomBcd_SetActiveElement(mesh, item);
    const auto start = verticesOf(mesh);
    for (const z32s command : {RvoCommand_ContourSensorProfile, RvoCommand_ContourProfileImport,
                               RvoCommand_ContourProfileExport, RvoCommand_SystemSensorPose}) {
        // The command's number serves as the position, so each round expects another value and one
        // left from the round before would fail.
        const z64f y = command;
        RvoElementItem_SetNominalCoord(item, {1, y, 3, 4, 5, 6});
        RvoElementItem_SetCommand(item, command);
        ASSERT_EQ(RvoGeomBcd_PerformActiveElement(mesh, nullptr), 1) << command;
        EXPECT_EQ(RvoSensorConfig_CurrentAxisPosition(config, 0).Y, y);
    }
    expectPoints(verticesOf(mesh), start, unitTransform);

    RvoElementItem_SetCommand(item, RvoCommand_ContourProfileImport);
    ASSERT_EQ(RvoGeomBcd_PerformActiveElement(mesh, nullptr), 1);
    const RvoCoordinate sensor =
        RvoSensorConfig_SensorAxisCoordinate(config, RvoElementItem_NominalCoord(item), 0);
    // The element's coordinate has to undo the sensor's pose: the product of the two is the unit
    // transform, for which CheckTransformNotZero returns false.
    const RvoTransform3D both =
        RvoGeomCommon_Transform3d(sensor) * RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(item));
    EXPECT_FALSE(RvoGeomCommon_CheckTransformNotZero(both, 0));
    // The local config is destroyed before the fixture's job and item, so both have to let go of
    // it first.
    RvoElementMapIO_SetSensorConfig(job, nullptr);
    RvoElementItem_SetSensorConfig(item, nullptr);
}

}
