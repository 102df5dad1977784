#include "Filtering/RvoAverageMap.h"

#include "Filtering/MapChannel.h"
#include "Filtering/MapRegion.h"
#include "Filtering/OldRows.h"

#include <atomic>
#include <cmath>
#include <limits>

struct RvoAverageMap : zObject {
    RvoJobQueue* queue = nullptr;
    zArray2* mask = nullptr;
    z16s maskValue = 0;
    MapRegion region;
    bool fillInvalid = false;
    z32s repeat = 1;
    z32s subtractLow = 0, subtractHigh = 0;
};
DEFINE_CLASS(RvoAverageMap)

namespace {

// ---- the moving average

// One channel in a rectangle of a map. Pixels whose mask is at least `lowestValid` are valid.
template <class T> struct Region {
    Channel<T> channel;
    z64s width, height;
    const z16s* mask;
    z64s maskStride; // 0 when one row stands for all
    z16s lowestValid;

    const z16s* maskRow(z64s y) const { return mask + y * maskStride; }
};

struct Window {
    z64s radiusX, radiusY;
    bool fillInvalid; // give invalid pixels a mean as well
};

// Adds the valid pixels of a row to the sums and counts of their columns, or takes them away with sign -1.
void addRow(const z32s* values, const z16s* mask, z16s lowestValid, z32s sign, z64s width, z64s* sums,
            z32s* counts) {
    for (z64s x = 0; x < width; ++x) {
        const z32s weight = mask[x] >= lowestValid ? sign : 0;
        sums[x] += z64s(values[x]) * weight;
        counts[x] += weight;
    }
}

// Sums the columns from `radius` left to `radius` right of each pixel. Zeros surround the columns.
template <class T> void addColumns(const T* columns, z64s radius, z64s width, z64f* windows) {
    z64s sum = 0;
    for (z64s x = 0; x < radius; ++x) sum += columns[x];
    for (z64s x = 0; x < width; ++x) {
        sum += columns[x + radius] - columns[x - radius - 1];
        windows[x] = z64f(sum);
    }
}

// Means are rounded toward `offset`.
void divide(const z64f* sums, const z64f* counts, z64f offset, z64s width, z32s* means) {
    for (z64s x = 0; x < width; ++x) {
        const z64f count = std::max(counts[x], 1.0);
        means[x] = z32s(std::trunc((sums[x] - count * offset) / count) + offset);
    }
}

// Averages rows `begin` to `end - 1` in place. Moving the window down adds a row to the sums of its columns
// and drops another one, and moving it right does the same with columns: its size costs nothing.
template <class T, class Rows>
zResult averageRows(const Region<T>& region, const Window& window, z64f offset, z64s begin, z64s end,
                    Rows& rows) {
    const z64s width = region.width;
    Buffer<z64s> sums;
    Buffer<z32s> counts, means;
    Buffer<z64f> windowSums, windowCounts;
    TRY(sums.allocate(width + 2 * window.radiusX + 1));
    TRY(counts.allocate(sums.size()));
    TRY(means.allocate(width));
    TRY(windowSums.allocate(width));
    TRY(windowCounts.allocate(width));
    z64s* columnSums = sums.data() + window.radiusX + 1;
    z32s* columnCounts = counts.data() + window.radiusX + 1;
    const auto add = [&](z64s y, z32s sign) {
        if (y >= 0 && y < region.height)
            addRow(rows[y], region.maskRow(y), region.lowestValid, sign, width, columnSums, columnCounts);
    };

    for (z64s y = begin - window.radiusY - 1; y < begin + window.radiusY; ++y) add(y, 1);
    for (z64s y = begin; y < end; ++y) {
        rows.moveTo(y);
        add(y - window.radiusY - 1, -1);
        add(y + window.radiusY, 1);
        addColumns(columnSums, window.radiusX, width, windowSums.data());
        addColumns(columnCounts, window.radiusX, width, windowCounts.data());
        divide(windowSums.data(), windowCounts.data(), offset, width, means.data());

        T* pixels = region.channel.row(y);
        const z16s* mask = region.maskRow(y);
        for (z64s x = 0; x < width; ++x)
            if (windowCounts[x] > 0 && (window.fillInvalid || mask[x] >= region.lowestValid))
                pixels[x * region.channel.step] = pixelOf<T>(means[x]);
    }
    return 1;
}

template <class T> zResult meanOfValid(RvoJobQueue* queue, const Region<T>& region, z64s* mean) {
    std::atomic<z64s> sum = 0, count = 0;
    TRY(runInBands(queue, RvoJobQueue_ThreadCount(queue), 0, region.height,
                   [&](z64s begin, z64s end) -> zResult {
                       z64s bandSum = 0, bandCount = 0;
                       for (z64s y = begin; y < end; ++y) {
                           const T* pixels = region.channel.row(y);
                           const z16s* mask = region.maskRow(y);
                           for (z64s x = 0; x < region.width; ++x) {
                               const z32s valid = mask[x] >= region.lowestValid;
                               bandSum += z64s(pixels[x * region.channel.step]) * valid;
                               bandCount += valid;
                           }
                       }
                       sum += bandSum;
                       count += bandCount;
                       return 1;
                   }));
    *mean = count ? sum / count : 0;
    return 1;
}

template <class T> zResult average(RvoJobQueue* queue, const Region<T>& region, const Window& window) {
    z64s offset = 0;
    if constexpr (sizeof(T) == sizeof(z32s)) TRY(meanOfValid(queue, region, &offset));
    const auto load = [&](z64s y, z32s* values, z32s*) {
        const T* pixels = region.channel.row(y);
        for (z64s x = 0; x < region.width; ++x) values[x] = pixels[x * region.channel.step];
    };
    return replaceRows(queue, region.width, region.height, 0, region.height, window.radiusY + 1,
                       window.radiusY, load, [&](z64s begin, z64s end, auto& rows) {
                           return averageRows(region, window, z64f(offset), begin, end, rows);
                       });
}

// ---- windows of many sizes over the same heights

// Heights and marks of a region; rows lie `stride` items apart.
struct Heights {
    z32s* heights;
    z16s* mask;
    z64s stride;
    z64s width, height;
    z16s lowestValid;
};

struct WindowSum {
    z64s sum, count;

