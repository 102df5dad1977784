// The slopes of the smooth surface, and which pixels tell the waves.
#include "SurfaceGeometry/Vibration.x.h"

#include "Platform/Numbers.h"
#include "Utilities/Median.h"
#include "Utilities/RvoGeomCommon.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

// ---- slopes

namespace {

// Steep slopes are edges, not waves: they are damped, and beyond the limit the pixel is an outlier.
void limitSlope(z32s& slope, z16s& mark) {
    constexpr z32s steep = slopeScale / 30, limit = 2 * steep, gentle = steep / 2;
    if (slope > limit || slope < -limit) {
        slope = 0;
        mark = outlierMark;
    } else if (slope > gentle)
        slope = slope * (limit - slope) / (limit - gentle);
    else if (slope < -gentle)
        slope = slope * (limit + slope) / (limit - gentle);
}

// The slope along an axis whose pixels lie `stride` apart, from four neighbours at either side. At the map's
// border there are fewer.
zResult findSlopes(const Vibration& run, z64s stride, z64f spacing, Buffer<z32s>& slopes) {
    // Exact on a straight line.
    constexpr z32f factors[] = {0.3356f, 0.2645f, -0.161f, 0.0296f};
    constexpr z64s reach = 4;
    const z32f unit = z32f(slopeScale * run.scale.z / spacing);
    z32f scaled[reach];
    for (z64s j = 0; j < reach; ++j) scaled[j] = factors[j] * unit;
    const auto difference = [&](z64s a, z64s b) { return z32f(z64s(run.smoothed[b]) - run.smoothed[a]); };

    TRY(zMemSet(slopes.data(), 0, z64u(slopes.size()) * sizeof(z32s)));
    const VibrationBox& box = run.box;
    const z64s columns = run.heights.columns, length = stride == 1 ? columns : run.heights.rows;
    return runInBands(run.queue, box.y0, box.y1, [&](z64s y) {
        for (z64s x = box.x0; x < box.x1; ++x) {
            const z64s i = y * columns + x, at = stride == 1 ? x : y;
            if (run.mask.data[i] < validMark) continue;
            z32f slope = 0;
            if (at >= reach && at < length - reach)
                for (z64s j = 1; j <= reach; ++j)
                    slope += difference(i - j * stride, i + j * stride) * scaled[j - 1];
            else {
                const z64s before = std::min<z64s>(at, 1), after = std::min<z64s>(length - 1 - at, 1);
                slope = difference(i - before * stride, i + after * stride) * unit / z32f(before + after);
            }
            slopes[i] = toInt32(slope);
            limitSlope(slopes[i], run.mask.data[i]);
        }
    });
}

}

zResult findSlopes(Vibration& run) {
    TRY(findSlopes(run, 1, run.scale.x, run.slopeX));
    return findSlopes(run, run.heights.columns, run.scale.y, run.slopeY);
}

// ---- outliers

namespace {

struct Limits {
    z64s low = 0, high = 0;

    bool holds(z64s value) const { return value >= low && value <= high; }
};
struct Range : Limits {
    std::atomic<z64s> sum = 0, squares = 0;

    zResult close(z64s count) {
        return RvoGeomCommon_CalculateRange64s(&low, &high, sum, squares, z32s(count), 2.5);
    }
};

// What the slopes of each line of pixels may be, for lines from `first` on. Near the ends of the data the
// smoothed heights follow the waves: there a line is judged by its own slopes.
zResult limitLines(const Vibration& run, const Buffer<z32s>& slopes, const Limits& overall, bool areRows,
                   Buffer<Limits>& limits) {
    constexpr z64s smoothed = 2 * smoothingRadius, enough = 10;
    const VibrationBox &box = run.box, &data = run.data;
    const z64s columns = run.heights.columns;
    const z64s first = areRows ? data.y0 : data.x0, last = areRows ? data.y1 : data.x1;
    const z64s begin = areRows ? box.x0 : box.y0, end = areRows ? box.x1 : box.y1;
    TRY(limits.allocate(areRows ? run.heights.rows : columns));
    std::fill(limits.begin(), limits.end(), overall);
    Buffer<z64s> values;
    for (z64s line = first; line < std::min(last + 1, limits.size()); ++line) {
        if (line >= first + smoothed && line <= last - smoothed) continue;
        values.clear();
        for (z64s j = begin; j < end; ++j) {
            const z64s i = areRows ? line * columns + j : j * columns + line;
            if (run.isMeasured(run.mask.data[i])) TRY(values.append(slopes[i]));
        }
        if (values.size() < enough) continue;
        const z64s middle = medianOf(values);
        for (z64s& value : values) value = std::abs(value - middle);
        const z64s reach = std::max(4 * medianOf(values), (overall.high - overall.low) / 2);
        limits[line] = {middle - reach, middle + reach};
    }
    return 1;
}

}

zResult rejectOutliers(Vibration& run) {
    const VibrationBox& box = run.box;
    z32s* values[] = {run.residual.data, run.slopeX.data(), run.slopeY.data()};
    Range ranges[3];
    std::atomic<z64s> count = 0;
    const z16s lowest = run.regionOnly || run.regionStatistics ? regionMark : validMark;
    TRY(runInBands(run.queue, box.y0, box.y1, [&](z64s y) {
        z64s rowCount = 0, sums[3] = {}, squares[3] = {};
        const z64s row = y * run.heights.columns;
        for (z64s i = row + box.x0; i < row + box.x1; ++i) {
            const z64s used = run.mask.data[i] >= lowest && run.mask.data[i] < outlierMark;
            rowCount += used;
            for (z32s k = 0; k < 3; ++k) {
                sums[k] += values[k][i] * used;
                squares[k] += z64s(values[k][i]) * values[k][i] * used;
            }
        }
        count += rowCount;
        for (z32s k = 0; k < 3; ++k) {
            ranges[k].sum += sums[k];
            ranges[k].squares += squares[k];
        }
    }));
    if (count == 0) return 1;
    for (Range& range : ranges) TRY(range.close(count));
    Buffer<Limits> limitsX, limitsY;
    TRY(limitLines(run, run.slopeX, ranges[1], false, limitsX));
    TRY(limitLines(run, run.slopeY, ranges[2], true, limitsY));
    return runInBands(run.queue, box.y0, box.y1, [&](z64s y) {
        const z64s row = y * run.heights.columns;
        for (z64s x = box.x0; x < box.x1; ++x) {
            const z64s i = row + x;
            z16s& mark = run.mask.data[i];
            const bool inside = ranges[0].holds(values[0][i]) && limitsX[x].holds(values[1][i]) &&
                                limitsY[y].holds(values[2][i]);
            if (mark >= run.lowestMark() && mark < outlierMark && !inside) mark = outlierMark;
            if (mark == outlierMark) values[0][i] = values[1][i] = values[2][i] = 0;
        }
    });
}
