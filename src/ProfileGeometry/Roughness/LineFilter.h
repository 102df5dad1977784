// Filters lines side by side by their spectra, a block at a time.
//
//     LineFilter<z32f> filter;
//     TRY(filter.make(length, reach));      // the kernel reaches so many samples to either side
//     filter.setGaussian(cutOff);           // or setKernel([](z64s offset) { ... })
//     filter.run(lines, result, work);
//
// Sample i of line l stands at [i * lanes + l] of the result, and `reach` samples further in `lines`, which
// go on beyond both ends.
#pragma once

#include "Platform/Class.h"
#include "Platform/WideLoops.h"
#include "Utilities/Signals/Fourier.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

template <class T> class LineFilter {
public:
    static constexpr z64s lanes = 64 / sizeof(T);

    zResult make(z64s length, z64s reach) {
        length_ = length;
        reach_ = reach;
        z64f least = std::numeric_limits<z64f>::max();
        for (z64s n = 32; n == 32 || n / 2 < length + 2 * reach; n *= 2) {
            const z64s used = n - 2 * reach;
            const z64f cost = used > 0 ? z64f((length - 1) / used + 1) * n * std::bit_width(z64u(n)) : least;
            if (cost >= least) continue;
            least = cost;
            n_ = n;
        }
        for (Buffer<T>* table : {&cosine_, &sine_}) TRY(table->allocate(n_ / 2));
        for (Buffer<T>* table : {&real_, &imaginary_}) TRY(table->allocate(n_));
        fillTwiddles(n_, cosine_.data(), sine_.data());
        return 1;
    }

    // Halves waves as long as the cut-off.
    void setGaussian(z64f cutOff) {
        for (z64s f = 0; f < n_; ++f) {
            const z64f waves = cutOff * z64f(std::min(f, n_ - f)) / z64f(n_);
            real_[f] = T(std::exp2(-waves * waves) / z64f(n_));
            imaginary_[f] = 0;
        }
    }
    // Result i is the sum of kernel(o) times sample i + o.
    template <class Kernel> void setKernel(Kernel&& kernel) {
        std::fill(real_.begin(), real_.end(), T(0));
        std::fill(imaginary_.begin(), imaginary_.end(), T(0));
        for (z64s o = -reach_; o <= reach_; ++o) real_[(n_ - o) % n_] = T(kernel(o) / z64f(n_));
        fourierTransform<T>(real_.data(), imaginary_.data(), n_, cosine_.data(), sine_.data(), true);
    }

    z64s workSize() const { return n_ * lanes; }
    z64s extendedSize() const { return (length_ + 2 * reach_) * lanes; }

    // Half of the lines are the real parts of complex ones, the other half the imaginary parts.
    void run(const T* lines, T* result, T* work) const {
        constexpr z64s half = lanes / 2;
        const z64s total = length_ + 2 * reach_, used = n_ - 2 * reach_;
        for (z64s first = 0; first < length_; first += used) {
            const z64s given = std::min(n_, total - first), wanted = std::min(used, length_ - first);
            std::copy_n(lines + first * lanes, given * lanes, work);
            std::fill(work + given * lanes, work + n_ * lanes, T(0));
            fourierTransform<T, half, lanes>(work, work + half, n_, cosine_.data(), sine_.data(), true);
            multiply(work);
            fourierTransform<T, half, lanes>(work, work + half, n_, cosine_.data(), sine_.data(), false);
            std::copy_n(work + reach_ * lanes, wanted * lanes, result + first * lanes);
        }
    }

private:
    void multiply(T* work) const {
        constexpr z64s half = lanes / 2;
        for (z64s f = 0; f < n_; ++f) {
            T* const bin = work + f * lanes;
            const T r = real_[f], i = imaginary_[f];
#pragma GCC ivdep
            for (z64s l = 0; l < half; ++l) {
                const T re = bin[l], im = bin[l + half];
                bin[l] = re * r - im * i;
                bin[l + half] = re * i + im * r;
            }
        }
    }

    z64s length_ = 0, reach_ = 0, n_ = 0;
    Buffer<T> cosine_, sine_, real_, imaginary_;
};