    z64s mean(z64s offset) const { return (sum - count * offset) / count + offset; }
};

// A summed-area table of the valid heights: entry (y, x) stands for all pixels above row y and left of column
// x.
class HeightSums {
public:
    zResult build(RvoJobQueue* queue, const Heights& map) {
        width_ = map.width;
        height_ = map.height;
        stride_ = width_ + 1;
        TRY(sums_.allocate(stride_ * (height_ + 1)));
        TRY(counts_.allocate(stride_ * (height_ + 1)));
        const z64s jobs = RvoJobQueue_ThreadCount(queue);
        TRY(runInBands(queue, jobs, 0, height_, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y) addAlongRow(map, y);
            return 1;
        }));
        return runInBands(queue, jobs, 1, stride_, [&](z64s begin, z64s end) -> zResult {
            for (z64s entry = stride_; entry < stride_ * height_; entry += stride_)
                for (z64s x = entry + begin; x < entry + end; ++x) {
                    sums_[x + stride_] += sums_[x];
                    counts_[x + stride_] += counts_[x];
                }
            return 1;
        });
    }

    // The part of the window that lies in the region.
    WindowSum around(z64s y, z64s x, z64s radius) const {
        const z64s top = std::max<z64s>(y - radius, 0) * stride_;
        const z64s bottom = std::min(y + radius + 1, height_) * stride_;
        const z64s left = std::max<z64s>(x - radius, 0);
        const z64s right = std::min(x + radius + 1, width_);
        const auto difference = [&](const auto& table) -> z64s {
            return table[bottom + right] - table[bottom + left] - table[top + right] + table[top + left];
        };
        return {difference(sums_), difference(counts_)};
    }
    // The mean of all valid heights. Means of windows are rounded toward it.
    z64s offset() const {
        const WindowSum all{sums_[sums_.size() - 1], counts_[counts_.size() - 1]};
        return all.count ? all.sum / all.count : 0;
    }

private:
    void addAlongRow(const Heights& map, z64s y) {
        const z32s* heights = map.heights + y * map.stride;
        const z16s* mask = map.mask + y * map.stride;
        z64s sum = 0;
        z32s count = 0;
        for (z64s x = 0; x < width_; ++x) {
            const bool valid = mask[x] >= map.lowestValid;
            sum += valid ? heights[x] : 0;
            count += valid;
            sums_[(y + 1) * stride_ + x + 1] = sum;
            counts_[(y + 1) * stride_ + x + 1] = count;
        }
    }

    Buffer<z64s> sums_;
    Buffer<z32s> counts_;
    z64s width_ = 0, height_ = 0, stride_ = 0;
};

