#include "Utilities/Signals/RVOGeomFftLine.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/Interpolation.h"
#include "Utilities/Maps/RvoGeomCommon.h"
#include "Utilities/Signals/Fourier.h"

#include <algorithm>
#include <limits>

struct RVOGeomFftLine : zObject {
    zArray1* line = nullptr; // the last one, not owned
    z64s width = 0;          // n, the length of the transform
    Owned<zArray1> real, imaginary;
    Buffer<z64f> cosine, sine;
    Buffer<z64f> weights; // of the bins, for filter type 4
    Buffer<z64f> input;   // of an integration
    z32s type = 1;
    z64f lambda = 5;
    z32s component = 2;
    z64f marginRatio = 0;
    z64s margin = 0; // samples that the line was extended by at either end
};
DEFINE_CLASS(RVOGeomFftLine)

namespace {

constexpr z64f halving = 0.69314818; // exp(-halving) is one half
constexpr z64f turn = 6.283185307179586;

// The arrays for a line of this length, all zero.
zResult prepare(RVOGeomFftLine* fft, z64s length) {
    const z64s width = RvoGeomCommon_FFTWidth(z32u(std::clamp<z64s>(length, 0, 65536)));
    if (width != fft->width) {
        fft->width = 0;
        TRY(makeArray<z64f>(fft->real, width));
        TRY(makeArray<z64f>(fft->imaginary, width));
        TRY(fft->cosine.allocate(width / 2));
        TRY(fft->sine.allocate(width / 2));
        TRY(fft->weights.allocate(width / 2));
        fillTwiddles(width, fft->cosine.data(), fft->sine.data());
        fft->width = width;
    }
    TRY(zArray1_Zero(fft->real));
    TRY(zArray1_Zero(fft->imaginary));
    return zMemSet(fft->weights.data(), 0, z64u(width / 2) * sizeof(z64f));
}

// The spectrum's values. A filter treats bin f and bin n - 1 - f alike.
struct Spectrum {
    explicit Spectrum(const RVOGeomFftLine* fft)
        : real(itemsOf<z64f>(fft->real).data),
          imaginary(itemsOf<z64f>(fft->imaginary).data),
          width(fft->width) {}

    void scale(z64f factor) const {
        for (z64s i = 0; i < width; ++i) {
            real[i] *= factor;
            imaginary[i] *= factor;
        }
    }
    void weigh(z64s bin, z64f weight) const {
        const z64f used = weight > 0 ? std::min(weight, 1.0) : 0; // 0 also for what is no number
        for (const z64s f : {bin, width - 1 - bin}) {
            real[f] *= used;
            imaginary[f] *= used;
        }
    }
    z64f size(z64s bin) const { return std::hypot(real[bin], imaginary[bin]); }

    z64f *real, *imaginary;
    z64s width;
};

void transformUnscaled(const RVOGeomFftLine* fft, bool forward) {
    const Spectrum values(fft);
    fourierTransform<z64f>(values.real, values.imaginary, fft->width, fft->cosine.data(), fft->sine.data(),
                           forward);
}

// Forward and backward give the values again.
void transform(const RVOGeomFftLine* fft, bool forward) {
    transformUnscaled(fft, forward);
    Spectrum(fft).scale(1 / std::sqrt(z64f(fft->width)));
}

z64f weightOf(const RVOGeomFftLine* fft, z64s bin, z64f x) {
    switch (fft->type) {
    case 0:
        return 1 - 1 / (1 + x * x);
    case 2:
        return x * x < 1 ? 0 : 1;
    case 3:
        return std::exp(-halving * x * x);
    case 4:
        return fft->weights[bin];
    default:
        return 1 - std::exp(-halving * x * x);
    }
}

void applyFilter(const RVOGeomFftLine* fft) {
    const Spectrum spectrum(fft);
    z64f x = 0;
    for (z64s f = 0; f < fft->width / 2; ++f, x += fft->lambda) spectrum.weigh(f, weightOf(fft, f, x));
}

// ---- lines of points

// One coordinate of the points.
struct Coordinates {
    Coordinates(const zArray1* line, z32s component) {
        const Items<zPoint3d64f> points = itemsOf<zPoint3d64f>(line);
        count = points.count;
        if (count > 0) first = component == 1 ? &points[0].x : component == 3 ? &points[0].z : &points[0].y;
    }
    z64f& operator[](z64s i) const { return first[3 * i]; }

