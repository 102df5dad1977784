/*
 * Checks the Gaussian filter of RvoFftGauss, which works on heights in place. One test rebuilds
 * the whole result with slowTransform: forward, a weight for each bin, and back. The others
 * predict what is left of a wave or of a constant map. In each case run sets the map first, then
 * the cutoffs and the mode, and starts the filter.
 */
#include "Filtering/TestMaps.h"

#include "Filtering/RvoFftGauss.h"

#include <cmath>
#include <complex>

namespace {

constexpr z64f turn = 6.283185307179586;

class FftGaussTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoFftGauss_Construct(filter.out(), nullptr), 1); }

    zResult run(zArray2* map, z64f low, z64f high, z32s mode) {
        RvoFftGauss_SetHeightMap(filter, map);
        RvoFftGauss_SetFilterParams(filter, low, high, mode);
        return RvoFftGauss_Run(filter, nullptr);
    }

    Random random;
    Owned<RvoFftGauss> filter;
};

using Grid = std::vector<std::complex<z64f>>;

// The transform by its definition, rows first.
Grid slowTransform(Grid grid, int n, int sign) {
    // Each pass transforms along x and stores the result transposed, so two passes handle both
    // directions and turn the grid back upright. Dividing by the root of n in both makes sign 1
    // undo sign -1 without further scaling.
    for (int pass = 0; pass < 2; ++pass) {
        Grid result(grid.size());
        for (int y = 0; y < n; ++y)
            for (int f = 0; f < n; ++f) {
                std::complex<z64f> sum = 0;
                for (int x = 0; x < n; ++x)
                    sum += grid[size_t(y * n + x)] * std::polar(1.0, sign * turn * (f * x % n) / n);
                result[size_t(f * n + y)] =
                    sum / std::sqrt(z64f(n)); // transposed, so that the next pass does columns
            }
        grid = result;
    }
    return grid;
}

TEST_F(FftGaussTest, WeighsEveryBinOfTheSpectrum) {
    constexpr int n = 32;
    RvoFftGauss_SetScale(filter, {0.5, 0.25, 1});
    const struct {
        z64f low, high;
        z32s mode;
    } cases[] = {{3, 0, 2}, {0, 2, 1}, {1, 5, 3}, {1, 0, 3}};
    for (const auto& c : cases) {
        const auto map = mapFrom<z32s>(n, n, [&](z64s, z64s) { return 1000000 + random(-5000, 5000); });
        Grid grid;
        for (const z32s height : itemsOf<z32s>(map)) grid.push_back(height);
        grid = slowTransform(grid, n, -1);
        // The factor is close to -ln 2, so the weight is one half where x or y is 1 and the other
        // is 0. With n = 32 and length 3 that is bin 16 * 0.5 / 3 = 2.67 along x and 1.33 along y.
        const auto gauss = [](z64f i, z64f j, z64f length) {
            const z64f x = j / (n / 2 * 0.5 / length), y = i / (n / 2 * 0.25 / length);
            return std::exp(-0.69314818 * (x * x + y * y));
        };
        for (int i = 0; i < n; ++i)
            for (int j = 0; j < n; ++j) {
                // Bins above n / 2 stand for negative frequencies: bin 31 weighs the same as bin
                // 1. The inverse stays real only with this symmetry.
                const int row = std::min(i, n - i), column = std::min(j, n - j);
                if (c.low > 0) grid[size_t(i * n + j)] *= gauss(row, column, c.low);
                // The bin at 0, 0 gets 1 - 1 = 0, so a high cutoff also removes the mean of about
                // 1000000.
                if (c.high > 0) grid[size_t(i * n + j)] *= 1 - gauss(row, column, c.high);
            }
        grid = slowTransform(grid, n, 1);
        ASSERT_EQ(run(map, c.low, c.high, c.mode), 1);
        for (int i = 0; i < n * n; ++i)
            ASSERT_NEAR(itemsOf<z32s>(map)[i], grid[size_t(i)].real(), 0.51) << c.mode;
    }
}

