// Parabolas through some samples on each side of every one have less noise, and keep the peaks. Wide ones are
// best where a profile is smooth, and blunt its edges: Stein's estimate tells for each place how wrong they
// are, and the better they are, the more they count.
#include "ProfileGeometry/Roughness/SmoothedProfile.h"

#include <algorithm>
#include <cmath>

namespace {

// With `reach` samples on each side. None leave the heights as they are.
struct Parabolas {
    static constexpr z64s reaches[] = {0, 2, 3, 5, 8, 12, 20}, farthest = 20;

    explicit Parabolas(z64s reach) : reach(reach) {
        const z64f n = z64f(reach), all = (2 * n - 1) * (2 * n + 1) * (2 * n + 3) / 3;
        for (z64s k = 0; k <= reach; ++k) weights[k] = z32f((3 * n * n + 3 * n - 1 - 5 * z64f(k * k)) / all);
    }
    void run(const z32f* heights, z64s count, z32f* result) const {
        for (z64s i = reach; i < count - reach; ++i) result[i] = weights[0] * heights[i];
        for (z64s k = 1; k <= reach; ++k)
            for (z64s i = reach; i < count - reach; ++i)
                result[i] += weights[k] * (heights[i - k] + heights[i + k]);
    }

    z64s reach;
    z32f weights[farthest + 1] = {}; // the first one is the share of the noise's square that is left
};

}

zResult smoothNoise(const z32f* heights, z64s count, z64f& noise, Buffer<z32f>& result) {
    constexpr z64s around = 20, together = 8; // samples that an estimate is made from, and for
    const z64f square = noise * noise;
    TRY(result.allocate(count));
    std::copy_n(heights, count, result.data());
    if (!(square > 0)) return 1;
    const z64s places = (count + together - 1) / together;
    Buffer<z32f> smoothed, sums;
    Buffer<z64f> squares, weights, left;
    TRY(smoothed.allocate(count));
    TRY(sums.allocate(count));
    TRY(squares.allocate(count + 1));
    TRY(weights.allocate(places));
    TRY(left.allocate(places));
    for (const z64s reach : Parabolas::reaches) {
        const Parabolas parabolas(reach);
        parabolas.run(heights, count, smoothed.data());
        for (z64s i = 0; i < count; ++i) {
            const bool isSmoothed = i >= reach && i < count - reach;
            const z64f change = isSmoothed ? z64f(heights[i]) - smoothed[i] : 0;
            squares[i + 1] = squares[i] + change * change;
        }
        for (z64s place = 0; place < places; ++place) {
            const z64s begin = place * together, end = std::min(begin + together, count);
            if (begin < reach || end > count - reach) continue;
            const z64s first = std::max(begin - around, reach), last = std::min(end + around, count - reach);
            const z64f wrong =
                (squares[last] - squares[first]) / z64f(last - first) / square + 2 * parabolas.weights[0];
            const z64f weight = std::exp(-wrong * (2 * around + together) / 4);
            weights[place] += weight;
            for (z64s i = begin; i < end; ++i) sums[i] += z32f(weight) * smoothed[i];
            left[place] += weight * parabolas.weights[0];
        }
    }
    z64f mean = 0;
    for (z64s place = 0; place < places; ++place) mean += left[place] / weights[place] / z64f(places);
    for (z64s i = 0; i < count; ++i) result[i] = sums[i] / z32f(weights[i / together]);
    noise *= std::sqrt(mean);
    return 1;
}
