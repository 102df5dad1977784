// The fast Fourier transform.
#pragma once

#include "Platform/Declare.h"

#include <cmath>

// cos and -sin of 2 pi i / n for the first half of a turn.
template <class T> void fillTwiddles(z64s n, T* cosine, T* sine) {
    constexpr z64f turn = 6.283185307179586;
    z64f angle = 0;
    for (z64s i = 0; i < n / 2; ++i, angle += turn / z64f(n)) {
        cosine[i] = T(std::cos(angle));
        sine[i] = T(-std::sin(angle));
    }
}

template <class T, z64s lanes, z64s stride> void reverseBits(T* real, T* imaginary, z64s n) {
    for (z64s i = 1, j = 0; i < n - 1; ++i) {
        z64s bit = n / 2;
        for (; bit <= j; bit /= 2) j -= bit;
        j += bit;
        if (i >= j) continue;
        std::swap_ranges(real + i * stride, real + i * stride + lanes, real + j * stride);
        std::swap_ranges(imaginary + i * stride, imaginary + i * stride + lanes, imaginary + j * stride);
    }
}

// Two stages at a time, of butterflies `half` and 2 * half apart, for the first `count` values of a transform
// of length n. That is half the way through memory.
template <class T, z64s lanes, z64s stride>
void butterflies(T* real, T* imaginary, z64s count, z64s half, z64s n, const T* cosine, const T* sine,
                 T direction) {
    const z64s apart = half * stride, step = n / (4 * half);
    for (z64s v = 0; v < half; ++v) {
        const T r1 = cosine[2 * v * step], i1 = direction * sine[2 * v * step];
        const T r2 = cosine[v * step], i2 = direction * sine[v * step];
        const T r3 = cosine[(v + half) * step], i3 = direction * sine[(v + half) * step];
        for (z64s a = v * stride; a < count * stride; a += 4 * apart) {
            T *re = real + a, *im = imaginary + a;
#pragma GCC ivdep
            for (z64s l = 0; l < lanes; ++l) {
                const z64s b = l + apart, c = b + apart, d = c + apart;
                const T br = re[b] * r1 - im[b] * i1, bi = re[b] * i1 + im[b] * r1;
                const T dr = re[d] * r1 - im[d] * i1, di = re[d] * i1 + im[d] * r1;
                const T ar = re[l] + br, ai = im[l] + bi, er = re[l] - br, ei = im[l] - bi;
                const T cr = re[c] + dr, ci = im[c] + di, fr = re[c] - dr, fi = im[c] - di;
                const T gr = cr * r2 - ci * i2, gi = cr * i2 + ci * r2;
                const T hr = fr * r3 - fi * i3, hi = fr * i3 + fi * r3;
                re[l] = ar + gr;
                im[l] = ai + gi;
                re[b] = er + hr;
                im[b] = ei + hi;
                re[c] = ar - gr;
                im[c] = ai - gi;
                re[d] = er - hr;
                im[d] = ei - hi;
            }
        }
    }
}

// Transforms `lanes` signals side by side in place, without any scaling. Value k of signal l lies at
// [k * stride + l]; n is a power of two, at least 2. Forward uses e^(-2 pi i f t / n).
template <class T, z64s lanes = 1, z64s stride = lanes>
void fourierTransform(T* real, T* imaginary, z64s n, const T* cosine, const T* sine, bool forward) {
    reverseBits<T, lanes, stride>(real, imaginary, n);
    const T direction = forward ? T(1) : T(-1);
    z64s half = 1;
    if (__builtin_ctzll(z64u(n)) % 2 == 1) { // an odd number of stages: one alone, without factors
        for (z64s a = 0; a < n * stride; a += 2 * stride)
#pragma GCC ivdep
            for (z64s l = a; l < a + lanes; ++l) {
                const T r = real[l + stride], i = imaginary[l + stride];
                real[l + stride] = real[l] - r;
                imaginary[l + stride] = imaginary[l] - i;
                real[l] += r;
                imaginary[l] += i;
            }
        half = 2;
    }
    // Blocks that stay in the first cache go through as many stages as they can.
    constexpr z64s cached = 16384 / (stride * sizeof(T));
    z64s block = half;
    while (block < n && 4 * block <= cached) block *= 4;
    for (z64s first = 0; first < n; first += block)
        for (z64s h = half; h < block; h *= 4)
            butterflies<T, lanes, stride>(real + first * stride, imaginary + first * stride, block, h, n,
                                          cosine, sine, direction);
    for (z64s h = block; h < n; h *= 4)
        butterflies<T, lanes, stride>(real, imaginary, n, h, n, cosine, sine, direction);
}

// Transforms sixteen lines of a map at once, for example the columns from `real` on: value k of line l lies
// at [k * step + l * lineStep]. `work` holds 32 n numbers.
template <class T>
void transformLines(T* real, T* imaginary, z64s n, z64s step, z64s lineStep, T* work, const T* cosine,
                    const T* sine, bool forward) {
    constexpr z64s lanes = 16;
    T *const re = work, *const im = work + lanes * n;
    for (z64s k = 0; k < n; ++k)
        for (z64s l = 0; l < lanes; ++l) {
            re[k * lanes + l] = real[k * step + l * lineStep];
            im[k * lanes + l] = imaginary[k * step + l * lineStep];
        }
    fourierTransform<T, lanes>(re, im, n, cosine, sine, forward);
    for (z64s k = 0; k < n; ++k)
        for (z64s l = 0; l < lanes; ++l) {
            real[k * step + l * lineStep] = re[k * lanes + l];
            imaginary[k * step + l * lineStep] = im[k * lanes + l];
        }
}