TEST_F(FftGaussTest, StretchesAWindowAndLeavesTheRestAlone) {
    // Two waves across the window and one down. Its 101 x 51 pixels lie on 128 x 128 cells.
    const auto height = [](z64s y, z64s x) {
        return z32s(std::lround(5000 + 1000 * std::cos(turn * z64f(x - 20) / 50) *
                                           std::cos(turn * z64f(y - 10) / 50)));
    };
    // A wave of 10 pixels passes by one half; these have 50, stretched so that the ends meet.
    const z64f one = std::exp(-0.69314818 * std::pow(10 / 50.0 * 127 / 128, 2));
    // The product of two cosines loses along x and along y: 0.973 * 0.973 leaves about 0.947 of
    // the 1000.
    const z64f left = one * one;
    const auto map = mapFrom<z32s>(90, 160, height);
    const auto before = valuesOf<z32s>(map);
    RvoFftGauss_SetFilterWindow(filter, 121, 61, 20, 10); // in any order
    ASSERT_EQ(run(map, 5, 0, 2), 1);
    for (z64s y = 0; y < 90; ++y)
        for (z64s x = 0; x < 160; ++x) {
            const z32s now = mapOf<z32s>(map).at(y, x);
            const bool inside = x >= 20 && x < 121 && y >= 10 && y < 61;
            if (inside && (x < 30 || x >= 111 || y < 20 || y >= 51)) continue; // the ends don't quite meet
            if (inside)
                ASSERT_NEAR(now, 5000 + left * (height(y, x) - 5000), 30) << y << " " << x;
            else
                ASSERT_EQ(now, before[size_t(y * 160 + x)]);
        }
}

TEST_F(FftGaussTest, HalvesTheSameWaveOnMapsOfEverySize) {
    const struct { z64s rows, columns; } sizes[] = {{512, 512}, {513, 513}, {300, 1000}, {100, 600}};
    for (const auto& [rows, columns] : sizes)
        for (const bool alongX : {true, false}) {
            const auto map = mapFrom<z32s>(rows, columns, [&](z64s y, z64s x) {
                return z32s(std::lround(10000 * std::sin(turn * z64f(alongX ? x : y) / 40)));
            });
            ASSERT_EQ(run(map, 20, 0, 2), 1);
            // A whole number of waves from the origin, close to the middle and clear of the ends,
            // and then a quarter wave on to the crest: 512 / 80 * 40 = 240, so the crest is at
            // 250.
            const z64s middle = (alongX ? columns : rows) / 80 * 40, crest = middle + 10;
            const z32s left =
                alongX ? mapOf<z32s>(map).at(rows / 2, crest) : mapOf<z32s>(map).at(crest, columns / 2);
            EXPECT_NEAR(left, 5000, 50) << columns << " x " << rows << (alongX ? " along x" : " along y");
        }
}

TEST_F(FftGaussTest, TakesSmallMapsWholeAndWindowsBeyondTheMap) {
    for (const z64s size : {1, 2, 5, 31}) {
        const auto map = mapFrom<z32s>(size, 40, [](z64s, z64s) { return -70; });
        RvoFftGauss_SetFilterWindow(filter, 0, 0, 0, 0);
        ASSERT_EQ(run(map, 5, 0, 2), 1);
        for (const z32s height : itemsOf<z32s>(map)) ASSERT_EQ(height, -70);
    }
    const auto map = mapFrom<z32s>(50, 50, [](z64s, z64s) { return 12; });
    RvoFftGauss_SetFilterWindow(filter, -20, -30, 90, 70);
    // A constant map has nothing but its mean, which the high cutoff takes away. Zeros everywhere
    // show that the window covered the whole map although its corners lie outside.
    ASSERT_EQ(run(map, 0, 8, 3), 1);
    for (const z32s height : itemsOf<z32s>(map)) ASSERT_EQ(height, 0);
    EXPECT_NE(run(nullptr, 1, 1, 3), 1);
}

}
