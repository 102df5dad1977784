#include "Filtering/TestPolynomials.h"

#include "Utilities/Maps/RvoArrayValue.h"

namespace {

constexpr z64s rows = 150, columns = 201;
constexpr zPoint3d64f scale = {0.02, -0.03, 0.001}; // with y upwards
constexpr z64f halfWidth = 2, halfHeight = 2.25;

struct Place {
    zPoint3d64f offset; // of pixel (0, 0)

    z64f x(z64s column) const { return offset.x + z64f(column) * scale.x; }
    z64f y(z64s row) const { return offset.y + z64f(row) * scale.y; }
};
constexpr Place centred = {{-(columns / 2) * scale.x, -(rows / 2) * scale.y, 0}};

class SurfaceFitTest : public PolynomMapTest {
protected:
    void SetUp() override {
        PolynomMapTest::SetUp();
        RvoPolynomMap_SetScale(map, &scale);
    }
    // The root of the mean squared difference over the whole map, gaps and all.
    z64f errorTo(RvoPolynomial* truth) {
        z64f sum = 0;
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                const z64f px = centred.x(x), py = centred.y(y);
                sum += std::pow(RvoPolynomial_Value(fitted, px, py) - RvoPolynomial_Value(truth, px, py), 2);
            }
        return std::sqrt(sum / (rows * columns));
    }
};

// A fit of T terms to N samples with noise s is off by s sqrt(T / N) on average.
TEST_F(SurfaceFitTest, FindsTheSurfaceAsExactlyAsNoiseAllows) {
    const z64f noise = 0.05;
    for (const z32s order : {0, 1, 2, 5, 8}) {
        const Owned<RvoPolynomial> truth = makeForm(order, halfWidth, halfHeight);
        std::mt19937 engine(5);
        std::normal_distribution<z64f> error(0, noise);
        const auto array = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
            return z32s(std::lround((RvoPolynomial_Value(truth, centred.x(x), centred.y(y)) + error(engine)) /
                                    scale.z));
        });
        const auto isGap = [](z64s y, z64s x) {
            return (x + 3 * y) % 5 == 0 || (x > 60 && x < 90 && y > 50);
        };
        const auto mask = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return isGap(y, x) ? 0 : 1; });
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x)
                if (isGap(y, x)) mapOf<z32s>(array).at(y, x) = -2000000000;
        RvoPolynomMap_SetOrder(map, order);
        ASSERT_EQ(RvoPolynomMap_ValidPolynMap(map, array, mask, fitted, RvoArrayValueCode_32s), 1);
        EXPECT_EQ(RvoPolynomial_Order(fitted), order);
        const z64f expected = noise * std::sqrt(polynomialTermsOf(order) / (0.7 * rows * columns));
        EXPECT_LT(errorTo(truth), 2.5 * expected) << order;
    }
}

TEST_F(SurfaceFitTest, IsExactFarFromTheOrigin) {
    const Place far = {{1000, -500, 0}};
    RvoPolynomMap_SetOffset(map, &far.offset);
    RvoPolynomMap_SetZScale(map, 1);
    RvoPolynomMap_SetOrder(map, 3);
    const Owned<RvoPolynomial> shape = makeForm(3, halfWidth, halfHeight);
    const auto height = [&](z64s y, z64s x) {
        return RvoPolynomial_Value(shape, centred.x(x), centred.y(y));
    };
    const auto array = mapFrom<zPoint3d32f>(rows, columns, [&](z64s y, z64s x) {
        return zPoint3d32f{0, 0, z32f(height(y, x))};
    });
    ASSERT_EQ(RvoPolynomMap_PolynMap(map, array, fitted, RvoArrayValueCode_Point3d32fZ), 1);
    for (const z64s y : {0, 70, 149})
        for (const z64s x : {0, 100, 200})
            EXPECT_NEAR(RvoPolynomial_Value(fitted, far.x(x), far.y(y)), height(y, x), 1e-6);
}

