// At each sample a polynomial is fitted to those around it, with Gaussian weights. All its sums are filters
// with kernels g(o) o^k. Then samples lose weight by their distance from the line, and everything is done
// again.
#include "ProfileGeometry/Roughness/RobustFilter.h"

#include "ProfileGeometry/Roughness/LineFilter.h"
#include "Utilities/Median.h"

#include <numbers>

namespace {

// A fit of order n needs the weighted sums of x^0 to x^2n, and of height times x^0 to x^n: 5 and 3
// for a parabola.
constexpr z32s highestOrder = 2, moments = 2 * highestOrder + 1, products = highestOrder + 1;
constexpr z64s lanes = LineFilter<z64f>::lanes;

struct Kernels {
    LineFilter<z64f> of[moments];
    z64s reach;

    zResult make(z64s length, z64f cutOff, z32s order) {
        // At an offset of one cut-off, the Gaussian is down to about 0.0000007 for orders 0 and 1,
        // and to 0.003 for order 2, so little is lost by ending there.
        reach = z64s(cutOff) + 5;
        // So that half of a wave as long as the cut-off passes; 0.7309 does that for parabolas.
        const z64f width = (order < 2 ? std::numbers::pi / std::sqrt(std::numbers::ln2)
                                      : std::sqrt(std::numbers::pi) / 0.7309) /
                           cutOff;
        for (z32s k = 0; k <= 2 * order; ++k) {
            TRY(of[k].make(length, reach));
            of[k].setKernel([&](z64s offset) {
                // Offsets are scaled to -1 to 1, so that high powers don't dwarf the low ones in
                // the determinants. The value at 0 doesn't depend on this scale.
                const z64f x = z64f(offset) / z64f(reach);
                return std::exp(-width * width * z64f(offset * offset)) * std::pow(x, k);
            });
        }
        return 1;
    }
};

// The value at 0 of the polynomial with these sums.
z64f valueAt0(z32s order, const z64f* m, const z64f* p) {
    // Where no weight is within reach, the line is 0.
    if (order == 0) return m[0] > 0 ? p[0] / m[0] : 0;
    if (order == 1) {
        const z64f determinant = m[0] * m[2] - m[1] * m[1];
        // The determinant nears 0 when the weight rests on one sample, which fixes no slope. One
        // of weight 1 at x = 0.5 gives 1 * 0.25 - 0.5 * 0.5 = 0, and the weighted mean is taken
        // instead.
        return determinant > 1e-12 * m[0] * m[2] ? (m[2] * p[0] - m[1] * p[1]) / determinant
                                                 : valueAt0(0, m, p);
    }
    // Cofactors of the first row of the symmetric 3 x 3 matrix of moments. Over the determinant
    // they give the constant term, which is all that is needed at 0.
    const z64f a = m[2] * m[4] - m[3] * m[3], b = m[2] * m[3] - m[1] * m[4], c = m[1] * m[3] - m[2] * m[2];
    const z64f determinant = m[0] * a + m[1] * b + m[2] * c;
    return determinant > 1e-12 * m[0] * m[2] * m[4] ? (a * p[0] + b * p[1] + c * p[2]) / determinant
                                                    : valueAt0(1, m, p);
}

}

