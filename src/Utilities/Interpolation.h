// Interpolation between neighbouring samples.
#pragma once

// The parabola through a, b and c, the values at -1, 0 and 1, at t.
template <class T> T parabola(T a, T b, T c, T t) { return b + (((c + a) / 2 - b) * t + (c - a) / 2) * t; }