    z64f* first = nullptr;
    z64s count = 0;
};

// Spreads the line, with its margins, over the n samples of the transform.
void loadResampled(RVOGeomFftLine* fft) {
    const Coordinates line(fft->line, fft->component);
    const z64f margin = z64f(line.count) * fft->marginRatio;
    fft->margin = roundInt32(margin);
    const z64f step = z64f(line.count + 2 * fft->margin - 1) / z64f(fft->width - 1);
    z64f* real = Spectrum(fft).real;
    z64f position = -z64f(fft->margin);
    for (z64s i = 0; i < fft->width; ++i, position += step) {
        const z64s j = toInt64(position);
        real[i] = j > 0 && j < line.count - 1
                      ? parabola(line[j - 1], line[j], line[j + 1], position - z64f(j))
                      : line[std::clamp<z64s>(j, 0, line.count - 1)];
    }
}

void storeResampled(const RVOGeomFftLine* fft) {
    const Coordinates line(fft->line, fft->component);
    const z64f* real = Spectrum(fft).real;
    const z64s span = line.count + 2 * fft->margin - 1;
    if (span == 0) {
        line[0] = real[0];
        return;
    }
    const z64f step = z64f(fft->width - 1) / z64f(span);
    z64f position = z64f(fft->margin) * step;
    for (z64s i = 0; i < line.count; ++i, position += step) {
        const z64s j = toInt64(position);
        if (j < 1 || j >= fft->width - 1) {
            line[i] = real[std::clamp<z64s>(j, 0, fft->width - 1)];
            continue;
        }
        line[i] = parabola(real[j - 1], real[j], real[j + 1], position - z64f(j));
    }
}

// The line in the middle of the n samples, with zeros around it.
template <class Move> void moveCentred(const RVOGeomFftLine* fft, Move&& move) {
    const Coordinates line(fft->line, 2);
    const z64s first = (fft->width - line.count) / 2;
    for (z64s j = std::max<z64s>(-first, 0); j < line.count && j + first < fft->width; ++j)
        move(Spectrum(fft).real[j + first], line[j]);
}

void takeWeights(RVOGeomFftLine* fft) {
    const Coordinates z(fft->line, 3);
    for (z64s f = 0; f < std::min(fft->width / 2, z.count); ++f) fft->weights[f] = z[f];
}

// The position of the strongest bin f with low < f < high; 0 without one. A wave between two bins shows in
// both: the nearer it is to one, the more.
z64f strongestBin(const RVOGeomFftLine* fft, z64f low, z64f high) {
    const Spectrum spectrum(fft);
    z64f best = 0;
    z64s peak = 0;
    for (z64s f = 2; f < fft->width / 2; ++f)
        if (z64f(f) > low && z64f(f) < high && spectrum.size(f) > best) {
            best = spectrum.size(f);
            peak = f;
        }
    if (peak == 0) return 0;
    const z64f before = spectrum.size(peak - 1), after = spectrum.size(peak + 1);
    return z64f(peak) + (after > before ? after / (best + after) : -before / (best + before));
}

// ---- integration

void integrateSpectrum(const RVOGeomFftLine* fft) {
    const Spectrum spectrum(fft);
    for (z64s f = 0; f < fft->width; ++f) {
        const bool isLong = f < 2 || f == fft->width - 1; // longer than the line
        const z64f factor =
            isLong ? 0 : z64f(fft->width) / turn / z64f(f < fft->width / 2 ? f : f - fft->width);
        const z64f real = spectrum.real[f];
        spectrum.real[f] = factor * spectrum.imaginary[f];
        spectrum.imaginary[f] = -factor * real;
    }
}

// The slope of nine samples, exact on a straight line.
constexpr z64f slopeFactors[] = {0.3356, 0.2645, -0.161, 0.0296};

struct Spread {
    z64f mean, deviation;
};
Spread spreadOf(const z64f* values, z64s count) {
    z64f sum = 0, squares = 0;
    for (z64s i = 0; i < count; ++i) {
        sum += values[i];
        squares += values[i] * values[i];
    }
    const z64f mean = sum / z64f(count);
    return {mean, std::sqrt(std::abs(squares / z64f(count) - mean * mean))};
}

bool isPoints(const zArray1* line) { return itemsOf<zPoint3d64f>(line).count > 0; }

}