TEST_F(SurfaceFitTest, TakesTheSamplesThatTheSettingsName) {
    // With order 0 the result is their weighted mean.
    RvoPolynomMap_SetOrder(map, 0);
    RvoPolynomMap_SetZScale(map, 1);
    const auto array = mapFrom<z16s>(5, 5, [](z64s y, z64s x) { return z16s(10 * y * y + x * x); });
    const auto fit = [&] {
        EXPECT_EQ(RvoPolynomMap_PolynMap(map, array, fitted, RvoArrayValueCode_16s), 1);
        return RvoPolynomial_Offset(fitted);
    };
    EXPECT_NEAR(fit(), 66, 1e-9);
    RvoPolynomMap_SetStep(map, 2);
    EXPECT_NEAR(fit(), 11 * (4 + 16) / 3.0, 1e-9);
    RvoPolynomMap_SetRange(map, 1, 2, 9, 3); // cut off at the map's border
    EXPECT_NEAR(fit(), 40 + (1 + 9) / 2.0, 1e-9);

    RvoPolynomMap_SetStep(map, 1);
    const auto mask = mapOfRows<z16s>(
        {{0, 1, 0, -5, 32766}, {0, 0, 0, 0, 0}, {0, 0, 0, 0, 0}, {0, 0, 0, 0, 0}, {3, 0, 0, 0, 0}});
    ASSERT_EQ(RvoPolynomMap_ValidPolynMap(map, array, mask, fitted, RvoArrayValueCode_16s), 1);
    EXPECT_NEAR(RvoPolynomial_Offset(fitted), (1 + 3 * 160) / 4.0, 1e-9);
    RvoPolynomMap_SetValidRange(map, 1, 1);
    EXPECT_EQ(RvoPolynomMap_ValidPolynMap(map, array, mask, fitted, RvoArrayValueCode_16s), 0);
    EXPECT_EQ(RvoPolynomMap_ValidPolynMap(map, array, array, fitted, RvoArrayValueCode_32s),
              -2); // wrong items
    EXPECT_EQ(RvoPolynomMap_SetOrder(map, 9), -2);
}

TEST_F(SurfaceFitTest, RefusesALineAndKeepsFewSamplesPlain) {
    RvoPolynomMap_SetOrder(map, 4);
    const auto array = mapFrom<z32s>(rows, columns, [](z64s y, z64s x) { return z32s(7 * x - 3 * y); });
    const auto fitWhere = [&](auto&& isSample) {
        const auto mask =
            mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return isSample(y, x) ? 1 : 0; });
        return RvoPolynomMap_ValidPolynMap(map, array, mask, fitted, RvoArrayValueCode_32s);
    };
    EXPECT_EQ(fitWhere([](z64s, z64s) { return false; }), 0);
    EXPECT_EQ(fitWhere([](z64s, z64s x) { return x == 5; }), 0);
    EXPECT_EQ(fitWhere([](z64s y, z64s x) { return y == x; }), 0);
    EXPECT_EQ(coefficientsOf(fitted), std::vector<z64f>(45));
    // Five samples say something about a plane, but not enough for order 4.
    ASSERT_EQ(fitWhere([](z64s y, z64s x) {
                  return (y % 70 == 0 && x == y) || (y == 0 && x == 90) || (y == 140 && x == 3);
              }),
              1);
    const auto plane = makePolynomial(1, {(7 * 100 - 3 * 75) * 0.001, 0.007 / 0.02, 0.003 / 0.03});
    EXPECT_LT(errorTo(plane), 1e-9);
}

TEST_F(SurfaceFitTest, GivesTheSameBytesOnEveryNumberOfWorkers) {
    const auto array =
        mapFrom<z32s>(rows, columns, [](z64s y, z64s x) { return z32s(x * x % 977 + y * 31 % 499); });
    std::vector<std::vector<z64f>> results;
    for (const z64u threads : {0, 1, 3, 8}) {
        const Owned<RvoJobQueue> queue = makeQueue(threads);
        RvoPolynomMap_SetJobQueue(map, queue);
        ASSERT_EQ(RvoPolynomMap_PolynMap(map, array, fitted, RvoArrayValueCode_32s), 1);
        results.push_back(coefficientsOf(fitted));
        Owned<RvoPolynomial> x = makePolynomial(2, {1, 2, 0.1, 0.01}),
                             y = makePolynomial(2, {0, 0.1, 2, 0, 0.01});
        ASSERT_EQ(RvoPolynomMap_ConvertPolynomialFunctions(map, array, fitted, fitted, x, y), 1);
        for (const z64f c : coefficientsOf(fitted)) results.back().push_back(c);
        EXPECT_EQ(results.back(), results.front()) << threads;
        RvoPolynomMap_SetJobQueue(map, nullptr);
    }
}

