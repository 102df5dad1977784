#include "Filtering/TestSurface.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "SurfaceGeometry/RvoGeomPreFilter.h"

#include <cmath>

namespace {

constexpr z64s rows = 70, columns = 90;

class PreFilterTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoGeomPreFilter_Construct(filter.out(), nullptr), 1); }

    Random random;
    Owned<RvoGeomPreFilter> filter;
    RvoFilterSettings settings;
};

z32s curved(z64s y, z64s x) { return z32s(3 * (x - 45) * (x - 45) - 2 * (y - 30) * (y - 30)); }
bool noGap(z64s, z64s) { return false; }

TEST_F(PreFilterTest, SmoothsNoiseWithoutFlatteningTheSurface) {
    settings.SmoothingUsed = 1;
    const auto isGap = [](z64s y, z64s x) { return y > 50 && x > 60; };
    const TestSurface made(
        rows, columns, [&](z64s y, z64s x) { return curved(y, x) + random(-100, 100); }, isGap);
    const std::vector<z32s> before(made.heights().data, made.heights().data + rows * columns);
    ASSERT_EQ(RvoGeomPreFilter_Run(filter, made.data, &settings), 1);
    z64f error = 0;
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) {
            const z32s height = made.heights().at(y, x);
            if (isGap(y, x))
                ASSERT_EQ(height, before[size_t(y * columns + x)]);
            else if (y > 10 && y < 40 && x > 10 && x < 80)
                error += std::pow(height - curved(y, x), 2);
        }
    EXPECT_LT(std::sqrt(error / (29 * 69)), 20); // of 58
}

TEST_F(PreFilterTest, ClosesGapsAndRemovesSpikesOnMapsOfAnySize) {
    settings.GapsFillingUsed = 1;
    settings.GapsFillingWidth = 10;
    settings.OutlierEliminatingUsed = 1;
    for (const z64s size : {30, 60}) { // the filters are kept between the runs
        const auto slope = [](z64s y, z64s x) { return z32s(20 * x + 10 * y); };
        const auto isGap = [&](z64s y, z64s x) {
            return std::abs(y - size + 12) < 2 && std::abs(x - size + 12) < 2;
        };
        const TestSurface made(
            size, size,
            [&](z64s y, z64s x) {
                return isGap(y, x) ? -9999 : y == size - 8 && x == 7 ? 5000 : slope(y, x);
            },
            isGap);
        ASSERT_EQ(RvoGeomPreFilter_Run(filter, made.data, &settings), 1);
        EXPECT_NEAR(made.heights().at(size - 12, size - 12), slope(size - 12, size - 12), 60) << size;
        EXPECT_EQ(made.mask().at(size - 12, size - 12), 1);
        EXPECT_NEAR(made.heights().at(size - 8, 7), slope(size - 8, 7), 40) << size;
    }
}

// Pixels without data have heights far off: these reach no other pixel, and stay.
TEST_F(PreFilterTest, DoesNotTakeGapsForHeights) {
    settings.OutlierEliminatingUsed = 1;
    const auto slope = [](z64s y, z64s x) { return z32s(std::lround(0.5 * z64f(x) + 0.25 * z64f(y))); };
    for (const z32s missing : {30, 50}) {
        const auto mask =
            mapFrom<z8u>(200, 300, [&](z64s y, z64s) { return y > 3 && random(0, 99) >= missing; });
        const auto isGap = [&](z64s y, z64s x) { return !mapOf<z8u>(mask).at(y, x); };
        const TestSurface made(
            200, 300, [&](z64s y, z64s x) { return isGap(y, x) ? -30000 : slope(y, x); }, isGap);
        ASSERT_EQ(RvoGeomPreFilter_Run(filter, made.data, &settings), 1);
        for (z64s y = 0; y < 200; ++y)
            for (z64s x = 0; x < 300; ++x)
                if (isGap(y, x))
                    ASSERT_EQ(made.heights().at(y, x), -30000);
                else
                    ASSERT_NEAR(made.heights().at(y, x), slope(y, x), 3) << y << ", " << x;
    }
}

TEST_F(PreFilterTest, DoesNothingWhenEverythingIsOff) {
    const TestSurface made(rows, columns, curved, noGap);
    ASSERT_EQ(RvoGeomPreFilter_Run(filter, made.data, &settings), 1);
    for (z64s i = 0; i < rows * columns; ++i)
        ASSERT_EQ(made.heights().data[i], curved(i / columns, i % columns));
}

}
