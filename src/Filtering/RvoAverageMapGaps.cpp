// Gap filling and the semi-plane. Both take means over windows of several sizes around the same pixel.
#include "Filtering/HeightSums.h"
#include "Filtering/RawHeights.h"
#include "Filtering/RvoAverageMap.x.h"
#include "Platform/Class.h"

#include <limits>

namespace {

// Calls work(y, x) for every pixel of the region, in bands.
template <class Work> zResult forEachPixel(RvoJobQueue* queue, const Heights& map, Work&& work) {
    const auto workOnRows = [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            for (z64s x = 0; x < map.width; ++x) work(y, x);
        return 1;
    };
    return runInBands(queue, map.height, workOnRows);
}

constexpr z32s largestRadius = 120;

// ---- gaps

bool hasGaps(const Heights& map) {
    for (z64s y = 0; y < map.height; ++y) {
        const z16s* mask = map.mask + y * map.stride;
        if (std::find(mask, mask + map.width, 0) != mask + map.width) return true;
    }
    return false;
}

z32s belowLowestHeight(const Heights& map) {
    constexpr z32s none = std::numeric_limits<z32s>::max();
    z32s lowest = none;
    for (z64s y = 0; y < map.height; ++y)
        for (z64s x = y * map.stride; x < y * map.stride + map.width; ++x)
            lowest = std::min(lowest, map.mask[x] >= map.lowestValid ? map.heights[x] : none);
    return lowest - (lowest > std::numeric_limits<z32s>::min());
}

// The valid pixels that a window needs to count: half of them, and fewer the closer it comes to the largest
// one.
struct FillThresholds {
    explicit FillThresholds(z64s largest) {
        for (z64s r = 1; r <= largest; ++r)
            pixels[r] =
                z64s(z64f((2 * r + 1) * (2 * r + 1)) * (0.52 - 0.2 * z64f(r * r) / z64f(largest * largest))) +
                1;
    }
    z64s pixels[largestRadius + 1] = {1};
};

// Takes the two smallest windows that hold enough valid pixels and extends the line through their means,
// drawn over the radius, by one step inward.
bool extrapolate(const HeightSums& sums, const FillThresholds& thresholds, z64s radii, z64s y, z64s x,
                 z64s offset, z32s* height) {
    z64s innerMean = 0, innerRadius = 0;
    for (z64s radius = 1; radius < radii; ++radius) {
        const WindowSum window = sums.around(y, x, radius);
        if (window.count < thresholds.pixels[radius]) continue;
        const z64s mean = window.mean(offset);
        if (innerRadius) {
            *height = z32s(innerMean + (innerMean - mean) / (radius - innerRadius));
            return true;
        }
        innerMean = mean;
        innerRadius = radius;
    }
    return false;
}

zResult extendIntoGaps(RvoJobQueue* queue, const Heights& map, z32s radiusX, z32s radiusY) {
    HeightSums sums;
    TRY(sums.build(queue, map));
    const z64s offset = sums.offset();
    const z32s noData = belowLowestHeight(map);
    const FillThresholds thresholds(std::max(radiusX, radiusY));
    return forEachPixel(queue, map, [&](z64s y, z64s x) {
        z16s& mark = map.mask[y * map.stride + x];
        if (mark != 0) return;
        z32s& height = map.heights[y * map.stride + x];
        height = noData;
        if (extrapolate(sums, thresholds, std::min(radiusX, radiusY) - 1, y, x, offset, &height)) mark = 1;
    });
}

// ---- the semi-plane: the pixels marked with the mask value

// Smooths the semi-plane and lets it grow into the marked pixels around it, where it is extended from the
// means of a small and a large window.
zResult growSemiPlane(RvoJobQueue* queue, const Heights& map, z64s radius) {
    HeightSums sums;
    TRY(sums.build(queue, map));
    const z64s offset = sums.offset();
    const auto fewest = [](z64s r) { return std::max<z64s>((2 * r + 1) * (2 * r + 1) / 8, 1); };
    const z64s smallRadius = radius / 2;
    return forEachPixel(queue, map, [&](z64s y, z64s x) {
        z16s& mark = map.mask[y * map.stride + x];
        z32s& height = map.heights[y * map.stride + x];
        if (mark != map.lowestValid && mark <= 0) return;
        const WindowSum nearby = sums.around(y, x, smallRadius);
        if (nearby.count < fewest(smallRadius)) return;
        if (mark == map.lowestValid) {
            height = z32s(nearby.mean(offset));
            return;
        }
        const WindowSum wide = sums.around(y, x, radius);
        if (wide.count < fewest(radius)) return;
        height = z32s((10 * nearby.mean(offset) - wide.mean(offset)) / 9);
        mark = map.lowestValid;
    });
}

// Whether the deviation is to be dropped.
bool isOutside(z32s deviation, z32s low, z32s high) {
    return low >= 2 ? deviation < low : high < -1 && deviation > high;
}

zResult checkHeights(const zArray2* map, const zArray2* mask) {
    return mapOf<z32s>(map) && hasSizeOf(mapOf<z16s>(mask), map) ? 1 : zFailure_BadArgument;
}

Heights heightsOf(const RvoAverageMap* filter, const zArray2* map) {
    const MapRegion& region = filter->region;
    const Map<z32s> heights = mapOf<z32s>(map);
    const z64s first = region.y0 * heights.columns + region.x0;
    return {heights.data + first, mapOf<z16s>(filter->mask).data + first,
            heights.columns,      region.width(),
            region.height(),      filter->maskValue};
}

}