zResult filterRobustly(RvoJobQueue* queue, Map<z32f> profiles, z64f cutOff, z32s order, SurfaceEnds ends) {
    constexpr z32s mostRounds = 20;
    constexpr z64f farthest = 4.4478; // medians of the distance, at which the weight becomes 0: 3 deviations
    // Also true for NaN; the profiles then stay as they are.
    if (!(cutOff > 0)) return 1;
    Kernels kernels;
    TRY(kernels.make(profiles.columns, limitCutOff(cutOff, profiles.columns), order));
    const z64s count = profiles.columns, reach = kernels.reach, size = kernels.of[0].extendedSize();
    // One unit of work is a group of rows filtered side by side: with 4 lanes, 10 rows make 3
    // groups, the last with 2 rows in use.
    return runInBands(queue, (profiles.rows + lanes - 1) / lanes, [&](z64s begin, z64s end) -> zResult {
        Buffer<z64f> weights, heights, sums, work, line;
        for (Buffer<z64f>* buffer : {&weights, &heights}) TRY(buffer->allocate(size));
        TRY(sums.allocate((moments + products) * count * lanes));
        TRY(work.allocate(kernels.of[0].workSize()));
        TRY(line.allocate(count * lanes));
        Buffer<z64f> distances;
        TRY(distances.allocate(count));
        for (z64s first = begin * lanes; first < std::min(end * lanes, profiles.rows); first += lanes) {
            const z64s used = std::min(lanes, profiles.rows - first);
            // Sample i of lane l is at i * lanes + l; the room before it takes the extension.
            z64f *const weight = weights.data() + reach * lanes, *const height =
                                                                     heights.data() + reach * lanes;
            std::fill_n(weight, count * lanes, 1.0);
            z64f limits[lanes] = {};
            // Lanes share each pass, so all go on until none has a limit that still moves.
            for (z32s round = 0, open = 1; open > 0 && round <= mostRounds; ++round) {
                // Read anew in each round, as the product with the weights below overwrites the
                // heights.
                for (z64s i = 0; i < count; ++i)
                    for (z64s l = 0; l < lanes; ++l)
                        height[i * lanes + l] = l < used ? profiles.at(first + l, i) : 0;
                extendLines(height, count, reach, lanes, ends);
                // Mirrored weights stay between 0 and 1, however the heights are extended.
                extendLines(weight, count, reach, lanes,
                            ends == SurfaceEnds::Nothing ? SurfaceEnds::Nothing : SurfaceEnds::Mirror);
                // Has to follow both extensions, so that the added samples are weighted too.
                for (z64s i = 0; i < size; ++i) heights[i] *= weights[i];
                for (z32s k = 0; k <= 2 * order; ++k)
                    kernels.of[k].run(weights.data(), &sums[k * count * lanes], work.data());
                for (z32s k = 0; k <= order; ++k)
                    kernels.of[k].run(heights.data(), &sums[(moments + k) * count * lanes], work.data());
                for (z64s i = 0; i < count * lanes; ++i) {
                    z64f m[moments], p[products];
                    for (z32s k = 0; k < moments; ++k) m[k] = sums[k * count * lanes + i];
                    for (z32s k = 0; k < products; ++k) p[k] = sums[(moments + k) * count * lanes + i];
                    line[i] = valueAt0(order, m, p);
                }
                open = 0;
                for (z64s l = 0; l < used; ++l) {
                    for (z64s i = 0; i < count; ++i)
                        distances[i] = std::abs(line[i * lanes + l] - profiles.at(first + l, i));
                    const z64f limit = farthest * medianOf(distances);
                    // Relative to the limit: one of 2 may still move by 0.00002. A limit of 0 in
                    // the first round counts as settled.
                    open += std::abs(limit - limits[l]) > 1e-5 * limit;
                    limits[l] = limit;
                    for (z64s i = 0; i < count; ++i) {
                        const z64f distance = std::abs(line[i * lanes + l] - profiles.at(first + l, i));
                        // When more than half the samples lie exactly on the line, the limit is 0:
                        // those keep weight 1 without dividing 0 by 0, and the others get 0.
                        const z64f share = distance > 0 ? distance / limit : 0;
                        // Falls smoothly from 1 on the line to 0 at the limit: halfway it is 0.75
                        // * 0.75 = 0.5625.
                        weight[i * lanes + l] = share < 1 ? (1 - share * share) * (1 - share * share) : 0;
                    }
                }
            }
            // Stored only after the last round, since each round measures distances from the
            // original heights.
            for (z64s i = 0; i < count; ++i)
                for (z64s l = 0; l < used; ++l) profiles.at(first + l, i) = z32f(line[i * lanes + l]);
        }
        return 1;
    });
}
