// A pixel is bright when it is so in the whole image and beside its neighbours: marks lie on grey parts, too,
// and close together. The image is cut into blocks of rows that stay in the cache, and all loops over pixels
// are plain ones over bytes.
#include "MeasureMarks/Marks/BrightRegions.x.h"

#include "Utilities/BandSums.h"
#include "Utilities/Maps/ConnectedAreas.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

namespace {

// Turns a grey image into bright connected regions, each with its runs of pixels. A histogram of
// the whole image gives one brightness threshold; then blocks of padded rows are reduced to the
// minimum and maximum around each pixel, and both tests together fill a map of 0 and 1. The runs
// of that map are joined into areas, which are filtered by size and written out as regions. The
// map must be complete before the joining starts. Removing spikes is a separate step that changes
// the image in place.
constexpr z64s blockRows = 48;
// Tied to spanNine, whose steps add up to 8 = 2 * around: another neighbourhood needs other steps
// there.
constexpr z64s around = 4; // the neighbourhood that a pixel is compared with: 9 x 9
constexpr z64s mostRegions = 4400;

// Each value becomes the middle one of itself and two others.
void takeMiddle(const z8u* a, const z8u* b, z64s count, z8u* values) {
    for (z64s i = 0; i < count; ++i) {
        // Clamping to the range of a and b gives the median without sorting: with 10 and 14 beside
        // it, 200 becomes 14, while 12 stays.
        const z8u low = std::min(a[i], b[i]), high = std::max(a[i], b[i]);
        values[i] = std::max(low, std::min(values[i], high));
    }
}

// Each item becomes the extreme of itself and the eight behind it.
template <class Extreme> void spanNine(z8u* items, z64s count, z64s stride, const Extreme& extreme) {
    // The reach doubles: after steps 1, 2 and 4 an item covers 2, 4 and 8 items, and the last 1
    // makes it 9. Working in place needs the ascending loop, which reads items[i + step] before
    // this round changes it.
    for (const z64s step : {1, 2, 4, 1}) {
        // Items without a partner drop out, so in the end only the first count - 8 hold full
        // results.
        count -= step;
        const z8u* others = items + step * stride;
        for (z64s i = 0; i < count * stride; ++i) items[i] = extreme(items[i], others[i]);
    }
}
template <class Extreme> void spanWindow(z8u* rows, z64s count, z64s stride, const Extreme& extreme) {
    // Row k now covers rows k to k + 8. The last 2 * around rows are incomplete, so the second
    // pass leaves them out.
    spanNine(rows, count, stride, extreme);
    // Along the rows the same, as if they were one: what runs over their ends isn't used.
    spanNine(rows, (count - 2 * around) * stride, 1, extreme);
}

// The brightness from which on a pixel can belong to a mark: above what is dark in this image.
z32s leastBrightness(const std::array<z64s, 256>& histogram, z32s contrast) {
    const z64s pixels = std::accumulate(histogram.begin(), histogram.end(), z64s(0));
    const z64s lowCount = z64s(0.02 * z64f(pixels)), highCount = z64s(0.97 * z64f(pixels));
    z32s low = 0, high = 0;
    z64s below = 0;
    for (z32s value = 0; value < 256; ++value) {
        below += histogram[z64u(value)];
        // With 10000 pixels, low is the last value that fewer than 200 pixels reach or stay below,
        // and high the last one with at most 9700. A few extreme pixels thus don't shift the
        // range.
        if (below < lowCount) low = value;
        if (below <= highCount) high = value;
    }
    // Contrast 25 gives a margin of 25, 100 gives 55, and from 128 on it is 0.
    const z32s margin = std::min(std::max(255 - 2 * contrast, 0), contrast);
    const z32s range = std::max(high - low - 2 * margin, 40);
    // For contrast 25, low 20 and high 220, the range is 150 and the result 20 + 25 + 30 = 75. In
    // a flat image the range of 40 still keeps the threshold clearly above low.
    return low + margin + std::max((2 * contrast * range + 255) / 256, 1);
}

// Marks the bright pixels with 1.
void markBright(const z8u* values, const z8u* lows, const z8u* highs, z32s leastValue, z32s leastStep,
                z64s count, z8u* marks) {
    for (z64s i = 0; i < count; ++i) {
        const z32s value = values[i], low = lows[i], high = highs[i];
        // Where the neighbourhood is nearly flat, only the global threshold decides. Between 100
        // and 180, with a least step of 30, values below 140 are dark; 140 itself can be bright.
        const bool isDarkHere = (high - low > leastStep) & (2 * value < low + high);
        marks[i] = (value >= leastValue) & !isDarkHere;
    }
}

// Rows begin to end - 1.
zResult markRows(const Map<z8u>& image, z32s leastValue, z32s leastStep, z64s begin, z64s end,
                 const Map<z8u>& bright) {
    const z64s stride = image.columns + 2 * around;
    Buffer<z8u> lows, highs;
    TRY(lows.allocate((blockRows + 2 * around) * stride));
    TRY(highs.allocate(lows.size()));
    for (z64s first = begin; first < end; first += blockRows) {
        const z64s last = std::min(first + blockRows, end), rows = last - first + 2 * around;
        for (z64s y = 0; y < rows; ++y) {
            z8u* row = lows.data() + y * stride;
            // Rows beyond the image repeat its first or last one; padding with zeros would create
            // false contrast at the border. Rows beyond the band are only read, from the unchanged
            // image.
            const z8u* pixels = image.row(std::clamp<z64s>(first + y - around, 0, image.rows - 1));
            std::fill_n(row, around, pixels[0]);
            std::copy_n(pixels, image.columns, row + around);
            std::fill_n(row + around + image.columns, around, pixels[image.columns - 1]);
        }
        // Must come before the first spanWindow, which overwrites the pixels in lows.
        std::copy_n(lows.data(), rows * stride, highs.data());
        spanWindow(lows.data(), rows, stride, [](z8u a, z8u b) { return std::min(a, b); });
        spanWindow(highs.data(), rows, stride, [](z8u a, z8u b) { return std::max(a, b); });
        // No offset of around is needed: padded row y - first begins at image row y - 4, and its
        // window ends at y + 4. The same holds for the columns.
        for (z64s y = first; y < last; ++y)
            markBright(image.row(y), lows.data() + (y - first) * stride, highs.data() + (y - first) * stride,
                       leastValue, leastStep, image.columns, bright.row(y));
    }
    return 1;
}

// Calls visit(begin, end, 1) for every run of a row.
template <class Visit> void eachRun(const z8u* row, z64s columns, Visit&& visit) {
    for (z64s x = 0; x < columns;) {
        // Relies on marks being exactly 0 or 1, since it searches for the byte 1.
        const void* next =
            std::char_traits<char>::find(reinterpret_cast<const char*>(row) + x, z64u(columns - x), char(1));
        if (!next) return;
        const z64s begin = static_cast<const z8u*>(next) - row;
        z64s end = begin + 1;
        while (end < columns && row[end]) ++end;
        visit(z32s(begin), z32s(end), 1);
        x = end;
    }
}

// The area from which on not too many regions stay, and how many may have just that.
struct LeastArea {
    // The default lets all areas of just the least size pass, as long as there is no surplus.
    z64s pixels, equals = std::numeric_limits<z64s>::max();
};
zResult findLeastArea(const ConnectedAreas& areas, const BrightLimits& limits, LeastArea& least,
                      z64s& leftOut) {
    Buffer<z64s> fitting;
    for (z64s i = 0; i < areas.count(); ++i)
        if (areas.size(i) >= least.pixels && areas.size(i) <= limits.maximumArea)
            TRY(fitting.append(areas.size(i)));
    if (fitting.size() <= mostRegions) return 1;
    z64s* last = fitting.begin() + mostRegions - 1;
    // Afterwards the largest 4400 sizes stand up to last, unsorted, and *last is the smallest of
    // them.
    std::nth_element(fitting.begin(), last, fitting.end(), std::greater());
    least.pixels = *last;
    // Counts only the ties that still have a place. If 3 could stay of 90, 70, 60, 60 and 60, the
    // least size would be 60, equals 1 and leftOut 2.
    least.equals = std::count(fitting.begin(), last + 1, *last);
    leftOut = fitting.size() - mostRegions;
    return 1;
}

zResult takeRegions(const ConnectedAreas& areas, z64s rows, const BrightLimits& limits,
                    BrightRegions& found) {
    LeastArea least = {std::max<z64s>(limits.minimumArea, 1)};
    TRY(findLeastArea(areas, limits, least, found.leftOut));
    Buffer<z64s> numbers; // of the areas' regions; -1 for none
    TRY(numbers.allocate(areas.count()));
    for (z64s i = 0; i < areas.count(); ++i) {
        const z64s size = areas.size(i);
        // The order of the tests matters: equals is used up only by areas of exactly the least
        // size, so the first of these win.
        const bool fits = size <= limits.maximumArea &&
                          (size > least.pixels || (size == least.pixels && least.equals-- > 0));
        numbers[i] = fits ? found.regions.size() : -1;
        if (fits) TRY(found.regions.append({.pixels = areas.size(i)}));
    }
    const auto forEachRun = [&](auto&& visit) {
        areas.forEachStretch(0, rows, [&](z64s y, z64s begin, z64s end, z64s area) {
            if (numbers[area] >= 0) visit(found.regions[numbers[area]], {z32s(y), z32s(begin), z32s(end)});
        });
    };
    // Runs are sorted by region in two passes: this one counts them, the later one places them, so
    // both must visit the same runs.
    forEachRun([](BrightRegion& region, BrightRun) { ++region.runCount; });
    z64s first = 0;
    for (BrightRegion& region : found.regions) {
        region.firstRun = first;
        // Counts of 3 and 2 give first runs 0 and 3, and 5 runs in total. The count returns to 0
        // because it serves as the write position below, and ends at its old value.
        first += std::exchange(region.runCount, 0);
    }
    TRY(found.runs.allocate(first));
    forEachRun(
        [&](BrightRegion& region, BrightRun run) { found.runs[region.firstRun + region.runCount++] = run; });
    return 1;
}

}