zResult RvoAverageMap_FillInvalidMap(RvoAverageMap* filter, zArray2* map, zArray2* mask, z32s radiusX,
                                     z32s radiusY, z16s maskValue) {
    CHECK(filter);
    TRY(checkHeights(map, mask));
    TRY(RvoAverageMap_SetMaskMap(filter, mask, maskValue));
    clampToMap(filter, map);
    const Heights heights = heightsOf(filter, map);
    for (z32s pass = 0; pass < filter->repeat && hasGaps(heights); ++pass)
        TRY(extendIntoGaps(filter->queue, heights, std::min(radiusX, largestRadius),
                           std::min(radiusY, largestRadius)));
    return 1;
}

zResult RvoAverageMap_AlignSemiPlaneMap(RvoAverageMap* filter, zArray2* map, zArray2* mask, z32s radiusX,
                                        z32s radiusY, z16s maskValue) {
    CHECK(filter);
    TRY(checkHeights(map, mask));
    TRY(RvoAverageMap_SetMaskMap(filter, mask, maskValue));
    TRY(RvoAverageMap_SetRepeat(filter, std::max(filter->repeat, 2)));
    clampToMap(filter, map);

    const Items<z32s> heights = itemsOf<z32s>(map);
    const Items<z16s> marks = itemsOf<z16s>(mask);
    Buffer<z32s> savedHeights;
    Buffer<z16s> savedMarks;
    TRY(savedHeights.allocate(heights.count));
    TRY(savedMarks.allocate(heights.count));
    std::copy(heights.begin(), heights.end(), savedHeights.begin());
    std::copy(marks.begin(), marks.end(), savedMarks.begin());

    for (z16s& mark : marks)
        if (mark != 0 && mark != maskValue) mark = 1;
    const z64s radius = std::clamp(std::min(radiusX, radiusY), 0, largestRadius);
    for (z32s pass = 0; pass < filter->repeat; ++pass)
        TRY(growSemiPlane(filter->queue, heightsOf(filter, map), radius));

    for (z64s i = 0; i < heights.count; ++i) {
        marks[i] = savedMarks[i];
        if (marks[i] <= 1) continue;
        heights[i] = lowered(savedHeights[i], heights[i]);
        if (!isOutside(heights[i], filter->subtractLow, filter->subtractHigh)) continue;
        heights[i] = 0;
        marks[i] = 1;
    }
    return 1;
}
