#include "SurfaceGeometry/Patterns/LineSpectrum.h"

#include "Utilities/Geometry/AngleTable.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Signals/Fourier.h"

zResult LineSpectrum::make(z64s n) {
    if (n < lanes || (n & (n - 1)) != 0) return zFailure_BadArgument;
    n_ = n;
    for (Buffer<z32f>* map : {&real_, &imaginary_, &waveReal_, &waveImaginary_}) TRY(map->allocate(n * n));
    TRY(work_.allocate(2 * lanes * n));
    TRY(cosine_.allocate(n / 2));
    TRY(sine_.allocate(n / 2));
    fillTwiddles(n, cosine_.data(), sine_.data());
    return 1;
}

// Nothing is scaled.
void LineSpectrum::transform(z32f* real, z32f* imaginary, bool forward) {
    const auto transformAll = [&](z64s step, z64s lineStep) {
        for (z64s first = 0; first < n_ * lineStep; first += lanes * lineStep)
            transformLines(real + first, imaginary + first, n_, step, lineStep, work_.data(), cosine_.data(),
                           sine_.data(), forward);
    };
    transformAll(n_, 1);
    transformAll(1, n_);
}

// Calls work(index, bin x, bin y, frequency x, frequency y, squared radius) for the spectrum's values in the
// band.
template <class Work> void LineSpectrum::onBand(const LineBand& band, Work&& work) const {
    for (z64s row = 0; row < n_; ++row) {
        const z64s binY = binOf(row);
        const z64f y = z64f(binY) * band.stepY;
        for (z64s column = 0; column < n_; ++column) {
            const z64s binX = binOf(column);
            const z64f x = z64f(binX) * band.stepX, squaredRadius = x * x + y * y;
            if (band.holds(squaredRadius)) work(row * n_ + column, binX, binY, x, y, squaredRadius);
        }
    }
}

// The directions with the most power. High frequencies count more, since there are fewer lines that show
// them.
void LineSpectrum::findDirections(const LineBand& band, z32s families) {
    constexpr z32s bins = 360, rounds = 40;
    z64f sums[bins] = {}, smoothed[bins];
    onBand(band, [&](z64s i, z64s, z64s, z64f x, z64f y, z64f squaredRadius) {
        if (y < 0 || (y == 0 && x < 0)) return; // the other half is the same
        const z32s bin = std::min(z32s(turnsOf(z32f(y), z32f(x)) * bins), bins / 2 - 1);
        sums[bin] += power(i) * std::sqrt(std::sqrt(squaredRadius));
    });
    std::copy_n(sums, bins / 2, sums + bins / 2);
    for (z32s round = 0; round < rounds; ++round) {
        for (z32s b = 0; b < bins; ++b)
            smoothed[b] = (sums[(b + bins - 1) % bins] + sums[b] + sums[(b + 1) % bins]) / 3;
        std::copy_n(smoothed, bins, sums);
    }

    const auto angleOf = [&](z32s b) {
        const z64f angle =
            b + 0.5 + RvoGeomCommon_MaxPosition3(sums[(b + bins - 1) % bins], sums[b], sums[b + 1]);
        return angle > 135 ? angle - 180 : angle;
    };
    z32s first = 0, second = -1;
    for (z32s b = 1; b < bins / 2; ++b)
        if (sums[b] > sums[first]) first = b;
    for (z32s b = 0; b < bins / 2; ++b) {
        const z32s apart = std::abs(b - first);
        if (apart > 50 && apart < 130 && (second < 0 || sums[b] > sums[second])) second = b;
    }
    count_ = families;
    z64f angles[] = {angleOf(first), angleOf(second)};
    if (families > 1) {
        if (angles[0] > angles[1]) std::swap(angles[0], angles[1]);
        if (angles[0] < -22.5) {
            angles[0] += 180;
            std::swap(angles[0], angles[1]);
        }
    }
    for (z32s f = 0; f < families; ++f) {
        const z64f angle = angles[f] * radiansPerDegree;
        families_[f] = {angles[f], std::cos(angle), std::sin(angle)};
    }
}

std::pair<z32s, z64f> LineSpectrum::fitOf(z64f x, z64f y, z64f squaredRadius) const {
    constexpr z64f leastCosine = 0.75; // 41 degrees: leaves out the diagonals between two families
    const auto along = [&](const Family& family) { return x * family.x + y * family.y; };
    const z64f a = along(families_[0]), b = count_ > 1 ? along(families_[1]) : 0;
    const bool isFirst = std::abs(a) > std::abs(b);
    const z64f cosine = (isFirst ? a : b) / std::sqrt(squaredRadius);
    return {cosine < leastCosine ? -1 : isFirst ? 0 : 1, cosine};
}

