#include "VolumeGeometry/BowlFace.x.h"

#include "Filtering/RawHeights.h"
#include "Filtering/SurfaceFit.h"
#include "SurfaceGeometry/RvoSinglePlane.x.h"
#include "Utilities/PlaneFit.h"

#include <numeric>

namespace {

// What a face is bowed and twisted by: a polynomial of degree 2.
struct FaceForm {
    z64f terms[polynomialTerms] = {};
    z64f at(z64f x, z64f y) const {
        return terms[0] + x * (terms[1] + x * terms[3] + y * terms[4]) + y * (terms[2] + y * terms[5]);
    }
};

// The plane through a bowed face lies above or below it at the rim of a bowl. Takes the form of the face off
// all heights.
zResult straightenFace(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks,
                       z64f& deviation) {
    constexpr z32s rounds = 6;
    constexpr z64f beside = 5, outlier = 3;
    constexpr z64s enough = 200000; // pixels
    PixelGrid grid = centredGrid(heights.rows, heights.columns, 1, 1);
    grid.stepY = heights.count() / enough + 1;
    FaceForm form;
    z64f limit = beside * deviation;
    for (z32s round = 0; round < rounds; ++round) {
        SurfaceFit fit(2);
        TRY(fit.sumGrid(queue, grid, [&](z64s y, z64s first, z64s count, SampleBlock& block) {
            for (z64s i = 0; i < count; ++i) {
                const z64s x = first + i;
                block.values[0][i] = heights.at(y, x);
                block.weight[i] =
                    marks.at(y, x) && std::abs(heights.at(y, x) - form.at(grid.x(x), grid.y(y))) < limit;
            }
        }));
        if (!fit.solve(0, form.terms)) return 1;
        z64f squares = 0, count = 0;
        for (z64s y = 0; y < heights.rows; y += grid.stepY)
            for (z64s x = 0; x < heights.columns; ++x)
                if (const z64f distance = heights.at(y, x) - form.at(grid.x(x), grid.y(y));
                    marks.at(y, x) && std::abs(distance) < limit)
                    squares += distance * distance, ++count;
        deviation = std::sqrt(squares / std::max(count, 1.0));
        limit = std::max(outlier * deviation, 1.0);
    }
    return runInBands(queue, heights.rows, [&](z64s y) {
        for (z64s x = 0; x < heights.columns; ++x)
            heights.at(y, x) = roundHeight(heights.at(y, x) - form.at(grid.x(x), grid.y(y)));
    });
}

// Beside a shallow bowl the reference plane takes in some of its slope: it lies too low, and deviates. What
// stands above the face is noise alone, so that tells how far heights of the face spread around their most
// frequent one. `deviation`, in steps, becomes theirs, and heights count from the face.
zResult findFaceBeside(const Map<z32s>& heights, const Map<z16s>& marks, z64f& deviation) {
    constexpr z32s rounds = 4, bins = 160, window = 8;
    for (z32s round = 0; round < rounds && deviation > 1; ++round) {
        const z64f reach = 4 * deviation, width = 2 * reach / bins;
        z64s counts[bins] = {};
        for (z64s i = 0; i < heights.count(); ++i)
            if (marks.data[i] && std::abs(heights.data[i]) < reach)
                ++counts[std::min(toInt32((heights.data[i] + reach) / width), bins - 1)];
        const auto heightOf = [&](z64f bin) { return bin * width - reach; };
        z64s most = 0, first = 0;
        for (z64s i = 0; i + window <= bins; ++i) {
            const z64s sum = std::accumulate(counts + i, counts + i + window, z64s(0));
            if (sum > most) most = sum, first = i;
        }
        const z64f level = heightOf(z64f(first) + window / 2.0);
        z64f squares = 0, above = 0;
        for (z64s i = first + window / 2; i < bins; ++i) {
            const z64f off = heightOf(z64f(i) + 0.5) - level;
            squares += z64f(counts[i]) * off * off, above += z64f(counts[i]);
        }
        const z64f spread = std::sqrt(squares / std::max(above, 1.0));
        PlaneSums sums;
        FittedPlane face;
        for (z64s y = 0; y < heights.rows; ++y)
            for (z64s x = 0; x < heights.columns; ++x)
                if (marks.at(y, x) && std::abs(heights.at(y, x) - level) < 2 * spread)
                    sums.add({z64f(x), z64f(y), z64f(heights.at(y, x))});
        if (!(sums.count > 2) || !sums.solve({}, &face)) return 1;
        for (z64s y = 0; y < heights.rows; ++y)
            for (z64s x = 0; x < heights.columns; ++x)
                heights.at(y, x) = roundHeight(heights.at(y, x) - face.at(z64f(x), z64f(y)));
        deviation = spread;
    }
    return 1;
}

}

// Beside a shallow bowl its slope looks like the form of a bowed face.
zResult levelFace(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks, z64f& deviation) {
    constexpr z64f deep = 20;
    constexpr z64s fewest = 100; // pixels
    z64s below = 0;
    for (z64s i = 0; i < heights.count(); ++i) below += marks.data[i] && heights.data[i] < -deep * deviation;
    return below < fewest ? findFaceBeside(heights, marks, deviation)
                          : straightenFace(queue, heights, marks, deviation);
}

zResult findFaceAbove(const Map<z32s>& heights, const Map<z16s>& marks, z64f& deviation, bool& isFound) {
    constexpr z32s bins = 400, window = 8, rounds = 5;
    constexpr z64f clear = 20, outlier = 3;
    constexpr z64s fewest = 100; // pixels
    isFound = false;
    const z64f lowest = clear * deviation;
    z64f highest = 0;
    for (z64s i = 0; i < heights.count(); ++i)
        if (marks.data[i]) highest = std::max<z64f>(highest, heights.data[i]);
    if (highest <= lowest) return 1;
    z64s counts[bins] = {};
    const z64f width = (highest - lowest) / bins;
    for (z64s i = 0; i < heights.count(); ++i)
        if (marks.data[i] && heights.data[i] >= lowest)
            ++counts[std::min(toInt32((heights.data[i] - lowest) / width), bins - 1)];
    z64s most = 0, first = 0;
    for (z64s i = 0; i + window <= bins; ++i)
        if (const z64s sum = std::accumulate(counts + i, counts + i + window, z64s(0)); sum > most)
            most = sum, first = i;
    if (most < fewest) return 1;
    FittedPlane face{.centre = {0, 0, lowest + (z64f(first) + window / 2.0) * width}};
    z64f limit = window * width / 2 + 1, spread = 0;
    for (z32s round = 0; round < rounds; ++round) {
        PlaneSums sums;
        z64f squares = 0;
        for (z64s y = 0; y < heights.rows; ++y)
            for (z64s x = 0; x < heights.columns; ++x)
                if (const z64f off = heights.at(y, x) - face.at(z64f(x), z64f(y));
                    marks.at(y, x) && std::abs(off) < limit)
                    sums.add({z64f(x), z64f(y), z64f(heights.at(y, x))}), squares += off * off;
        if (sums.count < fewest || !sums.solve({}, &face)) return 1;
        spread = std::sqrt(squares / sums.count);
        limit = std::max(outlier * spread, 2.0);
    }
    isFound = true;
    deviation = std::max(spread, 0.5);
    for (z64s y = 0; y < heights.rows; ++y)
        for (z64s x = 0; x < heights.columns; ++x)
            heights.at(y, x) = roundHeight(heights.at(y, x) - face.at(z64f(x), z64f(y)));
    return 1;
}
