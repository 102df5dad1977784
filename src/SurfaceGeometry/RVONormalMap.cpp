// Slopes come from the heights up to 4 pixels away on both sides:
//     slope = sum over n = 1 ... 4 of c[n] (h[+n] - h[-n])
// with c[1] + 2 c[2] + 3 c[3] + 4 c[4] = 1/2, so that a plane gets its own slope. Noise is damped across that
// direction: by a mean of 9 slopes, or of those among them that exist.
//
// Everything is computed in whole numbers, with weights that are as large as the scales allow.
#include "SurfaceGeometry/RVONormalMap.h"

#include "Filtering/MapChannel.h"
#include "Filtering/MapRegion.h"
#include "Filtering/RawHeights.h"
#include "Filtering/RvoAverageMap.h"
#include "Platform/Accessors.h"
#include "Platform/Class.h"

#include <atomic>
#include <cmath>
#include <limits>
#include <numbers>

struct RvoNormalMap : zObject {
    RvoNormalMap& all() { return *this; } // for accessors

    RvoJobQueue* queue = nullptr;
    zArray2* mask = nullptr;
    z16s maskValue = 0;
    MapRegion range;
    z32s smoothWidth = -1;
    bool checkValid = false;
    z16s maxShift = 10;
    z16u unit = 1024; // a slope of 1, and the length of a normal
    z16s contourThreshold = 100;
    z32s angleSmoothWidth = 3;
    z32s directions = 360;
    z32s contourMaxValue = 1024;
};
DEFINE_CLASS(RvoNormalMap)

