/*
 * Checks the normals of a surface with dirt and gaps, and when the map stored with the surface may
 * be used again. The fixture ties a surface to a job, setPlane() gives it heights and a mask, and
 * expectPlane() compares the normals with those worked out from the slopes. The tests then call
 * useFrameNormals() again after nothing has changed, after new heights, and after normals of
 * another smoothing were stored.
 */
#include "SurfaceGeometry/FrameNormals.h"

#include "Filtering/TestMaps.h"
#include "InfoManage/Job/RvoGlobalParams.h"

#include <cmath>

namespace {

constexpr z64s rows = 90, columns = 110;
constexpr zPoint3d64f scale = {0.1, 0.2, 0.001};

class FrameNormalsTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoGlobalParams_Construct(job.out(), nullptr), 1);
        ASSERT_EQ(RVOElementSurfaceData_Construct(surface.out(), nullptr), 1);
        ASSERT_EQ(RvoGlobalParams_SetSensorCount(job, 1), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetGlobalParams(surface, job), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetScale(surface, scale), 1);
    }
    // A tilted plane with dirt and without the pixels from column 60 on in the upper half.
    void setPlane(z64f slopeX) {
        // Heights are stored in steps of scale.z: with slope 0.4 a column adds 0.4 * 0.1 / 0.001 =
        // 40 steps, and each row takes off 100. Dirt stands 3000 steps above that.
        Owned<zArray2> heights = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
            const bool isDirt = (5 * y + 3 * x) % 47 == 0;
            return std::lround((slopeX * scale.x * z64f(x) - 0.5 * scale.y * z64f(y)) / scale.z) +
                   (isDirt ? 3000 : 0);
        });
        Owned<zArray2> mask =
            mapFrom<z16s>(rows, columns, [](z64s y, z64s x) { return isMissing(y, x) ? 0 : 1; });
        // release() gives up the test's hold on the map, so it must not be used through heights
        // afterwards.
        ASSERT_EQ(RVOElementSurfaceData_SetHeightMap(surface, heights.release()), 1);
        ASSERT_EQ(RVOElementSurfaceData_SetMaskMap(surface, mask.release()), 1);
    }
    static bool isMissing(z64s y, z64s x) { return (y < 45 && x >= 60) || (3 * y + 7 * x) % 11 == 0; }

    // Nearly all pixels have a normal. Beside the edges of the data, smoothed heights are those of one side.
    void expectPlane(const Map<zPoint3d16s>& normals, z64f slopeX) {
        // Normals are stored with length 1024. For slope 0.4 the divisor is about 1.187, so x
        // should be near -345 and y near 431.
        const z64f length = std::sqrt(1 + slopeX * slopeX + 0.25);
        z64s valid = 0, found = 0;
        for (z64s y = 4; y < rows - 4; ++y)
            for (z64s x = 4; x < columns - 4; ++x) {
                const zPoint3d16s& normal = normals.at(y, x);
                valid += !isMissing(y, x);
                found += normal.z > 0;
                // Directions are compared only well away from the borders and the missing block;
                // right of column 50 that means from row 59 on, as the block ends at row 44.
                // Pixels without a normal are left to the counts below.
                const bool inside = x > 12 && x < columns - 13 && y > (x > 50 ? 58 : 12) && y < rows - 13;
                if (!inside || !normal.z) continue;
                ASSERT_NEAR(normal.x, -1024 * slopeX / length, 50) << y << ", " << x;
                ASSERT_NEAR(normal.y, 1024 * 0.5 / length, 50) << y << ", " << x;
            }
        EXPECT_GT(found, valid * 0.95);
        EXPECT_LE(found, valid);
    }

    // Declared before the surface so that it is destroyed after it, as the surface is given this
    // job in SetUp().
    Owned<RvoGlobalParams> job;
    Owned<RVOElementSurfaceData> surface;
};

// Slopes beside missing pixels and along the edge of the data are those of the surface.
TEST_F(FrameNormalsTest, AreKeptUntilTheHeightsChange) {
    setPlane(0.4);
    Map<zPoint3d16s> first{}, second{};
    ASSERT_EQ(useFrameNormals(surface, &first), 1);
    expectPlane(first, 0.4);
    ASSERT_EQ(useFrameNormals(surface, &second), 1);
    // The same address shows that the second call handed out the stored map instead of making
    // another.
    EXPECT_EQ(first.data, second.data);
    setPlane(-0.3);
    ASSERT_EQ(useFrameNormals(surface, &first), 1);
    expectPlane(first, -0.3);
}

// Other tools smooth more: what they leave would hide small shapes.
TEST_F(FrameNormalsTest, AreNotThoseWithAnotherSmoothing) {
    setPlane(0.4);
    SurfaceNormals coarse{.wanted = 9};
    ASSERT_EQ(findNormals(nullptr, RVOElementSurfaceData_HeightMap(surface),
                          mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface)), scale, coarse),
              1);
    EXPECT_EQ(coarse.width, 9);
    ASSERT_EQ(keepFrameNormals(surface, coarse), 1);
    const zArray2* const kept = RVOElementSurfaceData_NormalMap(surface);
    Map<zPoint3d16s> normals{};
    ASSERT_EQ(useFrameNormals(surface, &normals), 1);
    // The map of width 9 has to be replaced, although the heights are still the same.
    EXPECT_NE(RVOElementSurfaceData_NormalMap(surface), kept);
    expectPlane(normals, 0.4);
}

}