TEST_F(SurfaceFitTest, FillsGapsWithTheSurfaceAround) {
    const Owned<RvoPolynomial> truth = makeForm(5, halfWidth, halfHeight);
    const auto height = [&](z64s y, z64s x) {
        return z32f(RvoPolynomial_Value(truth, centred.x(x), centred.y(y)));
    };
    const auto isGap = [](z64s y, z64s x) { return std::hypot(y - 70, x - 90) < 30; };
    const zPoint3d64f scale1 = {scale.x, scale.y, 1};
    const auto mask = mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return isGap(y, x) ? 0 : 1; });
    const auto array =
        mapFrom<z32f>(rows, columns, [&](z64s y, z64s x) { return isGap(y, x) ? 1e6f : height(y, x); });
    const std::vector<z32f> before = valuesOf<z32f>(array);
    ASSERT_EQ(RvoPolynomMap_RobustValidPolynMap(map, array, mask, fitted, &scale1, 3, 5, 1, 0), 1);
    EXPECT_LT(errorTo(truth), 1e-6);
    EXPECT_EQ(valuesOf<z32f>(array), before);
    // Several fits approach the surface from one of the first order; the array then holds it.
    ASSERT_EQ(RvoPolynomMap_RobustValidPolynMap(map, array, mask, fitted, &scale1, 3, 5, 4, 0), 1);
    EXPECT_LT(errorTo(truth), 0.01);
    EXPECT_NEAR(mapOf<z32f>(array).at(70, 90), RvoPolynomial_Value(fitted, centred.x(90), centred.y(70)),
                1e-6);
}

// ---- differences

TEST_F(SurfaceFitTest, SubtractsTheRoundedForm) {
    const auto form = makePolynomial(1, {0.0025, 0.05});
    const auto heights = mapFrom<z32s>(3, 3, [](z64s, z64s x) { return z32s(100 + x - 1); });
    const auto mask = mapOfRows<z16s>({{1, 0, 2}, {1, -1, 1}, {1, 1, 1}});
    // p / 0.001 is 1.5, 2.5 and 3.5.
    ASSERT_EQ(RvoPolynomMap_DrawPolynomialDifference32s(map, heights, form), 1);
    EXPECT_EQ(rowsOf<z32s>(heights), (std::vector<std::vector<z32s>>(3, {97, 97, 97})));
    RvoPolynomial_ApplyScale(form, -1);
    ASSERT_EQ(RvoPolynomMap_DrawValidPolynomialDifference32s(map, heights, mask, form), 1);
    EXPECT_EQ(rowsOf<z32s>(heights),
              (std::vector<std::vector<z32s>>{{99, 0, 101}, {99, 0, 101}, {99, 100, 101}}));
}

TEST_F(SurfaceFitTest, TellsOutliersFromTheDeviationOfTheRest) {
    RvoPolynomMap_SetXyScale(map, 0.5);
    const auto plane = makePolynomial(1, {3, 2, -1});
    const auto array = mapFrom<z32f>(40, 40, [](z64s y, z64s x) {
        const z64f residual = y == 7 && x == 9 ? 100 : (x + y) % 2 ? 1 : -1;
        return z32f(3 + (x - 20) * 1.0 - (y - 20) * 0.5 + residual);
    });
    const auto mask = mapFrom<z8u>(40, 40, [](z64s y, z64s) { return y == 0 ? 0 : 1; });
    z64f limit = 0;
    z32s count = 0;
    ASSERT_EQ(RvoPolynomMap_StandardDeviation(map, array, mask, plane, &limit, &count, 0, 0, 0), 1);
    EXPECT_EQ(count, 39 * 40);
    EXPECT_NEAR(limit, 5 * std::sqrt((39 * 40 - 1 + 10000) / (39 * 40.0)), 1e-4);
    EXPECT_EQ(mapOf<z8u>(mask).at(7, 9), 0);
    EXPECT_EQ(mapOf<z8u>(mask).at(7, 8), 2);
    EXPECT_EQ(mapOf<z32f>(array).at(7, 9), z32f(limit));
    EXPECT_EQ(mapOf<z32f>(array).at(7, 8), 1);
    zArray2_Zero(mask);
    EXPECT_EQ(RvoPolynomMap_StandardDeviation(map, array, mask, plane, &limit, &count, 0, 0, 0), 0);
    EXPECT_EQ(count, 0);
}