namespace {

constexpr zResult badScale = zFailure_NoInput;
constexpr z32s reach = 4; // pixels that a slope looks to either side
constexpr z32s steepest = 10;
constexpr z16s noSlope = std::numeric_limits<z16s>::min();

struct Weights {
    z32s of[reach]; // for the distances 1 to 4
    z32s shift;     // of the weighted sum
    z32s limit;
};

// ---- kernels for one row. `step` leads to the next pixel along the direction of the slope or of the mean.

void findSlopes(const z32s* heights, z64s step, Weights weights, z64s width, z16s* slopes) {
    const z32u w1 = weights.of[0], w2 = weights.of[1], w3 = weights.of[2], w4 = weights.of[3];
    const auto rise = [=](z64s x, z64s n) {
        return z32u(heights[x + n * step]) - z32u(heights[x - n * step]); // wraps rather than overflows
    };
    for (z64s x = 0; x < width; ++x) {
        const z32s sum = z32s(w1 * rise(x, 1) + w2 * rise(x, 2) + w3 * rise(x, 3) + w4 * rise(x, 4));
        const z32s slope = sum >> weights.shift;
        slopes[x] = z16s(std::clamp(slope, -weights.limit, weights.limit));
    }
}

void averageSlopes(const z16s* slopes, z64s step, z64s width, z16s* means) {
    for (z64s x = 0; x < width; ++x) {
        z32s sum = 0, count = 0;
        for (z64s n = -reach; n <= reach; ++n) {
            const z32s slope = slopes[x + n * step];
            sum += slope == noSlope ? 0 : slope;
            count += slope != noSlope;
        }
        means[x] = z16s(z32f(sum) / z32f(std::max(count, 1)));
    }
}

// Puts `none` where pixels aren't valid or have an invalid one within `window` pixels in their row.
void clearInvalid(const z16s* mask, z16s lowestValid, z64s window, z64s width, z16s none, z16s* slopes) {
    for (z64s n = -window; n <= window; ++n)
        for (z64s x = 0; x < width; ++x) slopes[x] = mask[x + n] >= lowestValid ? slopes[x] : none;
}

// Puts the slope itself in the place of the mean where a pixel above or below isn't valid.
void keepNearInvalid(const z16s* mask, z64s stride, z16s lowestValid, z64s width, const z16s* slopes,
                     z16s* means) {
    for (z64s n = -reach; n <= reach; ++n)
        for (z64s x = 0; x < width; ++x)
            means[x] = mask[x + n * stride] >= lowestValid ? means[x]
                       : slopes[x] == noSlope              ? z16s(0)
                                                           : slopes[x];
}

// ---- a run

z32s chosenWidth(z32s wanted, z64s pixels) {
    if (wanted >= 0) return wanted;
    return -std::max(wanted, -3) * std::max(toInt32(std::sqrt(z64f(pixels)) * 4 / 1000), 4);
}

// Slopes need 4 pixels around the rectangle.
MapRegion insideOf(const MapRegion& wanted, z32s rows, z32s columns) {
    const MapRegion most{reach, reach, columns - reach, rows - reach};
    if (wanted.width() < 4 || wanted.height() < 4) return most;
    return {std::max(wanted.x0, most.x0), std::max(wanted.y0, most.y0), std::min(wanted.x1, most.x1),
            std::min(wanted.y1, most.y1)};
}

Weights weightsFor(z16u unit, const zPoint3d64f& scale, z64f spacing) {
    constexpr z32f factors[reach] = {0.3356F, 0.2645F, -0.1610F, 0.0296F};
    Weights weights{.shift = 0, .limit = steepest * unit};
    for (z32s ratio = toInt32(std::max(scale.x, scale.y) / scale.z); ratio > 2; ratio /= 2) ++weights.shift;
    for (z32s n = 0; n < reach; ++n)
        weights.of[n] = toInt32(factors[n] * unit * z32f(1 << weights.shift) * scale.z / spacing);
    return weights;
}

// The components of a row, each for itself.
struct Row {
    z16s *x, *y, *z;
    z64s width;
};

class Run {
public:
    zResult prepare(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap, const zPoint3d64f& scale) {
        const Map<z32s> given = mapOf<z32s>(heightMap);
        output_ = mapOf<zPoint3d16s>(normalMap);
        const Map<z16s> mask = mapOf<z16s>(map->mask);
        if (!haveSameSize(output_, given) || (map->mask && !haveSameSize(mask, given)))
            return zFailure_BadArgument;
        queue_ = map->queue;
        const MapRegion range = insideOf(map->range, z32s(given.rows), z32s(given.columns));
        if (range.width() <= 0 || range.height() <= 0) return 1;

        range_ = range;
        window_ = map->mask && map->checkValid;
        TRY(allValid_.allocate(given.columns));
        mask_ = map->mask ? mask.data : allValid_.data();
        maskStride_ = map->mask ? mask.columns : 0;
        lowestValid_ = map->mask ? map->maskValue : z16s(0);
        alongX_ = weightsFor(map->unit, scale, scale.x);
        alongY_ = weightsFor(map->unit, scale, scale.y);
        smooth_ = map->smoothWidth > 0;
        heights_ = given;
        return smooth_ ? smooth(map) : 1;
    }