zResult RVOGeomFftLine_Construct(RVOGeomFftLine** fft, zAlloc* allocator) {
    return construct(fft, allocator);
}

DEFINE_GETTER(RVOGeomFftLine, CosArray, zArray1*, real);
DEFINE_GETTER(RVOGeomFftLine, SinArray, zArray1*, imaginary);

// ---- lines of z64f

zResult RVOGeomFftLine_RunFFTForward(RVOGeomFftLine* fft, zArray1* line, z32s records) {
    CHECK(fft);
    const Items<z64f> values = itemsOf<z64f>(line);
    TRY(prepare(fft, values.count));
    fft->line = line;
    const Spectrum spectrum(fft);
    const z64s last = fft->width - 1;
    std::copy_n(values.data, std::min(values.count, fft->width), spectrum.real);
    transform(fft, true);
    std::fill(values.begin(), values.end(), 0.0);
    for (z64s r = 0; r < std::min<z64s>({records, fft->width / 2, values.count / 4}); ++r) {
        values[4 * r] = spectrum.real[r];
        values[4 * r + 1] = spectrum.imaginary[r];
        values[4 * r + 2] = spectrum.real[last - r];
        values[4 * r + 3] = spectrum.imaginary[last - r];
    }
    return 1;
}

zResult RVOGeomFftLine_RunFFTBackward(RVOGeomFftLine* fft, zArray1* line, z32s records) {
    CHECK(fft);
    const Items<z64f> values = itemsOf<z64f>(line);
    TRY(prepare(fft, values.count));
    fft->line = line;
    const Spectrum spectrum(fft);
    const z64s last = fft->width - 1;
    for (z64s r = 0; r < std::min<z64s>({records, fft->width / 2, values.count / 4}); ++r) {
        spectrum.real[r] = values[4 * r];
        spectrum.imaginary[r] = values[4 * r + 1];
        spectrum.real[last - r] = values[4 * r + 2];
        spectrum.imaginary[last - r] = values[4 * r + 3];
    }
    transform(fft, false);
    std::copy_n(spectrum.real, std::min(values.count, fft->width), values.data);
    return 1;
}

// ---- signals of a fixed length

zResult RVOGeomFftLine_SetupWithFixLength(RVOGeomFftLine* fft, z32s length, z32s lambda, z32s type) {
    CHECK(fft);
    fft->lambda = lambda;
    fft->type = type;
    return prepare(fft, length);
}

zResult RVOGeomFftLine_RunFixLength_FFT(RVOGeomFftLine* fft, zArray2* table) {
    CHECK(fft);
    const Map<z64f> rows = mapOf<z64f>(table);
    if (fft->width == 0 || rows.rows < 3 || rows.columns < fft->width) return zFailure_BadArgument;
    const Spectrum spectrum(fft);
    std::copy_n(rows.row(0), fft->width, spectrum.real);
    std::fill_n(spectrum.imaginary, fft->width, 0.0);
    transform(fft, true);
    std::copy_n(spectrum.real, fft->width, rows.row(1));
    std::copy_n(spectrum.imaginary, fft->width, rows.row(2));
    return 1;
}

