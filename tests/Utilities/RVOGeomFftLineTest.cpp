#include "Library.h"

#include "Utilities/Signals/RVOGeomFftLine.h"

#include <cmath>
#include <complex>
#include <vector>

namespace {

constexpr z64f turn = 6.283185307179586;

class FftLineTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RVOGeomFftLine_Construct(fft.out(), nullptr), 1); }

    template <class Value> Items<z64f> makeValues(z64s count, Value&& value) {
        EXPECT_EQ(makeArray<z64f>(line, count), 1);
        for (z64s i = 0; i < count; ++i) itemsOf<z64f>(line)[i] = value(i);
        return itemsOf<z64f>(line);
    }
    // x counts, y is the profile, z another one.
    template <class Value> Items<zPoint3d64f> makePoints(z64s count, Value&& value) {
        EXPECT_EQ(makeArray<zPoint3d64f>(line, count), 1);
        for (z64s i = 0; i < count; ++i) itemsOf<zPoint3d64f>(line)[i] = {z64f(i), value(i), 0.25};
        return itemsOf<zPoint3d64f>(line);
    }

    Owned<RVOGeomFftLine> fft;
    Owned<zArray1> line;
};

std::complex<z64f> slowBin(const std::vector<z64f>& signal, z64s n, z64s bin) {
    std::complex<z64f> sum = 0;
    for (size_t t = 0; t < signal.size(); ++t)
        sum += signal[t] * std::polar(1.0, -turn * z64f(bin) * z64f(t) / z64f(n));
    return sum;
}

TEST_F(FftLineTest, PacksTheSpectrumInRecordsOfTwoBins) {
    const auto signal = [](z64s i) { return std::sin(1.7 * z64f(i * i)) + 0.3; };
    for (const z64s count : {8, 12, 64, 100}) {
        const z64s n = count <= 8 ? 8 : count == 12 ? 16 : count == 64 ? 64 : 128;
        const Items<z64f> values = makeValues(count, signal);
        const std::vector<z64f> before(values.begin(), values.end());
        ASSERT_EQ(RVOGeomFftLine_RunFFTForward(fft, line, 2), 1);
        for (const z64s r : {0, 1}) {
            const auto low = slowBin(before, n, r) / std::sqrt(z64f(n)),
                       high = slowBin(before, n, n - 1 - r) / std::sqrt(z64f(n));
            EXPECT_NEAR(values[4 * r], low.real(), 1e-12);
            EXPECT_NEAR(values[4 * r + 1], low.imag(), 1e-12);
            EXPECT_NEAR(values[4 * r + 2], high.real(), 1e-12);
            EXPECT_NEAR(values[4 * r + 3], high.imag(), 1e-12);
        }
        for (z64s i = 8; i < count; ++i) EXPECT_EQ(values[i], 0);
    }
}

TEST_F(FftLineTest, BackwardGivesTheLineAgain) {
    // As many records as the line holds keep the lower half of its spectrum.
    const auto signal = [](z64s i) {
        return 2 + std::cos(turn * 3 * z64f(i) / 64) - std::sin(turn * 15 * z64f(i) / 64);
    };
    const Items<z64f> values = makeValues(64, signal);
    for (const z32s records : {16, 1 << 30}) {
        ASSERT_EQ(RVOGeomFftLine_RunFFTForward(fft, line, records), 1);
        ASSERT_EQ(RVOGeomFftLine_RunFFTBackward(fft, line, records), 1);
        for (z64s i = 0; i < 64; ++i) EXPECT_NEAR(values[i], signal(i), 1e-12);
    }
}