void LineSpectrum::findPeaks(const LineBand& band) {
    onBand(band, [&](z64s i, z64s binX, z64s binY, z64f x, z64f y, z64f squaredRadius) {
        const z32s f = fitOf(x, y, squaredRadius).first;
        if (f < 0) return;
        const z64f value = power(i) * std::exp(-9 * squaredRadius / (band.highest * band.highest));
        if (value <= families_[f].highest) return;
        families_[f].highest = value;
        families_[f].peakX = z64f(binX);
        families_[f].peakY = z64f(binY);
    });
    for (z32s f = 0; f < count_; ++f) preferFundamental(band, families_[f]);
}

// Thin lines have strong harmonics, and a fundamental between two bins may look weaker.
void LineSpectrum::preferFundamental(const LineBand& band, Family& family) const {
    const auto powerAround = [&](z64f x, z64f y) {
        z64f sum = 0;
        for (const z64s dy : {-1, 0, 1})
            for (const z64s dx : {-1, 0, 1})
                sum += power(((z64s(std::lround(y)) + dy) & (n_ - 1)) * n_ +
                             ((z64s(std::lround(x)) + dx) & (n_ - 1)));
        return sum;
    };
    const auto stepDown = [&] {
        const z64f x = family.peakX, y = family.peakY, least = powerAround(x, y) / 4;
        for (const z64f harmonic : {2, 3, 5, 7}) {
            const z64f lowerX = std::round(x / harmonic), lowerY = std::round(y / harmonic);
            const z64f fx = lowerX * band.stepX, fy = lowerY * band.stepY;
            if (!band.holds(fx * fx + fy * fy) || std::hypot(lowerX, lowerY) >= std::hypot(x, y) ||
                powerAround(lowerX, lowerY) <= least)
                continue;
            family.peakX = lowerX;
            family.peakY = lowerY;
            return true;
        }
        return false;
    };
    while (stepDown()) {
    }
}

void LineSpectrum::findPhase(const LineBand& band, z32s f, z32f* phases) {
    const Family& family = families_[f];
    const auto power4 = [](z64f v) { return v * v * v * v; };
    const z64f size = (family.peakX * family.peakX + family.peakY * family.peakY) / 2;
    std::fill(waveReal_.begin(), waveReal_.end(), 0.0f);
    std::fill(waveImaginary_.begin(), waveImaginary_.end(), 0.0f);
    onBand(band, [&](z64s i, z64s binX, z64s binY, z64f x, z64f y, z64f squaredRadius) {
        const auto [side, cosine] = fitOf(x, y, squaredRadius);
        if (side != f || std::max(std::abs(binX), std::abs(binY)) > n_ / 3) return;
        const z64f dx = z64f(binX) - family.peakX, dy = z64f(binY) - family.peakY;
        const z64f distance = count_ > 1 ? power4(size / (size + dx * dx + dy * dy)) : 1;
        const z32f weight = z32f(power4(power4(cosine * cosine)) * distance);
        waveReal_[i] = weight * real_[i];
        waveImaginary_[i] = weight * imaginary_[i];
    });
    transform(waveReal_.data(), waveImaginary_.data(), false);
    for (z64s i = 0; i < n_ * n_; ++i) {
        const z32f turns = turnsOf(waveImaginary_[i], waveReal_[i]);
        phases[i] = 360 * (turns > 0.5f ? turns - 1 : turns);
    }
}

void LineSpectrum::findPhases(const z32f* image, const LineBand& band, z32s families, z32f* first,
                              z32f* second) {
    std::copy_n(image, n_ * n_, real_.begin());
    std::fill(imaginary_.begin(), imaginary_.end(), 0.0f);
    transform(real_.data(), imaginary_.data(), true);
    findDirections(band, families);
    findPeaks(band);
    findPhase(band, 0, first);
    if (families > 1) findPhase(band, 1, second);
}

z64f LineSpectrum::longestPeriod(const LineBand& band) const {
    z64f lowest = z64f(n_);
    for (z32s f = 0; f < count_; ++f)
        lowest =
            std::min(lowest, std::hypot(families_[f].peakX * band.stepX, families_[f].peakY * band.stepY));
    return z64f(n_) / std::max(lowest, 1.0);
}
