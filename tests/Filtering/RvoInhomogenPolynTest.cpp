#include "Filtering/TestMaps.h"

#include "Filtering/RvoInhomogenPolyn.h"
#include "InfoManage/Items/RvoElementItem.h"

#include <cmath>

namespace {

constexpr z64s rows = 90, columns = 100;

// Of order 4 in x and 1 in y; their product has a higher total degree than either.
z64f form(z64s y, z64s x) {
    const z64f u = z64f(x) / 50 - 1, v = z64f(y) / 45 - 1;
    return 100000 + 3000 * u * u * u * u * (1 + v) - 800 * v;
}
z32s texture(z64s y, z64s x) { return (x + y) % 2 ? 40 : -40; }

class InhomogenPolynTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(RvoInhomogenPolyn_Construct(fit.out(), nullptr), 1);
        RvoInhomogenPolyn_SetOrder(fit, 4, 1);
        RvoInhomogenPolyn_SetInputMap(fit, input);
        RvoInhomogenPolyn_SetOutputMap(fit, output);
    }

    Owned<RvoInhomogenPolyn> fit;
    Owned<zArray2> input = mapFrom<z32s>(
        rows, columns, [](z64s y, z64s x) { return z32s(std::lround(form(y, x))) + texture(y, x); });
    Owned<zArray2> output = mapFrom<z32s>(rows, columns, [](z64s, z64s) { return 7; });
};

TEST_F(InhomogenPolynTest, LeavesTheTextureOfABentSurface) {
    ASSERT_EQ(RvoInhomogenPolyn_Run(fit, nullptr), 1);
    EXPECT_TRUE(RvoInhomogenPolyn_IsSuccess(fit));
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) ASSERT_NEAR(mapOf<z32s>(output).at(y, x), texture(y, x), 4);
    // In mm: 0.01 for a pixel and for a height.
    const Map<z64f> coefficients = mapOf<z64f>(RvoInhomogenPolyn_Parameters(fit));
    EXPECT_EQ(coefficients.rows, 5);
    EXPECT_EQ(coefficients.columns, 2);
    EXPECT_NEAR(coefficients.at(0, 0), 1000, 0.1);
    EXPECT_NEAR(coefficients.at(4, 1) * std::pow(0.5, 4) * 0.45, 30, 0.3);
}

TEST_F(InhomogenPolynTest, CountsOnlyRowsThatAreMoreThanHalfValid) {
    // Where the mask is 0 the heights are far off. Rows with just half of the pixels are far off as a whole.
    const auto isHalf = [](z64s y) { return y % 3 == 0; };
    const auto mask =
        mapFrom<z16s>(rows, columns, [&](z64s y, z64s x) { return x < (isHalf(y) ? 50 : 49) ? 0 : 1; });
    const Map<z32s> heights = mapOf<z32s>(input);
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x)
            if (isHalf(y) || !mapOf<z16s>(mask).at(y, x)) heights.at(y, x) += 50000;
    Owned<RvoElementItem> item;
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    RvoInhomogenPolyn_SetMaskMap(fit, mask, 1);
    RvoInhomogenPolyn_SetOutputMap(fit, nullptr);
    ASSERT_EQ(RvoInhomogenPolyn_Run(fit, item), 1);
    EXPECT_NEAR(heights.at(31, 80), texture(31, 80), 15);
    EXPECT_NEAR(heights.at(30, 80), 50000 + texture(30, 80), 15);
    EXPECT_EQ(heights.at(31, 20), 0);

    EXPECT_EQ(RvoInhomogenPolyn_Parameters(fit), nullptr);
    EXPECT_EQ(zArray_Length(RvoElementItem_ProfileData(item), 0), 5);
    EXPECT_EQ(RvoElementItem_Command(item), RvoCommand_PolynomialInhomogeneous);
    EXPECT_EQ(RvoElementItem_Sensitivity2(item), 1);
    EXPECT_NEAR(RvoElementItem_DimensionX(item), 1, 1e-9);
    EXPECT_GT(RvoElementItem_DimensionZ(item), 500);
    EXPECT_TRUE(RvoElementItem_IsMeasured(item));
}

TEST_F(InhomogenPolynTest, WithoutAFormTheHeightsStay) {
    RvoInhomogenPolyn_SetOrder(fit, 9, 1);
    ASSERT_EQ(RvoInhomogenPolyn_Run(fit, nullptr), 1);
    EXPECT_FALSE(RvoInhomogenPolyn_IsSuccess(fit));
    EXPECT_EQ(mapOf<z32s>(output).at(3, 3), 7);

    const auto narrow = mapFrom<z32s>(rows, 4, [](z64s y, z64s x) { return z32s(y + x); });
    RvoInhomogenPolyn_SetOrder(fit, 4, 1);
    RvoInhomogenPolyn_SetInputMap(fit, narrow);
    RvoInhomogenPolyn_SetOutputMap(fit, nullptr);
    ASSERT_EQ(RvoInhomogenPolyn_Run(fit, nullptr), 1);
    EXPECT_FALSE(RvoInhomogenPolyn_IsSuccess(fit));
    EXPECT_EQ(mapOf<z32s>(narrow).at(5, 3), 8);
}

}