TEST_F(FftLineTest, GivesTheFirstFourierCoefficientsAndTheirSignal) {
    std::vector<z64f> sine(5), cosine(5);
    EXPECT_NE(RVOGeomFftLine_RunFixLengthForward(fft, cosine.data(), sine.data(), cosine.data(), 5), 1);
    for (const z32s n : {64, 8192, 16384}) { // large ones don't fit into the cache and take another way
        std::vector<z64f> signal(static_cast<size_t>(n)), rebuilt(signal);
        for (z32s j = 0; j < n; ++j)
            signal[size_t(j)] = 2 + std::cos(turn * 3 * j / n) - 0.5 * std::sin(turn * 4 * j / n);
        ASSERT_EQ(RVOGeomFftLine_SetupWithFixLength(fft, n - 14, 0, 3), 1);
        ASSERT_EQ(RVOGeomFftLine_RunFixLengthForward(fft, signal.data(), sine.data(), cosine.data(), 5), 1);
        const z64f cosines[] = {2, 0, 0, 0.5, 0}, sines[] = {0, 0, 0, 0, 0.25};
        for (size_t f = 0; f < 5; ++f) {
            EXPECT_NEAR(cosine[f], cosines[f], 1e-12) << f;
            EXPECT_NEAR(sine[f], sines[f], 1e-12) << f;
        }
        ASSERT_EQ(RVOGeomFftLine_RunFixLengthBackward(fft, rebuilt.data(), sine.data(), cosine.data(), 5), 1);
        for (size_t j = 0; j < signal.size(); ++j) ASSERT_NEAR(rebuilt[j], signal[j], 1e-10);

        // With lambda 0 the low pass lets everything through.
        ASSERT_EQ(RVOGeomFftLine_RunFixLength_LowPass(fft, rebuilt.data()), 1);
        for (size_t j = 0; j < signal.size(); ++j) ASSERT_NEAR(rebuilt[j], signal[j], 1e-10);
    }
}

TEST_F(FftLineTest, FiltersOneCoordinateByTheTypeOfTheFilter) {
    // A wave of 8 periods on a constant. Bins count from either end, so its second bin has the weight of
    // bin 7.
    const auto gauss = [](z64f x) { return std::exp(-0.69314818 * x * x); };
    const struct {
        z32s type;
        z64f constant, bin7, bin8;
    } cases[] = {
        {0, 0, 1 - 1 / (1 + 0.875 * 0.875), 0.5},
        {1, 0, 1 - gauss(0.875), 1 - gauss(1)},
        {2, 0, 0, 1},
        {3, 1, gauss(0.875), gauss(1)},
        {4, 0.25, 0.25, 0.25},
        {7, 0, 1 - gauss(0.875), 1 - gauss(1)},
    };
    const auto wave = [](z64s i) { return std::sin(turn * 8 * z64f(i) / 256); };
    RVOGeomFftLine_SetFilterLambda(fft, 0.125);
    for (const auto& c : cases) {
        const Items<zPoint3d64f> points = makePoints(256, [&](z64s i) { return 3 + wave(i); });
        RVOGeomFftLine_SetFilterType(fft, c.type, 1);
        ASSERT_EQ(RVOGeomFftLine_RunFilter(fft, line, 2, 0), 1);
        for (z64s i = 0; i < 256; ++i) {
            ASSERT_NEAR(points[i].y, 3 * c.constant + (c.bin7 + c.bin8) / 2 * wave(i), 1e-9) << c.type;
            ASSERT_EQ(points[i].x, z64f(i));
            ASSERT_EQ(points[i].z, 0.25);
        }
    }
}

TEST_F(FftLineTest, ALineOfAnyLengthPassesAnOpenFilter) {
    RVOGeomFftLine_SetFilterType(fft, 3, 1);
    RVOGeomFftLine_SetFilterLambda(fft, 0);
    for (const z64f margin : {0.0, 0.1})
        for (const z64s count : {1, 2, 64, 100, 1000}) {
            const auto profile = [&](z64s i) { return 5 + std::cos(turn * z64f(i) / z64f(count)); };
            const Items<zPoint3d64f> points = makePoints(count, profile);
            ASSERT_EQ(RVOGeomFftLine_RunFilter(fft, line, 2, margin), 1);
            for (z64s i = 0; i < count; ++i)
                ASSERT_NEAR(points[i].y, profile(i), count < 64 ? 1e-12 : 0.01) << count;
        }
    line.reset();
    EXPECT_EQ(makeArray<zPoint3d64f>(line, 0), 1);
    EXPECT_EQ(RVOGeomFftLine_RunFilter(fft, line, 2, 0), 1);
}

