// Interpolation between neighbouring samples.
#pragma once

#include "Platform/zBase.h"

// The straight line from a at 0 to b at 1, at t.
template <class T> T between(T a, T b, T t) { return a + (b - a) * t; }

// The parabola through a, b and c, the values at -1, 0 and 1, at t.
template <class T> T parabola(T a, T b, T c, T t) { return b + (((c + a) / 2 - b) * t + (c - a) / 2) * t; }

// Parabolas through 3 x 3 samples, first along the rows, then first along the columns: the mean of the two.
// From one sample to the next there are `step` values, from row to row `rowStep`.
template <z64s step = 1, class T> z32f biquadratic(const T* centre, z64s rowStep, z32f fx, z32f fy) {
    const auto at = [&](z64s y, z64s x) { return z32f(centre[y * rowStep + x * step]); };
    const auto row = [&](z64s y) { return parabola(at(y, -1), at(y, 0), at(y, 1), fx); };
    const auto column = [&](z64s x) { return parabola(at(-1, x), at(0, x), at(1, x), fy); };
    return (parabola(row(-1), row(0), row(1), fy) + parabola(column(-1), column(0), column(1), fx)) / 2;
}