    // Calls convert(row) with the slopes of each row as x and y. What it makes of them goes into the map.
    template <class Convert> zResult run(Convert&& convert) {
        const z64s width = range_.width();
        if (smooth_) {
            TRY(slopesX_.allocate(heights_.count()));
            TRY(slopesY_.allocate(heights_.count()));
            TRY(runInBands(queue_, 0, heights_.rows, [&](z64s begin, z64s end) -> zResult {
                std::fill(&slopesX_[begin * heights_.columns], slopesX_.data() + end * heights_.columns,
                          noSlope);
                std::fill(&slopesY_[begin * heights_.columns], slopesY_.data() + end * heights_.columns,
                          noSlope);
                for (z64s y = std::max<z64s>(begin, range_.y0); y < std::min<z64s>(end, range_.y1); ++y)
                    findRow(y, at(slopesX_, y), at(slopesY_, y), noSlope);
                return 1;
            }));
        }
        return runInBands(queue_, 0, output_.rows, [&](z64s begin, z64s end) -> zResult {
            Buffer<z16s> x, y, z;
            TRY(x.allocate(width));
            TRY(y.allocate(width));
            TRY(z.allocate(width));
            const Row row{x.data(), y.data(), z.data(), width};
            for (z64s line = begin; line < end; ++line) {
                std::fill_n(output_.row(line), output_.columns, zPoint3d16s{});
                if (line < range_.y0 || line >= range_.y1) continue;
                if (smooth_)
                    averageRow(line, row);
                else
                    findRow(line, row.x, row.y, 0);
                convert(row);
                write(line, row);
            }
            return 1;
        });
    }

private:
    zResult smooth(RvoNormalMap* map) {
        const Map<z32s> given = heights_;
        TRY(makeMap<z32s>(smoothed_, given.rows, given.columns));
        heights_ = mapOf<z32s>(smoothed_);
        TRY(runInBands(queue_, 0, given.rows, [&](z64s begin, z64s end) -> zResult {
            std::copy(given.row(begin), given.row(end), heights_.row(begin));
            return 1;
        }));
        Owned<RvoAverageMap> filter;
        TRY(RvoAverageMap_Construct(filter.out(), nullptr));
        TRY(RvoAverageMap_SetRange(filter, range_.x0, range_.y0, range_.x1, range_.y1));
        TRY(RvoAverageMap_SetJobQueue(filter, queue_));
        if (map->mask) TRY(RvoAverageMap_SetMaskMap(filter, map->mask, map->maskValue));
        TRY(RvoAverageMap_SetFillInvalid(filter, 1)); // slopes look at pixels beside them, valid or not
        return RvoAverageMap_Run(filter, smoothed_, map->smoothWidth, map->smoothWidth, heightMode);
    }

    z16s* at(Buffer<z16s>& slopes, z64s y) const { return &slopes[y * heights_.columns + range_.x0]; }
    const z16s* maskAt(z64s y) const { return mask_ + y * maskStride_ + range_.x0; }

    void findRow(z64s y, z16s* slopesX, z16s* slopesY, z16s none) const {
        const z64s width = range_.width();
        const z32s* heights = &heights_.at(y, range_.x0);
        findSlopes(heights, 1, alongX_, width, slopesX);
        findSlopes(heights, heights_.columns, alongY_, width, slopesY);
        clearInvalid(maskAt(y), lowestValid_, window_ ? reach : 0, width, none, slopesX);
        clearInvalid(maskAt(y), lowestValid_, 0, width, none, slopesY);
    }

    void averageRow(z64s y, const Row& row) {
        averageSlopes(at(slopesX_, y), heights_.columns, row.width, row.x);
        averageSlopes(at(slopesY_, y), 1, row.width, row.y);
        clearInvalid(maskAt(y), lowestValid_, 0, row.width, 0, row.x);
        clearInvalid(maskAt(y), lowestValid_, 0, row.width, 0, row.y);
        if (window_) keepNearInvalid(maskAt(y), maskStride_, lowestValid_, row.width, at(slopesX_, y), row.x);
    }

    void write(z64s y, const Row& row) const {
        zPoint3d16s* pixels = &output_.at(y, range_.x0);
        const z16s* mask = maskAt(y);
        for (z64s x = 0; x < row.width; ++x)
            if (mask[x] >= lowestValid_) pixels[x] = {row.x[x], row.y[x], row.z[x]};
    }

    RvoJobQueue* queue_ = nullptr;
    Map<z32s> heights_;
    Map<zPoint3d16s> output_;
    MapRegion range_;
    const z16s* mask_ = nullptr;
    z64s maskStride_ = 0; // one row stands for all without a mask
    z16s lowestValid_ = 0;
    bool window_ = false; // slopes along x only where all pixels that they rest on are valid
    bool smooth_ = false;
    Weights alongX_, alongY_;
    Owned<zArray2> smoothed_;
    Buffer<z16s> allValid_, slopesX_, slopesY_;
};

template <class Convert>
zResult buildMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap, const zPoint3d64f* scale,
                 Convert&& convert) {
    CHECK(heightMap, normalMap);
    if (!scale || !(scale->x > 0 && scale->y > 0 && scale->z > 0)) {
        TRY(zArray2_Zero(normalMap));
        return badScale;
    }
    map->smoothWidth = chosenWidth(map->smoothWidth, zArray_Count(heightMap));
    Run run;
    TRY(run.prepare(map, heightMap, normalMap, *scale));
    return run.run(convert);
}

