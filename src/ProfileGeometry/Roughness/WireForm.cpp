#include "ProfileGeometry/Roughness/WireForm.h"

#include "Utilities/BandSums.h"
#include "Utilities/NormalEquations.h"

#include <cmath>

namespace {

// z = f . (1, x, y, x^2, xy, y^2, xz, yz, z^2), where z counts from the mean height.
constexpr z32s termCount = 9;

struct Quadric {
    z64f f[termCount];

    // The equation's error by its gradient: the distance, for points near the surface.
    z64f distance(z64f x, z64f y, z64f z) const {
        const z64f error = z - f[0] - f[1] * x - f[2] * y - f[3] * x * x - f[4] * x * y - f[5] * y * y -
                           (f[6] * x + f[7] * y + f[8] * z) * z;
        return error / std::hypot(f[1] + 2 * f[3] * x + f[4] * y + f[6] * z,
                                  f[2] + f[4] * x + 2 * f[5] * y + f[7] * z,
                                  1 - f[6] * x - f[7] * y - 2 * f[8] * z);
    }
};

struct MeanSum {
    z64f sum = 0, count = 0;
    void operator+=(const MeanSum& other) {
        sum += other.sum;
        count += other.count;
    }
};

}

zResult unrollWire(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const PixelGrid& grid,
                   z64f step, Map<z32f> distances) {
    MeanSum mean;
    TRY(sumInBands(queue, heights.rows, mean, [&](z64s begin, z64s end, MeanSum& sums) {
        for (z64s i = begin * heights.columns; i < end * heights.columns; ++i)
            if (mask.data[i]) sums += {z64f(heights.data[i]), 1};
    }));
    const z64f level = mean.count > 0 ? mean.sum / mean.count : 0;
    const auto heightAt = [&](z64s row, z64s column) { return (heights.at(row, column) - level) * step; };

    LinearFit<termCount> fit;
    TRY(sumInBands(queue, heights.rows, fit, [&](z64s begin, z64s end, LinearFit<termCount>& sums) {
        for (z64s row = begin; row < end; ++row)
            for (z64s column = 0; column < heights.columns; ++column) {
                if (!mask.at(row, column)) continue;
                const z64f x = grid.x(column), y = grid.y(row), z = heightAt(row, column);
                sums.add({1, x, y, x * x, x * y, y * y, x * z, y * z, z * z}, z);
            }
    }));
    Quadric form;
    fit.solve(form.f); // what flat parts don't determine stays 0
    return runInBands(queue, heights.rows, [&](z64s row) {
        for (z64s column = 0; column < heights.columns; ++column)
            distances.at(row, column) =
                mask.at(row, column)
                    ? z32f(form.distance(grid.x(column), grid.y(row), heightAt(row, column)) / step)
                    : 0;
    });
}