zResult RVOGeomFftLine_RunFixLength_LowPass(RVOGeomFftLine* fft, z64f* signal) {
    CHECK(fft);
    if (fft->width == 0 || !signal) return zFailure_BadArgument;
    const Spectrum spectrum(fft);
    std::copy_n(signal, fft->width, spectrum.real);
    std::fill_n(spectrum.imaginary, fft->width, 0.0);
    transform(fft, true);
    applyFilter(fft);
    transform(fft, false);
    std::copy_n(spectrum.real, fft->width, signal);
    return 1;
}

zResult RVOGeomFftLine_RunFixLengthForward(RVOGeomFftLine* fft, const z64f* signal, z64f* sine, z64f* cosine,
                                           z32s count) {
    CHECK(fft);
    if (fft->width == 0 || count > fft->width) return zFailure_BadArgument;
    const Spectrum spectrum(fft);
    std::copy_n(signal, fft->width, spectrum.real);
    std::fill_n(spectrum.imaginary, fft->width, 0.0);
    transformUnscaled(fft, true);
    for (z32s f = 0; f < count; ++f) {
        cosine[f] = spectrum.real[f] / z64f(fft->width);
        sine[f] = spectrum.imaginary[f] / z64f(fft->width);
    }
    return 1;
}

zResult RVOGeomFftLine_RunFixLengthBackward(RVOGeomFftLine* fft, z64f* signal, const z64f* sine,
                                            const z64f* cosine, z32s count) {
    CHECK(fft);
    if (fft->width == 0 || count > std::max<z64s>(fft->width / 2, 1)) return zFailure_BadArgument;
    const Spectrum spectrum(fft);
    std::fill_n(spectrum.real, fft->width, 0.0);
    std::fill_n(spectrum.imaginary, fft->width, 0.0);
    for (z32s f = 0; f < count; ++f) {
        spectrum.real[f] = cosine[f];
        spectrum.imaginary[f] = sine[f];
        if (f == 0) continue;
        spectrum.real[fft->width - f] = cosine[f];
        spectrum.imaginary[fft->width - f] = -sine[f];
    }
    transformUnscaled(fft, false);
    std::copy_n(spectrum.real, fft->width, signal);
    return 1;
}

// ---- lines of points

zResult RVOGeomFftLine_SetFilterType(RVOGeomFftLine* fft, z32s type, z32s) {
    CHECK(fft);
    fft->type = type;
    return 1;
}

DEFINE_SETTER(RVOGeomFftLine, FilterLambda, z64f, lambda);

zResult RVOGeomFftLine_RunFilter(RVOGeomFftLine* fft, zArray1* line, z32s component, z64f marginRatio) {
    CHECK(fft);
    if (line) fft->line = line;
    fft->component = component;
    fft->marginRatio = marginRatio;
    if (!isPoints(fft->line)) return 1;
    TRY(prepare(fft, zArray_Count(fft->line)));
    if (fft->type == 4) takeWeights(fft);
    loadResampled(fft);
    transform(fft, true);
    applyFilter(fft);
    transform(fft, false);
    storeResampled(fft);
    return 1;
}

zResult RVOGeomFftLine_DominantFilter(RVOGeomFftLine* fft, zArray1* line, z64f* wavelength, z64f shortest,
                                      z64f longest, z32s resample) {
    CHECK(fft);
    if (!wavelength) return zFailure_BadArgument;
    *wavelength = 0;
    if (!isPoints(line)) return 1;
    fft->line = line;
    const z64s count = zArray_Count(line);
    TRY(prepare(fft, count));
    if (resample)
        loadResampled(fft);
    else
        moveCentred(fft, [](z64f& sample, const z64f& point) { sample = point; });
    transform(fft, true);

    // The length of the transform in point spacings.
    const z64f length =
        resample ? z64f(fft->width) * z64f(count - 1) / z64f(fft->width - 1) : z64f(fft->width);
    const z64f peak = strongestBin(fft, std::max(length / longest, 2.0),
                                   std::min(length / shortest, z64f(fft->width / 2 - 2)));
    if (peak > 0) *wavelength = length / peak;
    const Spectrum spectrum(fft);
    for (z64s f = 0; f < fft->width / 2; ++f) {
        const z64f low = std::exp(-halving * (z64f(f) / peak) * (z64f(f) / peak));
        spectrum.weigh(f, 4 * low * (1 - low));
    }
    transform(fft, false);
    if (resample)
        storeResampled(fft);
    else
        moveCentred(fft, [](const z64f& sample, z64f& point) { point = sample; });
    return 1;
}