// ---- what becomes of the slopes

void toNormals(const Row& row, z64f unit) {
    for (z64s i = 0; i < row.width; ++i) {
        const z64f x = row.x[i], y = row.y[i];
        const z64f factor = 1 / std::sqrt(1 + (x * x + y * y) / (unit * unit));
        row.x[i] = z16s(-z32s(x * factor));
        row.y[i] = z16s(-z32s(y * factor));
        row.z[i] = z16s(z32s(unit * factor));
    }
}

// Returns the largest steepness.
z32s toSteepness(const Row& row, z64f unit, bool squared) {
    z32s most = 0;
    for (z64s i = 0; i < row.width; ++i) {
        const z64f x = row.x[i], y = row.y[i], square = x * x + y * y;
        const z32s steepness = z32s(squared ? square / (20 * unit) : std::sqrt(square) / 2);
        row.z[i] = z16s(steepness);
        most = std::max(most, steepness);
    }
    return most;
}

// Classes count from -x over -y: 2 is +x of 4, and 4 is +x of 8.
z16s quarterOf(z32s x, z32s y) {
    if (x >= std::abs(y)) return 2;
    if (y >= std::abs(x)) return 3;
    return x <= -std::abs(y) ? 0 : 1;
}
z16s eighthOf(z64f x, z64f y) {
    constexpr z64f steep = 2.41; // tan 67.5 degrees
    if (x >= steep * std::abs(y)) return 4;
    if (x >= 0 && steep * x >= y && steep * y > x) return 5;
    if (y >= steep * std::abs(x)) return 6;
    if (x <= 0 && steep * -x >= y && steep * y > -x) return 7;
    if (x <= -steep * std::abs(y)) return 0;
    if (x <= 0 && y >= steep * x && x > steep * y) return 1;
    return y <= -steep * std::abs(x) ? 2 : 3;
}

// Angles from a table of the first eighth of a turn.
class AngleTable {
public:
    zResult build(z32s turn) {
        turn_ = turn;
        while ((1 << shift_) < turn / 4) ++shift_;
        const z32s last = 1 << shift_;
        TRY(angles_.allocate(last + 1));
        for (z32s i = 0; i <= last; ++i)
            angles_[i] = z16s(std::atan2(i, last) * (turn / (2 * std::numbers::pi)));
        return 1;
    }

    // The angle, and the entry of the table that it comes from.
    zPoint16s find(z32s x, z32s y) const {
        const z32s width = std::abs(x), height = std::abs(y);
        if (width == 0 && height == 0) return {0, 0};
        const bool nearX = width >= height;
        const z32s entry = nearX ? (height << shift_) / width : (width << shift_) / height;
        const z32s angle = angles_[entry];
        const z32s quarter = turn_ / 4, half = turn_ / 2, threeQuarters = 3 * turn_ / 4;
        const z32s result = nearX    ? x > 0    ? y >= 0 ? angle : turn_ - angle
                                       : y >= 0 ? half - angle
                                                : half + angle
                            : y > 0  ? x >= 0 ? quarter - angle : quarter + angle
                            : x >= 0 ? threeQuarters + angle
                                     : threeQuarters - angle;
        return {z16s(result), z16s(entry)};
    }

private:
    z32s turn_ = 0, shift_ = 0;
    Buffer<z16s> angles_;
};

void toDirections(const Row& row, z32s directions, const AngleTable& angles) {
    if (directions == 0) return;
    for (z64s i = 0; i < row.width; ++i) {
        const z32s x = row.x[i], y = row.y[i];
        if (directions > 8) {
            const zPoint16s found = angles.find(x, y);
            row.x[i] = found.x;
            row.y[i] = found.y;
        } else
            row.x[i] = row.y[i] = directions == 4 ? quarterOf(x, y) : eighthOf(x, y);
    }
}