zResult removeSpikes(RvoJobQueue* queue, const Map<z8u>& image, z32s passes) {
    // From 5 rows and columns on, at least one pixel has two neighbours on every side; the two
    // outermost rows and columns of the image stay as they are.
    if (image.rows < 5 || image.columns < 5 || passes < 1) return 1;
    Buffer<z8u> copy;
    TRY(copy.allocate(image.count()));
    std::copy_n(image.data, image.count(), copy.data());
    const Map<z8u> other{copy.data(), image.rows, image.columns};
    for (z32s pass = 0; pass < passes; ++pass) {
        // Neighbours come from one map and the clipped values go to the other, so rows done at the
        // same time don't influence each other.
        TRY(runInBands(queue, 2, image.rows - 2, [&](z64s y) {
            // Step 2 catches spikes two pixels wide: in 10 10 200 200 10 10, step 1 leaves both
            // 200s, as each has an equal neighbour, but two pixels away both sides are 10.
            for (const z64s step : {1, 2})
                takeMiddle(image.row(y - step), image.row(y + step), image.columns, other.row(y));
        }));
        TRY(runInBands(queue, 2, image.rows - 2, [&](z64s y) {
            const z8u* near = other.row(y) + 2;
            for (const z64s step : {1, 2})
                takeMiddle(near - step, near + step, image.columns - 4, image.row(y) + 2);
        }));
    }
    return 1;
}

