// Noise is what jumps from sample to sample, as no surface does that the samples are close enough for.
#pragma once

#include "Utilities/Median.h"

#include <cmath>

class TextureNoise {
public:
    // A row or column, whose samples are `step` apart.
    template <class Height> zResult add(const Height* heights, const z16s* mask, z64s count, z64s step = 1) {
        for (z64s i = 0, measured = 0; i < count; ++i) {
            measured = mask[i * step] ? measured + 1 : 0;
            if (measured < width) continue;
            z64f sum = 0;
            for (z64s k = 0; k < width; ++k) sum += z64f(weights[k]) * heights[(i - k) * step];
            TRY(sizes_.append(std::abs(sum)));
        }
        return 1;
    }
    z64s count() const { return sizes_.size(); }
    z64f deviation() {
        constexpr z64f squares = 198; // of the weights
        return medianOf(sizes_) * deviationFromMedian / std::sqrt(squares);
    }

private:
    // They leave nothing of smooth surfaces, nor of waves that are two samples long, which slopes don't see
    // either.
    static constexpr z64s weights[] = {1, -4, 4, 4, -10, 4, 4, -4, 1}, width = std::size(weights);

    Buffer<z64f> sizes_;
};
