#include "Library.h"

#include "MeasureMarks/CameraModel.h"

#include <cmath>

namespace {

class CameraModelTest : public testing::Test {
protected:
    void makeGrid() {
        ASSERT_EQ(makeCameraGrid(optics, grid), 1);
        projector.centreDistance = 200;
    }

    CameraOptics optics{1201, 900, 0.005, 0.006, 12.0};
    CameraGrid grid;
    // Turned by 90 degrees about z and shifted: the camera's x axis is the world's y axis.
    CameraProjector projector{optics, grid, {0, -1, 0, 30, 1, 0, 0, -20, 0, 0, 1, 5}, 200, false};
};

TEST_F(CameraModelTest, GridsHaveTwoHundredNodesWherePossible) {
    const struct {
        z32s width, height, step;
        z64s columns, rows;
    } cases[] = {{2048, 1536, 4, 514, 386}, {4096, 3000, 8, 514, 377}, {1000, 1000, 4, 252, 252}};
    for (const auto& c : cases) {
        optics.width = c.width;
        optics.height = c.height;
        makeGrid();
        EXPECT_EQ(grid.step, c.step);
        EXPECT_EQ(grid.columns, c.columns);
        EXPECT_EQ(grid.rows, c.rows);
    }
}

TEST_F(CameraModelTest, APinholeCameraSeesPointsByTheirAngle) {
    makeGrid();
    CameraProjection found;
    // 4 mm along the camera's x, 3 mm along its y, 160 mm in front of it.
    const zPoint3d32f point = {30 - 3, -20 + 4, 5 + 40}, up = {0, 0, 1};
    ASSERT_TRUE(projector.project(point, up, found));
    EXPECT_NEAR(found.depth, 160, 1e-4);
    EXPECT_NEAR(found.u, 600 + 4 * 12 / 160.0 / 0.005, 1e-3);
    EXPECT_NEAR(found.v, 450 - 3 * 12 / 160.0 / 0.006, 1e-3);
    projector.reversedY = true;
    ASSERT_TRUE(projector.project(point, up, found));
    EXPECT_NEAR(found.v, 450 + 3 * 12 / 160.0 / 0.006, 1e-3);

    EXPECT_FALSE(projector.project(point, {0, 1, 0.1f}, found));        // turned away
    EXPECT_FALSE(projector.project({30, -20, 5 + 200}, up, found));     // at the centre
    EXPECT_FALSE(projector.project({30, -20 + 60, 5 + 40}, up, found)); // beside the image
    EXPECT_FALSE(projector.project({30, -20, std::nanf("")}, up, found));
}

// The polynomials say what has to be taken off a measured place to get the ideal one.
TEST_F(CameraModelTest, TheLensMovesPointsAsItWasMeasured) {
    const z32f bend[4][3] = {
        {3, 0.8f, -0.5f}, {-2, 0.3f, 0.6f}, {0.02f, 0.01f, 0}, {-0.03f, 0, 0.01f}}; // 1, x, y
    for (int i = 0; i < 4; ++i) std::copy_n(bend[i], 3, optics.polynomials[i]);
    makeGrid();
    projector.pose = unitTransform;
    for (const zPoint3d32f point :
         {zPoint3d32f{0, 0, 0}, zPoint3d32f{20, -15, 10}, zPoint3d32f{-30, 25, -20}}) {
        CameraProjection found;
        ASSERT_TRUE(projector.project(point, {0, 0, 1}, found));
        const z64f x = (found.u - 600) * optics.pixelX, y = (found.v - 450) * optics.pixelY;
        const auto at = [&](int i) { return bend[i][0] + bend[i][1] * x + bend[i][2] * y; };
        const z64f depth = 200.0 - point.z;
        const z64f idealU = found.u - at(0) + at(2) * 12 / depth / optics.pixelX;
        const z64f idealV = found.v - at(1) + at(3) * 12 / depth / optics.pixelY;
        EXPECT_NEAR(idealU, 600 + point.x * 12 / depth / optics.pixelX, 0.05);
        EXPECT_NEAR(idealV, 450 - point.y * 12 / depth / optics.pixelY, 0.05);
    }
}

// A fifth of barrel distortion in the corners, where it belongs to the place that the camera sees.
TEST_F(CameraModelTest, WideLensesBendPointsByTheirMeasuredPlace) {
    optics = {640, 480, 0.005, 0.005, 4};
    const z64f k =
        -0.2 / 4 / optics.pixelX; // (x, y) * r^2 / 4, in mm, with 2 mm from the middle to the corners
    optics.polynomials[0][6] = optics.polynomials[0][8] = z32f(k);
    optics.polynomials[1][7] = optics.polynomials[1][9] = z32f(k);
    makeGrid();
    projector.pose = unitTransform;
    const auto idealOf = [](z64f seen, z64f square) { return seen * (1 + 0.2 / 4 * square); };
    for (const zPoint64f seen : {zPoint64f{1.3, 0.9}, {-1.25, 1.0}, {0.7, -1.05}}) { // mm on the sensor
        const z64f square = seen.x * seen.x + seen.y * seen.y;
        const zPoint64f ideal{idealOf(seen.x, square), idealOf(seen.y, square)};
        CameraProjection found;
        const zPoint3d32f point = {z32f(ideal.x * 200 / 4), z32f(-ideal.y * 200 / 4), 0};
        ASSERT_TRUE(projector.project(point, {0, 0, 1}, found));
        EXPECT_NEAR(found.u, 320 + seen.x / optics.pixelX, 0.1);
        EXPECT_NEAR(found.v, 240 + seen.y / optics.pixelY, 0.1);
    }
}

}