zResult findBrightRegions(RvoJobQueue* queue, const Map<z8u>& image, const BrightLimits& limits,
                          BrightRegions& found) {
    found.regions.clear();
    found.runs.clear();
    if (image.count() < 1) return 1;
    struct Histogram {
        std::array<z64s, 256> counts{};
        void operator+=(const Histogram& other) {
            for (z64u i = 0; i < counts.size(); ++i) counts[i] += other.counts[i];
        }
    } histogram;
    TRY(sumInBands(queue, image.rows, histogram, [&](z64s begin, z64s end, Histogram& band) {
        // Runs through the band with one pointer, which requires rows to follow each other without
        // gaps.
        for (const z8u* p = image.row(begin); p < image.row(end); ++p) ++band.counts[*p];
    }));
    const z32s leastValue = leastBrightness(histogram.counts, limits.contrast);

    Buffer<z8u> marks;
    TRY(marks.allocate(image.count()));
    const Map<z8u> bright{marks.data(), image.rows, image.columns};
    TRY(runInBands(queue, image.rows, [&](z64s begin, z64s end) {
        return markRows(image, leastValue, limits.leastStep, begin, end, bright);
    }));
    ConnectedAreas areas;
    TRY(areas.join(image.rows, queue,
                   [&](z64s y, auto&& visit) { eachRun(bright.row(y), bright.columns, visit); }));
    return takeRegions(areas, image.rows, limits, found);
}
