// The size of the window costs nothing. Moving it down adds a row to the sums of its columns and drops
// another one; moving it right adds a column to their sum and drops another one.
#include "Filtering/RvoAverageMap.x.h"

#include "Filtering/MapChannel.h"
#include "Filtering/OldRows.h"
#include "Filtering/RawHeights.h"
#include "Platform/Class.h"

#include <atomic>
#include <limits>

DEFINE_CLASS(RvoAverageMap)

namespace {

// One channel in a rectangle of a map. Pixels are valid when their mask is at least `lowestValid`, and become
// a mean when it is at least `lowestChanged`.
template <class T> struct Region {
    Channel<T> channel;
    z64s width, height;
    const z16s* mask;
    z64s maskStride = 0; // one row stands for all
    z16s lowestValid = 0, lowestChanged = 0;

    const z16s* maskRow(z64s y) const { return mask + y * maskStride; }
};

struct Window {
    z64s radiusX, radiusY;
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
template <class Column, class Sum>
void addColumns(const Column* columns, z64s radius, z64s width, Sum* windows) {
    Column sum = 0;
    for (z64s x = 0; x < radius; ++x) sum += columns[x];
    for (z64s x = 0; x < width; ++x) {
        sum += columns[x + radius] - columns[x - radius - 1];
        windows[x] = Sum(sum);
    }
}

// Means are rounded toward `offset`, the mean of the region.
void divide(const z64f* sums, const z32s* counts, z32s offset, z64s width, z32s* means) {
    for (z64s x = 0; x < width; ++x) {
        const z32s pixels = counts[x];
        const z64f count = pixels > 0 ? pixels : 1;
        means[x] = z32s((sums[x] - count * offset) / count) + offset;
    }
}

// Puts back the pixels that don't change and those without a valid one around them.
void restore(const z32s* old, const z32s* counts, const z16s* mask, z16s lowestChanged, z64s width,
             z32s* means) {
    for (z64s x = 0; x < width; ++x) {
        const z32s before = old[x], mean = means[x];
        const bool changes = (counts[x] > 0) & (mask[x] >= lowestChanged); // no branch: this is vectorised
        means[x] = changes ? mean : before;
    }
}

// Averages rows `begin` to `end - 1` in place. `rows` remembers what they held before.
template <class T, class Rows>
zResult averageRows(const Region<T>& region, const Window& window, z32s offset, z64s begin, z64s end,
                    Rows& rows) {
    const z64s width = region.width;
    Buffer<z64s> sums;
    Buffer<z32s> counts, windowCounts, means;
    Buffer<z64f> windowSums;
    TRY(sums.allocate(width + 2 * window.radiusX + 1));
    TRY(counts.allocate(sums.size()));
    TRY(windowSums.allocate(width));
    TRY(windowCounts.allocate(width));
    TRY(means.allocate(width));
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
        for (z32s& mean : means) mean = pixelOf<T>(mean);
        restore(rows[y], windowCounts.data(), region.maskRow(y), region.lowestChanged, width, means.data());
        T* const pixels = region.channel.row(y);
        const auto write = [&](z64s step) {
            for (z64s x = 0; x < width; ++x) pixels[x * step] = T(means[x]);
        };
        region.channel.step == 1 ? write(1) : write(region.channel.step);
    }
    return 1;
}

template <class T> zResult meanOfValid(RvoJobQueue* queue, const Region<T>& region, z32s* mean) {
    std::atomic<z64s> sum = 0, count = 0;
    const auto addRows = [&](z64s begin, z64s end) -> zResult {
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
    };
    TRY(runInBands(queue, region.height, addRows));
    *mean = count ? z32s(sum / count) : 0;
    return 1;
}

// One pass. Heights are large numbers, so their means are taken of what differs from the region's mean.
template <class T> zResult average(RvoJobQueue* queue, const Region<T>& region, const Window& window) {
    z32s offset = 0;
    if constexpr (sizeof(T) == sizeof(z32s)) TRY(meanOfValid(queue, region, &offset));
    const auto load = [&](z64s y, z32s* values, z32s*) { readRow(region.channel, y, region.width, values); };
    const auto work = [&](z64s begin, z64s end, auto& rows) {
        return averageRows(region, window, offset, begin, end, rows);
    };
    return replaceRows(queue, region.width, region.height, 0, region.height, window.radiusY + 1,
                       window.radiusY, load, work);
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

DEFINE_SETTER(RvoAverageMap, JobQueue, RvoJobQueue*, queue);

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
    CHECK(filter, map);
    clampToMap(filter, map);
    const MapRegion& area = filter->region;
    const Window window{std::clamp<z64s>(radiusX, 0, area.width()),
                        std::clamp<z64s>(radiusY, 0, area.height())};
    const Map<z16s> mask = mapOf<z16s>(filter->mask);
    if (filter->mask && !hasSizeOf(mask, map)) return zFailure_BadArgument;
    Buffer<z16s> allValid;
    TRY(allValid.allocate(area.width()));

    return onChannel(map, mode, [&]<class T>(const Channel<T>& channel) -> zResult {
        if constexpr (std::is_integral_v<T>) {
            Region<T> region{channel.from(area.y0, area.x0), area.width(), area.height(), allValid.data()};
            if (mask) {
                region.mask = &mask.at(area.y0, area.x0);
                region.maskStride = mask.columns;
                region.lowestValid = filter->maskValue;
                region.lowestChanged =
                    filter->fillInvalid ? std::numeric_limits<z16s>::min() : filter->maskValue;
            }
            for (z32s pass = 0; pass < filter->repeat; ++pass) TRY(average(filter->queue, region, window));
        }
        return 1;
    });
}
