#include "Filtering/TestPolynomials.h"

namespace {

constexpr z64s rows = 120, columns = 161;

// The phase of a grating seen at an angle, in degrees.
z64f phaseAt(z64s y, z64s x) {
    const z64f u = z64f(x - columns / 2), v = z64f(y - rows / 2);
    return 100 + 25 * u - 7 * v + 0.05 * u * u + 0.001 * u * u * v - 1e-5 * v * v * v * v;
}

TEST_F(PolynomMapTest, UnwrapsAPhaseAcrossGaps) {
    // The scales differ, and in one case the centre is a gap that holds a phase of its own.
    for (const bool hasCentre : {true, false}) {
        const zPoint3d64f scale = {0.1, 0.3, 1};
        RvoPolynomMap_SetScale(map, &scale);
        Random random;
        const auto isValid = [&](z64s y, z64s x) {
            return (hasCentre || std::hypot(y - rows / 2, x - columns / 2) > 10) && x % 40 != 7;
        };
        const auto mask = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return isValid(y, x) ? 1 : 0; });
        const auto noise = mapFrom<z32s>(rows, columns, [&](z64s, z64s) { return random(-15, 15); });
        const auto trueAt = [&](z64s y, z64s x) { return phaseAt(y, x) + mapOf<z32s>(noise).at(y, x); };
        const auto phase = mapFrom<z32f>(rows, columns, [&](z64s y, z64s x) {
            const z64f value = trueAt(y, x);
            return isValid(y, x) ? z32f(value - 360 * std::floor(value / 360)) : 280.0f;
        });
        ASSERT_EQ(RvoPolynomMap_Derivative3orderMap(map, phase, mask, fitted, 360, 0), 1);
        const z64f shift = mapOf<z32f>(phase).at(5, 5) - trueAt(5, 5);
        EXPECT_NEAR(shift, 360 * std::round(shift / 360), 1e-2);
        EXPECT_TRUE(!hasCentre || std::abs(shift) < 1e-2) << shift;
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                ASSERT_NEAR(mapOf<z32f>(phase).at(y, x), isValid(y, x) ? trueAt(y, x) + shift : 0, 1e-2)
                    << y << ' ' << x;
        EXPECT_NEAR(RvoPolynomial_Value(fitted, 5, 6), phaseAt(rows / 2 + 20, columns / 2 + 50) + shift, 5);
    }
    const auto nothing = mapFrom<z16s>(rows, columns, [](z64s, z64s) { return 0; });
    const auto phase = mapFrom<z32f>(rows, columns, [](z64s, z64s) { return 0; });
    EXPECT_EQ(RvoPolynomMap_Derivative3orderMap(map, phase, nothing, fitted, 360, 0), 0);
}

TEST_F(PolynomMapTest, MeasuresHowMuchADistortionDependsOnTheDirection) {
    const auto plane = makePolynomial(1, {3, 1});
    const auto spreadOf = [&](auto&& residual) {
        const auto array = mapFrom<z32f>(101, 101, [&](z64s y, z64s x) {
            return z32f(3 + (x - 50) + residual(z64f(y - 50), z64f(x - 50)));
        });
        z64f spread = -1;
        EXPECT_EQ(RvoPolynomMap_DistortionSymmetry(map, array, plane, &spread, 0), 1);
        EXPECT_NEAR(mapOf<z32f>(array).at(60, 70), residual(10, 20), 1e-5);
        return spread;
    };
    EXPECT_NEAR(spreadOf([](z64f, z64f) { return -2; }), 0, 1e-9);
    EXPECT_NEAR(spreadOf([](z64f y, z64f x) { return y > 0 && x > 0 ? 5 : -2; }), 3, 1e-9);
    // Neither the centre nor the corners count.
    EXPECT_NEAR(
        spreadOf([](z64f y, z64f x) { return std::hypot(x, y) < 5 || std::hypot(x, y) > 51 ? 9 : 2; }), 0,
        1e-9);
}

TEST_F(PolynomMapTest, ScalesGroovesToTheirPitch) {
    // The pitch looks 2 wide at the centre and changes along x. Some pixels are wrong, some excluded.
    RvoPolynomMap_SetXyScale(map, 0.5);
    const auto scaleAt = [](z64s x) { return -(0.5 + 0.001 * z64f(x - 40)); };
    const auto isWrong = [](z64s y, z64s x) { return (7 * y + x) % 8 == 0; };
    const auto points = mapFrom<zPoint3d32f>(50, 80, [&](z64s y, z64s x) {
        return zPoint3d32f{7, y < 5 ? 1e9f : isWrong(y, x) ? 2.3f : z32f(-1 / scaleAt(x)), z32f(y)};
    });
    const auto flags = mapFrom<z8u>(50, 80, [](z64s y, z64s) { return y < 5 ? 9 : 0; });
    z64f rejected = 0;
    ASSERT_EQ(RvoPolynomMap_GroovePhaseScalingX(map, points, flags, fitted, 1, &rejected), 1);
    EXPECT_EQ(mapOf<z8u>(flags).at(3, 3), 2);
    EXPECT_EQ(mapOf<z8u>(flags).at(24, 0), 0);
    EXPECT_EQ(mapOf<z8u>(flags).at(24, 1), 1);
    EXPECT_NEAR(rejected, 100 * 45 / 50.0 / 8, 0.1);
    const zPoint3d32f point = mapOf<zPoint3d32f>(points).at(20, 70);
    EXPECT_NEAR(point.x, scaleAt(70), 1e-5);
    EXPECT_EQ(point.y, 20);
    EXPECT_NEAR(point.z, 20 * scaleAt(70), 1e-4);
    EXPECT_EQ(RvoPolynomMap_GroovePhaseScalingX(map, points, flags, fitted, 1, nullptr), -2);

    // Equal values are all within a band without width, also those that aren't exact in binary.
    const auto equal = mapFrom<zPoint3d32f>(7, 9, [&](z64s, z64s) { return zPoint3d32f{0, 0.1f, 3}; });
    const auto noFlags = mapFrom<z8u>(7, 9, [](z64s, z64s) { return 0; });
    ASSERT_EQ(RvoPolynomMap_GroovePhaseScalingX(map, equal, noFlags, fitted, 1, &rejected), 1);
    EXPECT_EQ(rejected, 0);
    EXPECT_NEAR(mapOf<zPoint3d32f>(equal).at(6, 8).x, -10, 1e-4);
}

}
