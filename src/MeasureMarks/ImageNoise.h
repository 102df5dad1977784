// The noise of an image, whatever it shows.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Median.h"

#include <array>
#include <cstdlib>

// Its standard deviation in grey levels: the median of what is left of pixels without the planes through
// their neighbours.
inline z64f noiseOf(const Map<z8u>& image) {
    constexpr z64s step = 3;
    std::array<z64s, 2048> counts{};
    z64s pixels = 0;
    for (z64s y = 1; y < image.rows - 1; y += step)
        for (z64s x = 1; x < image.columns - 1; x += step) {
            const auto line = [&](z64s row) {
                return image.at(row, x - 1) - 2 * image.at(row, x) + image.at(row, x + 1);
            };
            ++counts[z64u(std::abs(line(y - 1) - 2 * line(y) + line(y + 1)))];
            ++pixels;
        }
    z64u median = 0;
    for (z64s below = counts[0]; 2 * below < pixels; below += counts[++median]) {
    }
    return z64f(median) / medianFromDeviation / 6;
}