zResult RVOGeomFftLine_MaxFrequence(RVOGeomFftLine* fft, zArray1* line, z64f* wavelength) {
    CHECK(fft);
    if (!wavelength) return zFailure_BadArgument;
    *wavelength = std::numeric_limits<z64f>::infinity();
    if (!isPoints(line)) return 1;
    fft->line = line;
    TRY(prepare(fft, zArray_Count(line)));
    loadResampled(fft);
    transform(fft, true);
    *wavelength = 1 / strongestBin(fft, 2, z64f(fft->width / 2 - 2));
    return 1;
}

zResult RVOGeomFftLine_RunIntegration(RVOGeomFftLine* fft, zArray1* line, z64f scale) {
    CHECK(fft);
    if (!isPoints(line)) return 1;
    fft->line = line;
    TRY(prepare(fft, zArray_Count(line)));
    TRY(fft->input.allocate(fft->width));
    loadResampled(fft);
    std::copy_n(Spectrum(fft).real, fft->width, fft->input.data());
    transform(fft, true);
    integrateSpectrum(fft);
    transform(fft, false);
    TRY(RVOGeomFftLine_CorrectOutput(fft, scale));
    storeResampled(fft);
    return 1;
}

zResult RVOGeomFftLine_CorrectOutput(RVOGeomFftLine* fft, z64f scale) {
    CHECK(fft);
    const z64s n = fft->width;
    if (n == 0 || fft->input.size() != n || !isPoints(fft->line)) return zFailure_BadArgument;
    const z64s reach = n / 20; // of the lag search
    if (reach == 0) return 1;

    const Spectrum spectrum(fft);
    Buffer<z64f> integral, slope, shifted, distances;
    TRY(integral.allocate(n));
    TRY(slope.allocate(n));
    TRY(shifted.allocate(n + 2 * reach));
    TRY(distances.allocate(2 * reach));
    for (z64s i = 0; i < n; ++i) integral[i] = spectrum.real[i] + spectrum.imaginary[i];

    // The spreads are taken where the slope exists, without the last such sample.
    const z64f perPoint = z64f(n) / z64f(zArray_Count(fft->line));
    for (z64s i = 4; i < n - 5; ++i)
        for (z64s j = 1; j <= 4; ++j)
            slope[i] += slopeFactors[j - 1] * perPoint * (integral[i + j] - integral[i - j]);
    const Spread wanted = spreadOf(fft->input.data() + 4, n - 9), found = spreadOf(slope.data() + 4, n - 9);
    const z64f gain = found.deviation > 0 ? wanted.deviation / found.deviation : 1;
    for (z64f& value : slope) value = (value - found.mean) * gain;

    // distances[s]: how far the slope is from the input shifted by s - reach samples.
    const z64s firstLag = -reach;
    for (z64s i = 0; i < shifted.size(); ++i) shifted[i] = fft->input[(i + firstLag + n) % n] - wanted.mean;
    for (z64s i = 4; i < n - 4; ++i)
        for (z64s s = 0; s < 2 * reach; ++s) distances[s] += std::abs(slope[i] - shifted[i + s]);
    const z64s best = std::min_element(distances.begin(), distances.end()) - distances.begin();
    for (z64s i = 0; i < n; ++i) spectrum.real[i] = integral[(i - firstLag - best + n) % n] * gain * scale;
    return 1;
}
