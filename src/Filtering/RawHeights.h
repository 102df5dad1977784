// Heights of maps in raw units, and whether maps fit each other.
#pragma once

#include "Platform/Class.h"

#include <cmath>

// A height in raw units, halves rounded away from zero. Without branches, so that loops are vectorised.
inline z32s roundHeight(z64f height) {
    const z64f rounded = height + std::copysign(0.5, height);
    const z64f limited = rounded < 2147483647.0 ? rounded : 2147483647.0;
    return z32s(limited > -2147483648.0 ? limited : -2147483648.0);
}
inline z32s lowered(z32s height, z32s by) { return z32s(z32u(height) - z32u(by)); } // may wrap around

template <class A, class B> bool haveSameSize(const Map<A>& a, const Map<B>& b) {
    return a.rows == b.rows && a.columns == b.columns;
}
template <class T> bool hasSizeOf(const Map<T>& mask, const zArray2* array) {
    return mask && mask.rows == zArray_Length(array, 0) && mask.columns == zArray_Length(array, 1);
}
