#pragma once

#include "Platform/Class.h"

#include <algorithm>
#include <iterator>

// The value that this share of them lies below; 0 without any. Moves the values.
template <class Iterator> std::iter_value_t<Iterator> quantileOf(Iterator begin, Iterator end, z64f share) {
    if (begin == end) return 0;
    const Iterator place = begin + std::min(z64s(share * z64f(end - begin)), z64s(end - begin) - 1);
    std::nth_element(begin, place, end);
    return *place;
}
template <class T> T quantileOf(Buffer<T>& values, z64f share) {
    return quantileOf(values.begin(), values.end(), share);
}

// Of an even number of values, the upper one of the two in the middle.
template <class Iterator> std::iter_value_t<Iterator> medianOf(Iterator begin, Iterator end) {
    return quantileOf(begin, end, 0.5);
}
template <class T> T medianOf(Buffer<T>& values) { return quantileOf(values, 0.5); }

// Of normal noise: its deviation, x the median distance from the middle; and that median, x the deviation.
inline constexpr z64f deviationFromMedian = 1.4826, medianFromDeviation = 0.6745;
