#include "Calibration/PyramidChecks.h"

#include "Calibration/Bodies/RvoPyramidGrid.h"

namespace {

class PyramidGridTest : public testing::Test {
protected:
    // Something different along each axis; the pyramids' sides rise by 45 degrees.
    void SetUp() override {
        ASSERT_EQ(RvoPyramidGrid_Construct(grid.out(), nullptr), 1);
        RvoPyramidGridParams* size = RvoPyramidGrid_PyramidParameter(grid);
        *size = {.PlateSizeX = 100,
                 .PlateSizeY = 60,
                 .PlateSizeZ = 4,
                 .PyramidTopWidth = 4,
                 .PyramidBottomWidth = 10,
                 .PyramidHeight = 3,
                 .PyramidDistanceX = 20,
                 .PyramidDistanceY = 25,
                 .PyramidCountX = 4,
                 .PyramidCountY = 2};
    }
    Items<Plane> planes() { return itemsOf<Plane>(RvoPyramidGrid_CalibrationPlanes(grid)); }
    // The corners that the mesh has behind the points of the plate.
    zPoint3d32f corner(z32s pyramid, z32s index) {
        return itemsOf<zPoint3d32f>(RvoPyramidGrid_Vertex(grid))[2 * 9 * 5 + 8 * pyramid + index];
    }
    z64f meshVolume() {
        return volumeOf(RvoPyramidGrid_Vertex(grid), RvoPyramidGrid_Facet(grid),
                        RvoPyramidGrid_FacetNormal(grid));
    }
    // Stores the body with its nominal corners.
    std::string stored() {
        EXPECT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
        EXPECT_EQ(RvoPyramidGrid_StoreXmlFile(grid, path.c_str()), 1);
        return scratch.read("grid.xml");
    }
    zResult load(const std::string& text) {
        scratch.write("grid.xml", text);
        return RvoPyramidGrid_LoadXmlFile(grid, path.c_str());
    }

    Owned<RvoPyramidGrid> grid;
    Scratch scratch;
    const std::string path = scratch.path("grid.xml");
};

TEST_F(PyramidGridTest, PyramidsStandInTheMiddleOfThePlate) {
    ASSERT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
    EXPECT_NEAR(
        volumeOf(RvoPyramidGrid_Vertex(grid), RvoPyramidGrid_Facet(grid), RvoPyramidGrid_FacetNormal(grid)),
        100 * 60 * 4 + 8 * frustumVolume(4, 10, 3), 0.1);
    expectNear(toDouble(corner(0, 0)), {15, 12.5, 0});
    expectNear(toDouble(corner(5, 1)), {45, 37.5, 0}); // the second one in the second row
    expectNear(toDouble(corner(5, 6)), {42, 44.5, 3});
    expectNear(toDouble(corner(7, 2)), {85, 47.5, 0});
}

TEST_F(PyramidGridTest, ThePlateLooksUpAroundTurnedPyramids) {
    RvoPyramidGrid_SetPyramidDistanceX(grid, 25); // in the middle of their cells
    RvoPyramidGrid_SetPyramidDistanceY(grid, 30);
    const std::string text = with(stored(), "UseCmmPoints", "0");
    for (const char* rotation : {"0", "-9.9", "-10", "10", "-45", "45", "70"}) {
        SCOPED_TRACE(rotation);
        ASSERT_EQ(load(with(text, "PyramidRotation", rotation)), 1);
        ASSERT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
        EXPECT_NEAR(meshVolume(), 100 * 60 * 4 + 8 * frustumVolume(4, 10, 3), 0.1);
        const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoPyramidGrid_FacetNormal(grid));
        const z64s plate = 2 * 8 * 4 + 4 * (8 + 4);
        ASSERT_EQ(normals.count, plate + 22 * 8);
        for (z64s i = plate; i < normals.count; ++i) EXPECT_GT(normals[i].z, 0.1) << i;
    }
}

