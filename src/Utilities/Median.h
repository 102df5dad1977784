#pragma once

#include "Platform/Class.h"

#include <algorithm>

// Of an even number of values, the upper one of the two in the middle; 0 without any. Moves the values.
template <class T> T medianOf(Buffer<T>& values) {
    if (values.empty()) return 0;
    T* const middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}
