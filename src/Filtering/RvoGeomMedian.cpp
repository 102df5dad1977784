// A pixel becomes the middle one of itself and two neighbours at either side, then of the result and the next
// two, and so on: close to the median of the line, without sorting it.
#include "Filtering/RvoGeomMedian.h"

#include "Filtering/MapChannel.h"
#include "Filtering/MapRegion.h"
#include "Filtering/OldRows.h"
#include "Platform/Class.h"
#include "Platform/WideLoops.h"

#include <atomic>

struct RvoGeomMedian : zObject {
    RvoJobQueue* queue = nullptr;
    MapRegion region;
};
DEFINE_CLASS(RvoGeomMedian)

namespace {

// The distances of two neighbours, one after the pixel and one before it.
struct Step {
    z32s after, before;
};

constexpr Step below1[] = {{1, 1}};
constexpr Step below2[] = {{1, 1}, {2, 1}, {1, 2}, {2, 2}};
constexpr Step below3[] = {{1, 1}, {2, 1}, {1, 2}, {2, 2}, {2, 3}, {3, 2}, {3, 3}};

zResult stepsAlongRow(z32s radius, Buffer<Step>& steps) {
    for (z32s i = 1; i <= radius; ++i) {
        TRY(steps.append({i, i}));
        TRY(steps.append({i + 1, i}));
    }
    return 1;
}

// Small windows have steps of their own down the columns.
zResult stepsDownColumn(z32s radius, Buffer<Step>& steps) {
    const auto take = [&](const auto& table) -> zResult {
        for (const Step& step : table) TRY(steps.append(step));
        return 1;
    };
    switch (radius) {
    case 1:
        return take(below1);
    case 2:
        return take(below2);
    case 3:
        return take(below3);
    default:
        return stepsAlongRow(radius, steps);
    }
}

WIDE_LOOPS void takeMiddle(const z32s* a, const z32s* b, z64s count, z32s* values) {
    for (z64s x = 0; x < count; ++x) {
        const z32s low = std::min(a[x], b[x]), high = std::max(a[x], b[x]);
        values[x] = std::max(low, std::min(values[x], high));
    }
}

// Filters `count` values that lie side by side. at(distance) is where their neighbours along the line begin.
template <class At> void filterLine(const Buffer<Step>& steps, z64s count, At&& at, z32s* result) {
    constexpr z64s block = 1024; // stays in the first cache over all steps
    for (z64s x = 0; x < count; x += block) {
        const z64s size = std::min(block, count - x);
        std::copy_n(at(0) + x, size, result + x);
        for (const Step& step : steps) takeMiddle(at(step.after) + x, at(-step.before) + x, size, result + x);
    }
}

struct Filter {
    RvoJobQueue* queue;
    MapRegion region;
    z64s width, height; // of the map
    z64s radius;
    Buffer<Step> alongRow, downColumn;
};

// One pass along the rows and one down the columns. Neither changes the radius + 1 pixels at the ends of a
// line. `changed` is set when a pixel was.
template <class T>
zResult filterMap(const Filter& filter, const Channel<T>& map, std::atomic<bool>& changed) {
    const MapRegion& region = filter.region;
    const z64s margin = filter.radius + 1;
    const z64s left = std::max<z64s>(region.x0, margin),
               right = std::min<z64s>(region.x1, filter.width - margin);
    const z64s top = std::max<z64s>(region.y0, margin),
               bottom = std::min<z64s>(region.y1, filter.height - margin);

    const auto filterRow = [&](z64s y, z32s* values, z32s* spare) {
        readRow(map, y, filter.width, values);
        if (y < region.y0 || y >= region.y1 || left >= right) return;
        filterLine(
            filter.alongRow, right - left, [&](z64s distance) { return values + left + distance; }, spare);
        std::copy_n(spare, right - left, values + left);
    };
    return replaceRows(filter.queue, filter.width, filter.height, region.y0, region.y1, filter.radius, margin,
                       filterRow, [&](z64s begin, z64s end, auto& rows) -> zResult {
                           bool isNew = false;
                           for (z64s y = begin; y < end; ++y) {
                               rows.moveTo(y);
                               const z32s* result = rows[y] + region.x0;
                               if (y >= top && y < bottom) {
                                   filterLine(
                                       filter.downColumn, region.width(),
                                       [&](z64s distance) { return rows[y + distance] + region.x0; },
                                       rows.spare());
                                   result = rows.spare();
                               }
                               isNew |= writeRow(map.from(0, region.x0), y, region.width(), result);
                           }
                           if (isNew) changed = true;
                           return 1;
                       });
}

// Also pixels that the filter doesn't reach get a value that it can write.
template <class T> void convertAll(const Channel<T>& map, z64s width, z64s height) {
    for (z64s y = 0; y < height; ++y)
        for (z64s x = 0; x < width; ++x) {
            T& pixel = map.row(y)[x * map.step];
            pixel = pixelOf<T>(valueOf(pixel));
        }
}

}

zResult RvoGeomMedian_Construct(RvoGeomMedian** filter, zAlloc* allocator) {
    return construct(filter, allocator);
}

zResult RvoGeomMedian_SetROI(RvoGeomMedian* filter, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(filter);
    filter->region = {x0, y0, x1, y1};
    return 1;
}

DEFINE_SETTER(RvoGeomMedian, JobQueue, RvoJobQueue*, queue);

zResult RvoGeomMedian_Run(RvoGeomMedian* filter, zArray2* map, z32s radius, z32s repeat, z32s mode) {
    CHECK(filter, map);
    const z64s width = zArray_Length(map, 1), height = zArray_Length(map, 0);
    filter->region = clampRegion(filter->region, {0, 0, z32s(width), z32s(height)});
    // A line shorter than the window stays as it is, so larger windows make no difference.
    const z32s used = z32s(std::clamp<z64s>(radius, 0, std::max(width, height) / 2));
    Filter settings{filter->queue, filter->region, width, height, used, {}, {}};
    TRY(stepsAlongRow(used, settings.alongRow));
    TRY(stepsDownColumn(used, settings.downColumn));
    return onChannel(map, mode, [&]<class T>(const Channel<T>& channel) -> zResult {
        if constexpr (std::is_floating_point_v<T> || std::is_same_v<T, z8s>)
            convertAll(channel, width, height);
        // Nearly all maps soon stay as they are, and no pixel's value comes from beyond the map.
        std::atomic<bool> changed = true;
        for (z64s pass = 0; changed && pass < std::min<z64s>(repeat, width + height); ++pass) {
            changed = false;
            TRY(filterMap(settings, channel, changed));
        }
        return 1;
    });
}
