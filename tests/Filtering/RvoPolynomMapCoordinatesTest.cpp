#include "Filtering/TestPolynomials.h"

#include <limits>

namespace {

constexpr z64s rows = 90, columns = 121;

class CoordinateMapTest : public PolynomMapTest {
protected:
    Owned<RvoPolynomial> x = makePolynomial(), y = makePolynomial(), z = makePolynomial();

    z64f valueX(z64f u, z64f v) { return RvoPolynomial_Value(x, u, v); }
    z64f valueY(z64f u, z64f v) { return RvoPolynomial_Value(y, u, v); }
};

// A lens: it turns, scales and bends.
zPoint64f seenAt(z64f u, z64f v) {
    return {5 + 1.1 * u - 0.2 * v + 0.001 * u * v + 2e-5 * u * u * u,
            -3 + 0.2 * u + 0.9 * v + 0.0005 * v * v};
}
Owned<RvoPolynomial> lensX() { return makePolynomial(3, {5, 1.1, -0.2, 0, 0.001, 0, 2e-5}); }
Owned<RvoPolynomial> lensY(z64f sign = 1) {
    return makePolynomial(3, {sign * -3, sign * 0.2, sign * 0.9, 0, 0, sign * 0.0005});
}

TEST_F(CoordinateMapTest, InvertsAPairOfPolynomials) {
    const auto grid = mapFrom<z8u>(rows, columns, [](z64s, z64s) { return 0; });
    RvoPolynomMap_SetXyScale(map, 0.5);
    RvoPolynomMap_SetOrder(map, 8);
    for (const z32s step : {1, 4}) {
        RvoPolynomMap_SetStep(map, step);
        const auto inX = lensX(), inY = lensY();
        ASSERT_EQ(RvoPolynomMap_ConvertPolynomialFunctions(map, grid, x, y, inX, inY), 1);
        for (const z64f u : {-29.0, 3.0, 28.0})
            for (const z64f v : {-21.0, 0.0, 20.0}) {
                const zPoint64f seen = seenAt(u, v);
                EXPECT_NEAR(valueX(seen.x, seen.y), u, 1e-4);
                EXPECT_NEAR(valueY(seen.x, seen.y), v, 1e-4);
            }
    }
    // A pair that mirrors the plane loses the mirror.
    const auto inX = lensX(), mirrored = lensY(-1);
    ASSERT_EQ(RvoPolynomMap_ConvertPolynomialFunctions(map, grid, x, y, inX, mirrored), 1);
    EXPECT_EQ(coefficientsOf(mirrored), coefficientsOf(lensY()));
    EXPECT_NEAR(valueY(seenAt(3, 20).x, seenAt(3, 20).y), 20, 1e-4);

    // Without an image the coefficients stay.
    const auto flat = makePolynomial(1, {1, 2, 3});
    const std::vector<z64f> before = coefficientsOf(x);
    EXPECT_EQ(RvoPolynomMap_ConvertPolynomialFunctions(map, grid, x, y, flat, flat), 0);
    EXPECT_EQ(coefficientsOf(x), before);
}

TEST_F(CoordinateMapTest, ExpressesPolynomialsInOtherCoordinates) {
    // F = u^2 + v with u = 2 (x + y) and v = 2 (x - y) is 4 x^2 + 8 x y + 4 y^2 + 2 x - 2 y.
    RvoPolynomMap_SetOrder(map, 3);
    const auto polynomial = makePolynomial(2, {0, 2, -2, 4, 8, 4});
    const auto u = makePolynomial(1, {0, 1, 1}), v = makePolynomial(1, {0, 1, -1});
    ASSERT_EQ(RvoPolynomMap_PolynFromPolynCoord(map, fitted, polynomial, u, v, 2, 7, 8), 1);
    EXPECT_NEAR(RvoPolynomial_Value(fitted, 3, -2), 9 - 2, 1e-9);

    const auto changed = makePolynomial(1, {0, 1, 0.1});
    ASSERT_EQ(RvoPolynomMap_ChangePolynCoordX(map, fitted, changed, 7, 8), 1);
    EXPECT_NEAR(RvoPolynomial_Value(fitted, 3, -2), 3.2, 1e-9);
}

TEST_F(CoordinateMapTest, FitsIntegerGridsBothWays) {
    // X = 1000 + 20 j + i, Y = -500 + 30 i; with 4 rows and 5 columns the origin is node (2, 2).
    const auto gridX = mapFrom<z32s>(4, 5, [](z64s i, z64s j) { return z32s(1000 + 20 * j + i); });
    const auto gridY = mapFrom<z32s>(4, 5, [](z64s i, z64s) { return z32s(-500 + 30 * i); });
    const zPoint3d64f scale = {0.5, 0.25, 0.1};
    ASSERT_EQ(RvoPolynomMap_PolynMapXY32s(map, x, y, gridX, gridY, &scale, 0.01, 2), 1);
    EXPECT_EQ(RvoPolynomial_Order(x), 2);
    EXPECT_NEAR(valueX(0, 0), 104.2, 1e-9);
    EXPECT_NEAR(valueX(-1, 0.25), 100.3, 1e-9);
    EXPECT_NEAR(valueY(-1, 0.25), -4.1, 1e-9);
    ASSERT_EQ(RvoPolynomMap_BackPolynMapXY32s(map, x, y, gridX, gridY, &scale, 0.01, 1), 1);
    EXPECT_NEAR(valueX(0.5 * 1063, 0.25 * -410), 0.1 * 3, 1e-9);
    EXPECT_NEAR(valueY(0.5 * 1063, 0.25 * -410), 0.01 * 3, 1e-9);
    const auto smaller = mapFrom<z32s>(3, 5, [](z64s, z64s) { return 0; });
    EXPECT_EQ(RvoPolynomMap_PolynMapXY32s(map, x, y, gridX, smaller, &scale, 0.01, 2), -2);
}

TEST_F(CoordinateMapTest, FitsPointsAndLeavesOutMissingOnes) {
    Owned<zArray1> targets, sources;
    ASSERT_EQ(makeArray<zPoint32f>(targets, 300), 1);
    ASSERT_EQ(makeArray<zPoint32f>(sources, 301), 1);
    for (z32s m = 0; m < 300; ++m) {
        const z64f u = m % 17 * 2 - 16, v = m / 17 - 9;
        const zPoint64f seen = seenAt(u, v);
        itemsOf<zPoint32f>(sources.get())[m] = {z32f(u), z32f(v)};
        itemsOf<zPoint32f>(targets.get())[m] = {z32f(seen.x), z32f(seen.y)};
    }
    itemsOf<zPoint32f>(sources.get())[300] = {1e6f, 1e6f}; // has no target
    ASSERT_EQ(RvoPolynomMap_PolynMapXYPoint32f(map, x, y, targets, sources, 3), 1);
    EXPECT_NEAR(valueX(7, -5), seenAt(7, -5).x, 1e-5);
    EXPECT_NEAR(valueY(7, -5), seenAt(7, -5).y, 1e-5);
    EXPECT_EQ(RvoPolynomMap_PolynMapXYPoint32f(map, x, y, sources, targets, 3), -2);

    constexpr z64f missing = std::numeric_limits<z64f>::lowest();
    const auto nodes = mapFrom<zPoint64f>(20, 30, [](z64s i, z64s j) {
        return i % 3 == 1 ? zPoint64f{missing, 4} : zPoint64f{100 + 2.0 * j, 50 + 3.0 * i + j};
    });
    RvoPolynomMap_SetOrder(map, 1);
    ASSERT_EQ(RvoPolynomMap_PolynFromGridPoints(map, nodes, x, y, 10, 4), 1);
    EXPECT_NEAR(valueX(100 + 2 * 12, 50 + 3 * 8 + 12), 2, 1e-9);
    EXPECT_NEAR(valueY(100 + 2 * 12, 50 + 3 * 8 + 12), 4, 1e-9);
    const auto none = mapFrom<zPoint64f>(20, 30, [](z64s, z64s) { return zPoint64f{0, missing}; });
    EXPECT_EQ(RvoPolynomMap_PolynFromGridPoints(map, none, x, y, 10, 4), 0);
    EXPECT_NEAR(valueY(100 + 2 * 12, 50 + 3 * 8 + 12), 4, 1e-9);
}

TEST_F(CoordinateMapTest, MapsThePixelsOfARangeThereAndBack) {
    const zPoint3d64f scale = {0.4, 0.5, 1};
    const auto points = mapFrom<zPoint3d32f>(rows, columns, [&](z64s i, z64s j) {
        const zPoint64f seen = seenAt((j - columns / 2) * scale.x, (i - rows / 2) * scale.y);
        return i < 20 ? zPoint3d32f{-9999, 9999, 0} : zPoint3d32f{z32f(seen.x), z32f(seen.y), 0};
    });
    RvoPolynomMap_SetScale(map, &scale);
    RvoPolynomMap_SetOrder(map, 6);
    RvoPolynomMap_SetRange(map, 0, 20, 1000, 1000);
    const auto backX = makePolynomial(), backY = makePolynomial();
    ASSERT_EQ(RvoPolynomMap_BidirectionPolynMapFromXY(map, points, x, y, backX, backY), 1);
    for (const z64f u : {-20.0, 5.0, 23.0}) {
        const zPoint64f seen = seenAt(u, 9);
        EXPECT_NEAR(valueX(u, 9), seen.x, 1e-4);
        EXPECT_NEAR(valueY(u, 9), seen.y, 1e-4);
        EXPECT_NEAR(RvoPolynomial_Value(backX, seen.x, seen.y), u, 1e-3);
        EXPECT_NEAR(RvoPolynomial_Value(backY, seen.x, seen.y), 9, 1e-3);
    }
}

TEST_F(CoordinateMapTest, InvertsOverMarkedPixelsAndTakesTheHeightAlong) {
    const zPoint3d64f scale = {0.4, 0.5, 1}, offset = {-20, -25, 0};
    RvoPolynomMap_SetScale(map, &scale);
    RvoPolynomMap_SetOffset(map, &offset);
    RvoPolynomMap_SetValidRange(map, 2, 3);
    RvoPolynomMap_SetOrder(map, 7);
    const auto mask =
        mapFrom<z16s>(rows, columns, [](z64s i, z64s j) { return std::hypot(i - 45, j - 50) < 40 ? 2 : 1; });
    const auto inX = lensX(), inY = lensY(), inZ = makePolynomial(2, {7, 0.1, 0, 0.01});
    ASSERT_EQ(RvoPolynomMap_ValidPolynXYZ(map, mask, x, y, z, inX, inY, inZ), 1);
    const zPoint64f seen = seenAt(6, -9);
    EXPECT_NEAR(valueX(seen.x, seen.y), 6, 1e-5);
    EXPECT_NEAR(valueY(seen.x, seen.y), -9, 1e-5);
    EXPECT_NEAR(RvoPolynomial_Value(z, seen.x, seen.y), 7 + 0.6 + 0.36, 1e-5);
    RvoPolynomMap_SetValidRange(map, 3, 4);
    EXPECT_EQ(RvoPolynomMap_ValidPolynXYZ(map, mask, x, y, z, inX, inY, inZ), 0);
}

TEST_F(CoordinateMapTest, FitsEachCoordinateToItsOwnLines) {
    // Lines along y tell x (label 1), lines along x tell y (label 2). The weight says which points are right.
    const zPoint3d64f spacing = {0.1, 0.2, 1}, offset = {3, 4, 0};
    const auto labels = mapFrom<z16s>(50, 60, [](z64s i, z64s j) {
        return j % 10 == 0 ? 1 : i % 10 == 5 ? 2 : 0;
    });
    const auto points = mapFrom<zPoint3d16s>(50, 60, [](z64s i, z64s j) {
        const bool isWrong = (i + j) % 4 == 3;
        return zPoint3d16s{99,
                           z16s(isWrong       ? 30000
                                : j % 10 == 0 ? 5 * j
                                              : 300 - 2 * i),
                           z16s(isWrong ? 0 : i + 1)};
    });
    RvoPolynomMap_SetOrder(map, 2);
    ASSERT_EQ(RvoPolynomMap_Point3d16sXY(map, points, labels, 1, 2, &spacing, &offset, x, y), 1);
    EXPECT_NEAR(valueX(3 + 0.1 * 33, 4 + 0.2 * 7), 5 * 33, 1e-6);
    EXPECT_NEAR(valueY(3 + 0.1 * 33, 4 + 0.2 * 7), 300 - 2 * 7, 1e-6);
    // Without lines for y neither changes.
    const std::vector<z64f> before = coefficientsOf(x);
    for (const z16s labelY : {3, 2}) {
        EXPECT_EQ(RvoPolynomMap_Point3d16sXY(map, points, labels, 2, labelY, &spacing, &offset, x, y), 0);
        EXPECT_EQ(coefficientsOf(x), before);
    }
}

// ---- points

TEST_F(PolynomMapTest, FitsAListOfPointsAboveItsPlane) {
    Owned<zArray1> list;
    ASSERT_EQ(makeArray<zPoint3d32f>(list, 400), 1);
    const Items<zPoint3d32f> points = itemsOf<zPoint3d32f>(list.get());
    for (z32s i = 0; i < 400; ++i) {
        const z32f x = z32f(i % 20) - 9.5f, y = z32f(i / 20) - 9.5f;
        points[i] = {x, y, 40 + 2 * x - y + 0.01f * x * y};
    }
    points[7].x = std::numeric_limits<z32f>::lowest();
    RvoPolynomMap_SetOrder(map, 2);
    ASSERT_EQ(RvoPolynomMap_PolynArray1Point3D(map, list, fitted, 0), 1);
    EXPECT_NEAR(RvoPolynomial_Value(fitted, 3, 5), 40 + 6 - 5 + 0.15, 1e-5);
    ASSERT_EQ(RvoPolynomMap_PolynArray1Point3D(map, list, fitted, 1), 1);
    EXPECT_EQ(RvoPolynomial_Order(fitted), 2);
    EXPECT_NEAR(RvoPolynomial_Value(fitted, 3, 5), 0.15, 0.01);
    EXPECT_NEAR(points[399].z, 0.01 * 9.5 * 9.5, 0.01);
    EXPECT_GT(points[7].z, 20); // stays
}

TEST_F(PolynomMapTest, ReplacesWeightedPointsByTheirSurface) {
    const auto points = mapFrom<zPoint3d32f>(20, 30, [](z64s i, z64s j) {
        const bool isWrong = (i * 7 + j) % 5 == 0;
        return zPoint3d32f{5, isWrong ? (i % 2 ? 0 : -3.0f) : 1.0f + j, isWrong ? 1e6f : z32f(i * 2 - j)};
    });
    RvoPolynomMap_SetOrder(map, 1);
    ASSERT_EQ(RvoPolynomMap_PolynWeightedPoint3D(map, points, fitted), 1);
    const Map<zPoint3d32f> items = mapOf<zPoint3d32f>(points);
    EXPECT_NEAR(items.at(0, 0).z, 0, 1e-4);
    EXPECT_NEAR(items.at(19, 3).z, 35, 1e-4);
    EXPECT_EQ(items.at(0, 0).x, 5);
}

TEST_F(PolynomMapTest, PutsTheWeightsOfRepeatedPointsTogether) {
    // With order 0 the result is the mean, weighted by the squares of the merged weights.
    const auto made = mapFrom<zPoint3d32f>(8, 8, [](z64s, z64s) { return zPoint3d32f{1, 1, 1}; });
    const Map<zPoint3d32f> points = mapOf<zPoint3d32f>(made);
    const auto mask = mapFrom<z8u>(8, 8, [](z64s i, z64s j) { return i == 4 && (j == 0 || j == 7) ? 6 : 1; });
    points.at(4, 0).x = 10; // alone: weight 1; the other one has the value 1 and weight 3
    RvoPolynomMap_SetOrder(map, 0);
    ASSERT_EQ(RvoPolynomMap_PolynWeightedValidPoint3D(map, made, mask, fitted, 2, 1), 1);
    EXPECT_NEAR(RvoPolynomial_Offset(fitted), (10 + 9 * 1) / 10.0, 1e-9);
    EXPECT_EQ(RvoPolynomMap_PolynWeightedValidPoint3D(map, made, mask, fitted, 2, 0),
              0); // columns 1 and 4 only
    EXPECT_EQ(RvoPolynomMap_PolynWeightedValidPoint3D(map, made, mask, fitted, 0, 1), 0);
    points.at(3, 4).y = 5;
    mapOf<z8u>(mask).at(3, 4) = mapOf<z8u>(mask).at(5, 1) = 2;
    ASSERT_EQ(RvoPolynomMap_PolynWeightedValidPoint3D(map, made, mask, fitted, 2, 0), 1);
    EXPECT_NEAR(RvoPolynomial_Offset(fitted), (5 + 9 * 1) / 10.0, 1e-9);
}

TEST_F(PolynomMapTest, FitsTheDeviationsThatAreAskedFor) {
    Owned<zArray1> list;
    ASSERT_EQ(makeArray<RvoDeformationSample>(list, 100), 1);
    for (z32s i = 0; i < 100; ++i) {
        RvoDeformationSample& sample = itemsOf<RvoDeformationSample>(list.get())[i];
        const z64f x = 200 + i % 10, y = i / 10;
        sample = {.x = x, .y = y, .deviationX = x + y, .deviationY = 5, .deviationZ = x * y, .isUsed = 1};
        if (i % 9 == 0) sample.deviationX = 1e9, sample.isUsed = 0;
    }
    const auto x = makePolynomial(1), y = makePolynomial(0, {77}), z = makePolynomial(2);
    ASSERT_EQ(RvoPolynomMap_Deformation(map, list, x, y, z), 1);
    EXPECT_NEAR(RvoPolynomial_Value(x, 203, 4), 207, 1e-7);
    EXPECT_EQ(RvoPolynomial_Offset(y), 77);
    EXPECT_NEAR(RvoPolynomial_Value(z, 203, 4), 812, 1e-7);
}

}