TEST_F(SurfaceFitTest, TakesTheBackgroundOutOfImages) {
    const auto background = [](z64s y, z64s x) {
        return 20 + 0.1 * z64f(x - 50) + 0.002 * z64f((y - 30) * (y - 30));
    };
    const auto texture = mapFrom<z8u>(
        60, 100, [&](z64s y, z64s x) { return z8u(background(y, x) + (y == 3 && x == 4 ? 200 : 0.5)); });
    const auto mask = mapFrom<z16s>(60, 100, [](z64s y, z64s) { return y == 59 ? 0 : 1; });
    ASSERT_EQ(RvoPolynomMap_NormilzeTextureMap(map, texture, mask), 1);
    EXPECT_EQ(mapOf<z8u>(texture).at(3, 4), 255);
    EXPECT_NEAR(mapOf<z8u>(texture).at(30, 90), 128, 1);
    EXPECT_EQ(mapOf<z8u>(texture).at(59, 50), z8u(background(59, 50) + 0.5));

    // From 10 to 30 the contrast is 20 / 41.
    RvoPolynomMap_SetZScale(map, 1);
    const auto image = mapFrom<z32f>(41, 41, [&](z64s, z64s x) { return z32f(10 + 0.5 * x); });
    z64f contrast = 0;
    ASSERT_EQ(RvoPolynomMap_NormalizeGridImage(map, image, fitted, &contrast, 0, 0), 1);
    EXPECT_NEAR(contrast, 20 / 41.0, 1e-9);
    const std::vector<z32f> rest = valuesOf<z32f>(image);
    EXPECT_LT(*std::max_element(rest.begin(), rest.end()), 1e-4);
    EXPECT_GT(*std::min_element(rest.begin(), rest.end()), -1e-4);
    // A spot 120 above a background of 40.
    for (const z32s inverted : {0, 1}) {
        const auto lines =
            mapFrom<z32f>(101, 101, [](z64s y, z64s x) { return y == 50 && x == 50 ? 160.0f : 40.0f; });
        RvoPolynomMap_SetOrder(map, 1);
        ASSERT_EQ(RvoPolynomMap_NormalizeGridImage(map, lines, fitted, &contrast, 0, inverted), 1);
        EXPECT_NEAR(mapOf<z32f>(lines).at(50, 50), (inverted ? -1024 : 1024) * 120 / 140.0, 0.2);
    }
}

TEST_F(SurfaceFitTest, FillsMissingValuesOfARegion) {
    constexpr z32s missing = std::numeric_limits<z32s>::lowest();
    const auto height = [](z64s y, z64s x) { return z32s(50000 + 30 * x - 20 * y + x * y); };
    const auto array =
        mapFrom<z32s>(40, 50, [&](z64s y, z64s x) { return x % 7 == 3 ? missing : height(y, x); });
    ASSERT_EQ(RvoPolynomMap_MapFillGaps(map, array, -5, 10, 40, 999, 2, RvoArrayValueCode_32s), 1);
    EXPECT_NEAR(mapOf<z32s>(array).at(39, 3), height(39, 3), 1);
    EXPECT_EQ(mapOf<z32s>(array).at(9, 3), missing);
    EXPECT_EQ(mapOf<z32s>(array).at(39, 45), missing);
    EXPECT_EQ(mapOf<z32s>(array).at(39, 4), height(39, 4));
    EXPECT_EQ(RvoPolynomMap_MapFillGaps(map, array, 45, 0, 46, 40, 2, RvoArrayValueCode_32s), 0);
    EXPECT_EQ(mapOf<z32s>(array).at(39, 45), missing);

    const auto mask = mapFrom<z16s>(40, 50, [](z64s, z64s x) { return x % 7 == 3 ? 0 : 1; });
    ASSERT_EQ(RvoPolynomMap_MapDifference(map, array, mask, fitted, RvoArrayValueCode_32s), 1);
    EXPECT_NEAR(mapOf<z32s>(array).at(39, 4), 0, 1);
    EXPECT_EQ(mapOf<z32s>(array).at(9, 3), missing);
}

}
