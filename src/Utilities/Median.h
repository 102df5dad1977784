#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <iterator>

// Of an even number of values, the upper one of the two in the middle; 0 without any. Moves the values.
template <class Iterator> std::iter_value_t<Iterator> medianOf(Iterator begin, Iterator end) {
    if (begin == end) return 0;
    const Iterator middle = begin + (end - begin) / 2;
    std::nth_element(begin, middle, end);
    return *middle;
}
template <class T> T medianOf(Buffer<T>& values) { return medianOf(values.begin(), values.end()); }

// Of normal noise: its deviation, x the median distance from the middle; and that median, x the deviation.
inline constexpr z64f deviationFromMedian = 1.4826, medianFromDeviation = 0.6745;