TEST_F(PyramidGridTest, PlanesHaveTheirOriginInTheMiddle) {
    ASSERT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    ASSERT_EQ(planes().count, 1 + 8 * 5);
    expectNear(planes()[0].normal, {0, 0, 1});
    const struct {
        zPoint3d64f point, normal;
    } faces[] = {{{-10, 9, 1.5}, {0, -1, 1}},
                 {{-6.5, 12.5, 1.5}, {1, 0, 1}},
                 {{-10, 16, 1.5}, {0, 1, 1}},
                 {{-13.5, 12.5, 1.5}, {-1, 0, 1}},
                 {{-10, 12.5, 3}, {0, 0, 1}}};
    for (z32s i = 0; i < 5; ++i) {
        const Plane& plane = planes()[1 + 5 * 5 + i];
        EXPECT_EQ(plane.planeIndex, 26 + i);
        EXPECT_EQ(plane.mode, 1 + i);
        EXPECT_EQ(plane.column, 1);
        EXPECT_EQ(plane.row, 1);
        expectNear(plane.point, faces[i].point, 1e-5);
        expectNear(plane.normal, normalized(faces[i].normal), 1e-6);
    }
}

TEST_F(PyramidGridTest, UprightSidesAndImpossibleGridsAreHarmless) {
    RvoPyramidGrid_SetPyramidTopWidth(grid, 10);
    EXPECT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    expectNear(planes()[2].normal, {0, 0, 1});
    for (const zPoint32s count : {zPoint32s{0, 3}, {-2, -3}, {3, -1}}) {
        RvoPyramidGrid_SetPyramidCountX(grid, count.x);
        RvoPyramidGrid_SetPyramidCountY(grid, count.y);
        EXPECT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
        EXPECT_EQ(planes().count, 1);
        EXPECT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
    }
    RvoPyramidGrid_SetPyramidCountX(grid, 100000);
    RvoPyramidGrid_SetPyramidCountY(grid, 100000);
    EXPECT_NE(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    EXPECT_NE(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
}

// ---- files

TEST_F(PyramidGridTest, SettingsComeBackFromAFileWithoutCorners) {
    const RvoCoordinate pose = {1, 2, 3, 4, 5, 6};
    RvoPyramidGrid_SetBodyCoordinate(grid, &pose);
    ASSERT_EQ(RvoPyramidGrid_StoreXmlFile(grid, path.c_str()), 1);
    Owned<RvoPyramidGrid> other;
    ASSERT_EQ(RvoPyramidGrid_Construct(other.out(), nullptr), 1);
    RvoPyramidGrid_SetLoadFromFile(other, 1, 0);
    ASSERT_EQ(RvoPyramidGrid_LoadXmlFile(other, path.c_str()), 1);
    EXPECT_EQ(RvoPyramidGrid_LoadFromFile(other), 1); // isn't in the file
    RvoPyramidGrid_SetLoadFromFile(other, 0, 0);
    EXPECT_EQ(std::memcmp(RvoPyramidGrid_PyramidParameter(other), RvoPyramidGrid_PyramidParameter(grid),
                          sizeof(RvoPyramidGridParams)),
              0);
    const RvoCoordinate read = RvoPyramidGrid_BodyCoordinate(other);
    EXPECT_EQ(std::memcmp(&read, &pose, sizeof pose), 0);
}

TEST_F(PyramidGridTest, MeasuredCornersOfAFileReplaceTheNominalOnes) {
    const std::string text = stored();
    const size_t pyramid = text.find("<Pyramid_1_1>"), top = text.find("<TopPoint_2>", pyramid);
    ASSERT_EQ(load(with(text, "Z", "3.25", top)), 1);
    ASSERT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    EXPECT_NEAR(planes()[30].point.z, 3.0625, 1e-6);
    Owned<RvoPyramidGrid> copy;
    ASSERT_EQ(RvoPyramidGrid_Clone(grid, copy.out()), 1);
    ASSERT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
    EXPECT_EQ(corner(5, 6).z, 3.25f);
    ASSERT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(copy), 1);
    EXPECT_NEAR(itemsOf<Plane>(RvoPyramidGrid_CalibrationPlanes(copy))[30].point.z, 3.0625, 1e-6);

    RvoPyramidGrid_SetUsingInputPoints(grid, 0);
    ASSERT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
    EXPECT_EQ(corner(5, 6).z, 3);
    ASSERT_EQ(load(text), 1); // nominal corners follow the settings
    RvoPyramidGrid_SetPyramidHeight(grid, 2);
    ASSERT_EQ(RvoPyramidGrid_CreateMeshNetwork(grid), 1);
    EXPECT_EQ(corner(5, 6).z, 2);
}

TEST_F(PyramidGridTest, DamagedFilesChangeNothing) {
    const std::string text = stored();
    const std::string wider = with(text, "GroundWidth", "120");
    RvoPyramidGridParams before = *RvoPyramidGrid_PyramidParameter(grid);
    const std::string damaged[] = {without(wider, "PyramidHeight"),
                                   without(wider, "Yaw"),
                                   without(wider, "TopPoint_3", wider.find("<Pyramid_1_2>")),
                                   without(wider, "Pyramid_1_3"),
                                   without(wider, "PyramidGrid"),
                                   with(wider, "PyramidGridCol", "2000000000"),
                                   with(with(wider, "PyramidGridCol", "2000000000"), "UseCmmPoints", "0"),
                                   wider.substr(0, wider.size() / 2),
                                   ""};
    for (const std::string& file : damaged) {
        EXPECT_EQ(load(file), 0) << file.substr(0, 2000);
        EXPECT_EQ(std::memcmp(RvoPyramidGrid_PyramidParameter(grid), &before, sizeof before), 0);
    }
    EXPECT_EQ(RvoPyramidGrid_LoadXmlFile(grid, scratch.path("none.xml").c_str()), 0);
    EXPECT_EQ(load(wider), 1);
    EXPECT_EQ(RvoPyramidGrid_PlateSizeX(grid), 120);
}

// ---- measured planes

TEST_F(PyramidGridTest, MeasuredPlanesFindTheirFaces) {
    ASSERT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    RvoTransform3D shift = unitTransform;
    shift.tx = 3, shift.ty = -4, shift.tz = 70;
    const Owned<zArrayList> measured = measure(RvoPyramidGrid_CalibrationPlanes(grid), shift);
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(0.1, -0.2, 1); // the sensor isn't quite upright
    for (Plane& plane : itemsOf<Plane>(measured)) plane.normal = vectorToOuter(tilt, plane.normal);
    RvoTransform3D pose = unitTransform;
    ASSERT_EQ(RvoPyramidGrid_OrderPlaneIndex(grid, measured, 0, &pose, 0), 1);
    expectMatches(measured, RvoPyramidGrid_CalibrationPlanes(grid));
    expectNear(pose, shift, 1e-9);

    pose = unitTransform; // so far off along y that only the mean helps
    for (Plane& plane : itemsOf<Plane>(measured)) plane.point.y += 30;
    ASSERT_EQ(RvoPyramidGrid_OrderPlaneIndex(grid, measured, 0, &pose, 1), 1);
    expectMatches(measured, RvoPyramidGrid_CalibrationPlanes(grid));
}

TEST_F(PyramidGridTest, ASinglePlaneGoesToTheNearestFaceOfItsDirection) {
    ASSERT_EQ(RvoPyramidGrid_CreateCalibrationPlanes(grid), 1);
    Plane plane;
    plane.normal = normalized({1, 0.1, 1});
    plane.mode = 7;
    EXPECT_EQ(RvoPyramidGrid_SetPlaneIndex(grid, &plane, -6, 11), 1);
    EXPECT_EQ(plane.planeIndex, 27);
    EXPECT_EQ(plane.mode, 2);
    plane = {};
    plane.normal = {0, 0, 1}; // the base stays
    EXPECT_EQ(RvoPyramidGrid_SetPlaneIndex(grid, &plane, -6, 11), 1);
    EXPECT_EQ(plane.mode, 0);
}

}