// Calls work(y, x) for every pixel of the region, in bands.
template <class Work> zResult forEachPixel(RvoJobQueue* queue, const Heights& map, Work&& work) {
    return runInBands(queue, RvoJobQueue_ThreadCount(queue), 0, map.height,
                      [&](z64s begin, z64s end) -> zResult {
                          for (z64s y = begin; y < end; ++y)
                              for (z64s x = 0; x < map.width; ++x) work(y, x);
                          return 1;
                      });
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

zResult fillGaps(RvoJobQueue* queue, const Heights& map, z32s radiusX, z32s radiusY) {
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
    const Map<z32s> heights = mapOf<z32s>(map);
    const Map<z16s> marks = mapOf<z16s>(mask);
    return heights && marks && heights.rows == marks.rows && heights.columns == marks.columns
               ? 1
               : zFailure_BadArgument;
}

void clampToMap(RvoAverageMap* filter, const zArray2* map) {
    filter->region =
        clampRegion(filter->region, {0, 0, z32s(zArray_Length(map, 1)), z32s(zArray_Length(map, 0))});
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

zResult RvoAverageMap_Construct(RvoAverageMap** filter, zAlloc* allocator) {
    return construct(filter, allocator);
}

zResult RvoAverageMap_SetRange(RvoAverageMap* filter, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(filter);
    filter->region = {x0, y0, x1, y1};
    return 1;
}

zResult RvoAverageMap_SetMaskMap(RvoAverageMap* filter, zArray2* mask, z16s maskValue) {
    CHECK(filter);
    filter->mask = mask;
    filter->maskValue = maskValue;
    return 1;
}

zResult RvoAverageMap_SetJobQueue(RvoAverageMap* filter, RvoJobQueue* queue) {
    CHECK(filter);
    filter->queue = queue;
    return 1;
}

zResult RvoAverageMap_SetFillInvalid(RvoAverageMap* filter, z32s fillInvalid) {
    CHECK(filter);
    filter->fillInvalid = fillInvalid != 0;
    return 1;
}

zResult RvoAverageMap_SetRepeat(RvoAverageMap* filter, z32s count) {
    CHECK(filter);
    filter->repeat = std::max(count, 1);
    return 1;
}

zResult RvoAverageMap_SetSubtractRange(RvoAverageMap* filter, z32s low, z32s high) {
    CHECK(filter);
    filter->subtractLow = low;
    filter->subtractHigh = high;
    return 1;
}

zResult RvoAverageMap_Run(RvoAverageMap* filter, zArray2* map, z32s radiusX, z32s radiusY, z32s mode) {
    CHECK(filter);
    CHECK(map);
    clampToMap(filter, map);
    const MapRegion& area = filter->region;
    const Window window{std::clamp<z64s>(radiusX, 0, area.width()),
                        std::clamp<z64s>(radiusY, 0, area.height()), filter->fillInvalid};
    const Map<z16s> mask = mapOf<z16s>(filter->mask);
    if (filter->mask && (mask.rows != zArray_Length(map, 0) || mask.columns != zArray_Length(map, 1)))
        return zFailure_BadArgument;
    Buffer<z16s> allValid;
    TRY(allValid.allocate(area.width()));

    return onChannel(map, mode, [&]<class T>(const Channel<T>& channel) -> zResult {
        if constexpr (std::is_integral_v<T>) {
            Region<T> region{
                channel.from(area.y0, area.x0), area.width(), area.height(), allValid.data(), 0, 0};
            if (mask) {
                region.mask = &mask.at(area.y0, area.x0);
                region.maskStride = mask.columns;
                region.lowestValid = filter->maskValue;
            }
            for (z32s pass = 0; pass < filter->repeat; ++pass) TRY(average(filter->queue, region, window));
        }
        return 1;
    });
}

zResult RvoAverageMap_FillInvalidMap(RvoAverageMap* filter, zArray2* map, zArray2* mask, z32s radiusX,
                                     z32s radiusY, z16s maskValue) {
    CHECK(filter);
    TRY(checkHeights(map, mask));
    TRY(RvoAverageMap_SetMaskMap(filter, mask, maskValue));
    clampToMap(filter, map);
    const Heights heights = heightsOf(filter, map);
    for (z32s pass = 0; pass < filter->repeat && hasGaps(heights); ++pass)
        TRY(fillGaps(filter->queue, heights, std::min(radiusX, largestRadius),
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
        heights[i] = savedHeights[i] - heights[i];
        if (!isOutside(heights[i], filter->subtractLow, filter->subtractHigh)) continue;
        heights[i] = 0;
        marks[i] = 1;
    }
    return 1;
}