// Classes for 4 and 8, whole angles in multiples of 4 above, and none otherwise.
z32s usableDirections(z32s wanted, z32s most) {
    if (wanted == 4 || wanted == 8) return wanted;
    return wanted > 8 ? std::min(z32s((z64s(wanted) + 3) / 4 * 4), most) : 0;
}

}

zResult RvoNormalMap_Construct(RvoNormalMap** map, zAlloc* allocator) { return construct(map, allocator); }

#define GETTER(Name, Type, field) DEFINE_GET_AS(RvoNormalMap, all(), Type, Name, field)
DEFINE_SETTER(RvoNormalMap, JobQueue, RvoJobQueue*, queue);
DEFINE_SETTER(RvoNormalMap, SmoothWidth, z32s, smoothWidth);
DEFINE_SETTER(RvoNormalMap, CheckValidUsed, z32s, checkValid);
DEFINE_SETTER(RvoNormalMap, ContourThreshold, z32s, contourThreshold);
DEFINE_SETTER(RvoNormalMap, AngleSmoothWidth, z32s, angleSmoothWidth);
GETTER(SmoothWidth, z32s, smoothWidth)
GETTER(MaxShift, z16u, maxShift)
GETTER(NormalMaxValue, z16u, unit)
GETTER(Angle_PI, z32s, directions)
GETTER(ContourMaxValue, z32s, contourMaxValue)

zResult RvoNormalMap_SetMaskMap(RvoNormalMap* map, zArray2* mask, z16s maskValue) {
    CHECK(map);
    map->mask = mask;
    map->maskValue = maskValue;
    return 1;
}

zResult RvoNormalMap_SetRange(RvoNormalMap* map, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(map);
    map->range = {x0, y0, x1, y1};
    return 1;
}

zResult RvoNormalMap_SetMaxShift(RvoNormalMap* map, z16s shift) {
    CHECK(map);
    map->maxShift = shift;
    map->unit = z16u(1U << (shift & 31));
    map->contourMaxValue = map->unit;
    return 1;
}

zResult RvoNormalMap_DerivativeMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                   const zPoint3d64f* scale) {
    CHECK(map);
    return buildMap(map, heightMap, normalMap, scale, [](const Row&) {});
}

zResult RvoNormalMap_NormalVectorMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                     const zPoint3d64f* scale) {
    CHECK(map);
    const z64f unit = map->unit;
    return buildMap(map, heightMap, normalMap, scale, [=](const Row& row) { toNormals(row, unit); });
}

zResult RvoNormalMap_ContourMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                const zPoint3d64f* scale, z32s directions, z32s mode) {
    CHECK(map);
    const z64f unit = map->unit;
    const z32s used = usableDirections(directions, map->unit);
    AngleTable angles;
    if (used > 8) TRY(angles.build(used));
    std::atomic<z32s> most = 0;
    TRY(buildMap(map, heightMap, normalMap, scale, [&](const Row& row) {
        const z32s steepness = toSteepness(row, unit, mode != 0);
        for (z32s known = most; steepness > known && !most.compare_exchange_weak(known, steepness);) {
        }
        toDirections(row, used, angles);
    }));
    map->directions = used;
    map->contourMaxValue = map->queue ? std::max<z32s>(most, map->unit) : z32s(most);
    return 1;
}

zResult RvoNormalMap_RoofMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                             const zPoint3d64f* scale, z32s directions) {
    CHECK(map);
    map->smoothWidth = 0;
    TRY(RvoNormalMap_ContourMap(map, heightMap, normalMap, scale, directions, 1));
    const Items<zPoint3d16s> contours = itemsOf<zPoint3d16s>(normalMap);
    std::transform(contours.begin(), contours.end(), itemsOf<z32s>(heightMap).begin(),
                   [](const zPoint3d16s& contour) { return contour.z; });
    return 1;
}
