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
            for (Differences* const differences : {&shortest_, &others_}) {
                const z64s width = differences->width;
                if (measured < width) continue;
                z64f sum = 0;
                for (z64s k = 0; k < width; ++k)
                    sum += z64f(differences->weights[k]) * heights[(i - k) * step];
                TRY(differences->sizes.append(std::abs(sum)));
            }
        }
        return 1;
    }
    z64s count() const { return others_.sizes.size(); }
    z64f deviation() {
        const z64f other = others_.deviation(); // may be the only one between gaps
        return shortest_.sizes.empty() ? other : std::min(shortest_.deviation(), other);
    }

private:
    struct Differences {
        z64s width;
        z64f squares; // of the weights
        z32s weights[13];
        Buffer<z64f> sizes;

        z64f deviation() { return medianOf(sizes) * deviationFromMedian / std::sqrt(squares); }
    };
    // The twelfth differences: hardly any texture has waves of two samples. Where samples take turns, such as
    // those of two lasers, others tell more: they leave nothing of such waves, nor of smooth surfaces.
    Differences shortest_ = {
        13, 2704156, {1, -12, 66, -220, 495, -792, 924, -792, 495, -220, 66, -12, 1}, {}};
    Differences others_ = {9, 198, {1, -4, 4, 4, -10, 4, 4, -4, 1}, {}};
};