TEST_F(FftLineTest, FindsTheDominantWave) {
    const auto wave = [](z64s i) {
        return 4 + std::sin(turn * z64f(i) / 16) + 0.2 * std::sin(turn * z64f(i) / 5);
    };
    for (const z32s resample : {0, 1}) {
        const Items<zPoint3d64f> points = makePoints(256, wave);
        z64f wavelength = 0;
        ASSERT_EQ(RVOGeomFftLine_DominantFilter(fft, line, &wavelength, 8, 64, resample), 1);
        EXPECT_NEAR(wavelength, 16, 0.6);
        for (z64s i = 16; i < 240; ++i) ASSERT_NEAR(points[i].y, std::sin(turn * z64f(i) / 16), 0.25) << i;
    }
    for (const z64f length : {20.3, 31.6, 47.1}) { // which don't fit into the line
        makePoints(1000, [=](z64s i) { return std::sin(turn * z64f(i) / length); });
        z64f wavelength = 0;
        ASSERT_EQ(RVOGeomFftLine_DominantFilter(fft, line, &wavelength, 8, 64, 1), 1);
        EXPECT_NEAR(wavelength, length, 0.003 * length);
    }
    makePoints(256, wave);
    z64f part = 0;
    ASSERT_EQ(RVOGeomFftLine_MaxFrequence(fft, line, &part), 1);
    EXPECT_NEAR(1 / part, 16, 0.5);

    // Without a wave in the window nothing is left.
    z64f wavelength = 1;
    ASSERT_EQ(RVOGeomFftLine_DominantFilter(fft, line, &wavelength, 64, 8, 0), 1);
    EXPECT_EQ(wavelength, 0);
    EXPECT_EQ(itemsOf<zPoint3d64f>(line)[100].y, 0);
    ASSERT_EQ(RVOGeomFftLine_MaxFrequence(fft, line, &part), 1);
    EXPECT_TRUE(std::isinf(part));
}

TEST_F(FftLineTest, IntegratesAWave) {
    const auto slope = [](z64s i) { return std::cos(turn * 3 * z64f(i) / 64); };
    const Items<zPoint3d64f> points = makePoints(64, slope);
    ASSERT_EQ(RVOGeomFftLine_RunIntegration(fft, line, 2), 1);
    const z64f amplitude = 2 * 64 / (turn * 3);
    for (z64s i = 0; i < 64; ++i)
        ASSERT_NEAR(points[i].y, amplitude * std::sin(turn * 3 * z64f(i) / 64), 0.01 * amplitude) << i;

    // Waves of two lengths at once.
    const auto phase = [](z64s i, z64f periods) { return turn * periods * z64f(i) / 1024; };
    const Items<zPoint3d64f> both =
        makePoints(1024, [&](z64s i) { return std::cos(phase(i, 3)) + std::cos(phase(i, 10)); });
    ASSERT_EQ(RVOGeomFftLine_RunIntegration(fft, line, 1), 1);
    for (z64s i = 0; i < 1024; ++i)
        ASSERT_NEAR(both[i].y, 1024 / turn * (std::sin(phase(i, 3)) / 3 + std::sin(phase(i, 10)) / 10), 0.5)
            << i;

    makePoints(64, [](z64s) { return 7.0; });
    ASSERT_EQ(RVOGeomFftLine_RunIntegration(fft, line, 2), 1);
    for (const zPoint3d64f& point : itemsOf<zPoint3d64f>(line)) EXPECT_NEAR(point.y, 0, 1e-12);
}
}
