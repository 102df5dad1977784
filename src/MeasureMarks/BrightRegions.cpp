// A pixel is bright when it is so in the whole image and beside its neighbours: marks lie on grey parts, too,
// and close together. The image is cut into blocks of rows that stay in the cache, and all loops over pixels
// are plain ones over bytes.
#include "MeasureMarks/BrightRegions.x.h"

#include "Utilities/BandSums.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace {

constexpr z64s blockRows = 48;
constexpr z64s around = 4;   // the neighbourhood that a pixel is compared with: 9 x 9
constexpr z64s cutReach = 2; // how far steep steps are cut away
constexpr z64s mostRegions = 1000;

using Table = std::array<z8u, 256>;

// Each value becomes the middle one of itself and two others.
void takeMiddle(const z8u* a, const z8u* b, z64s count, z8u* values) {
    for (z64s i = 0; i < count; ++i) {
        const z8u low = std::min(a[i], b[i]), high = std::max(a[i], b[i]);
        values[i] = std::max(low, std::min(values[i], high));
    }
}

// Each item becomes the extreme of itself and the `width` - 1 behind it. Widths of 3, 5 and 9.
template <class Extreme>
void spanRows(z8u* rows, z64s count, z64s stride, z64s width, const Extreme& extreme) {
    const auto join = [&](z64s step) {
        count -= step;
        for (z64s i = 0; i < count * stride; ++i) rows[i] = extreme(rows[i], rows[i + step * stride]);
    };
    for (z64s covered = 1; covered < width;) {
        const z64s step = std::min(covered, width - covered);
        join(step);
        covered += step;
    }
}
template <class Extreme>
void spanWindow(z8u* rows, z64s count, z64s stride, z64s width, const Extreme& extreme) {
    spanRows(rows, count, stride, width, extreme);
    // Along the rows the same, as if they were one: what runs over their ends isn't used.
    spanRows(rows, (count - width + 1) * stride, 1, width, extreme);
}
constexpr auto lower = [](z8u a, z8u b) { return std::min(a, b); };
constexpr auto higher = [](z8u a, z8u b) { return std::max(a, b); };

// Stretches the brightness between two quantiles to 0 ... 255. Dark pixels get 0.
Table stretch(const std::array<z64s, 256>& histogram, z32s contrast) {
    const z64s pixels = std::accumulate(histogram.begin(), histogram.end(), z64s(0));
    const z64s lowCount = z64s(0.02 * z64f(pixels)), highCount = z64s(0.97 * z64f(pixels));
    z32s low = 0, high = 0;
    z64s below = 0;
    for (z32s value = 0; value < 256; ++value) {
        below += histogram[z64u(value)];
        if (below < lowCount) low = value;
        if (below <= highCount) high = value;
    }
    const z32s margin = std::min(std::max(255 - 2 * contrast, 0), contrast);
    const z32s range = std::max(high - low - 2 * margin, 40);
    Table levels{};
    for (z32s value = low + margin + 1; value < 256; ++value) {
        const z32s level = (value - low - margin) * 256 / range;
        if (value >= 0 && level >= std::max(2 * contrast, 1)) levels[z64u(value)] = z8u(std::min(level, 255));
    }
    return levels;
}

// The level below which neighbours of a pixel lie behind a step. Brighter pixels allow for more.
struct StepTables {
    Table near{}, far{};

    explicit StepTables(z32s contrast) {
        struct Class {
            z32s above;
            z64f factor;
        };
        constexpr Class classes[] = {{220, 1.3}, {200, 1.25}, {180, 1.1}, {160, 1.05}};
        for (z32s level = std::max(contrast, 0) + 1; level < 256; ++level) {
            z32s step = level > 100 ? contrast : z32s(0.9 * contrast);
            for (const Class& c : classes)
                if (level > c.above) {
                    step = std::max(contrast,
                                    z32s(std::min(c.factor * contrast, c.above - c.factor * contrast)));
                    break;
                }
            near[z64u(level)] = z8u(std::max(level - step, 0));
            far[z64u(level)] = z8u(std::max(level - z32s(1.3 * step), 0));
        }
    }
};

// Marks the bright pixels of rows begin to end - 1 with 1.
class BrightBlock {
public:
    zResult setUp(z64s columns) {
        stride_ = columns + 2 * (around + cutReach);
        const z64s size = (blockRows + 2 * (around + cutReach) + 1) * stride_;
        for (Buffer<z8u>* plane : {&values_, &low_, &high_, &near_, &far_}) TRY(plane->allocate(size));
        return 1;
    }

    void mark(const Map<z8u>& image, const Table& levels, const StepTables& steps, z32s leastStep, z64s begin,
              z64s end, const Map<z8u>& bright) {
        constexpr z64s margin = around + cutReach;
        const z64s rows = end - begin + 2 * margin;
        for (z64s y = 0; y < rows; ++y) {
            z8u* row = values_.data() + y * stride_;
            const z8u* pixels = image.row(std::clamp<z64s>(begin + y - margin, 0, image.rows - 1));
            std::fill_n(row, margin, pixels[0]);
            std::copy_n(pixels, image.columns, row + margin);
            std::fill_n(row + margin + image.columns, margin, pixels[image.columns - 1]);
        }
        std::copy_n(values_.data(), rows * stride_, low_.data());
        std::copy_n(values_.data(), rows * stride_, high_.data());
        spanWindow(low_.data(), rows, stride_, 2 * around + 1, lower);
        spanWindow(high_.data(), rows, stride_, 2 * around + 1, higher);

        // From here on a plane's first pixel is that at `around` rows and columns of the values.
        const z64s markRows = end - begin + 2 * cutReach;
        z8u* values = values_.data() + around * (stride_ + 1);
        keepBright(low_.data(), high_.data(), leastStep, markRows * stride_, values);
        findLevels(levels, steps, markRows * stride_, values, near_.data(), far_.data());
        spanWindow(near_.data(), markRows, stride_, 3, higher);
        spanWindow(far_.data(), markRows, stride_, 5, higher);

        for (z64s y = begin; y < end; ++y) {
            const z64s first = (y - begin) * stride_;
            const z8u* level = values + first + cutReach * (stride_ + 1);
            const z8u* near = near_.data() + first + (cutReach - 1) * (stride_ + 1);
            const z8u* far = far_.data() + first;
            z8u* marks = bright.row(y);
            for (z64s x = 0; x < image.columns; ++x)
                marks[x] = (level[x] > 0) & (level[x] >= near[x]) & (level[x] >= far[x]);
        }
    }

private:
    // Pixels below the middle of their neighbourhood become 0.
    static void keepBright(const z8u* lows, const z8u* highs, z32s leastStep, z64s count, z8u* values) {
        for (z64s i = 0; i < count; ++i) {
            const z32s low = lows[i], high = highs[i], value = values[i];
            const bool isDark = (high - low > leastStep) & (2 * value < low + high);
            values[i] = isDark ? 0 : z8u(value);
        }
    }
    static void findLevels(const Table& levels, const StepTables& steps, z64s count, z8u* values, z8u* near,
                           z8u* far) {
        for (z64s i = 0; i < count; ++i) {
            const z8u level = levels[values[i]];
            values[i] = level;
            near[i] = steps.near[level];
            far[i] = steps.far[level];
        }
    }

    z64s stride_ = 0;
    Buffer<z8u> values_, low_, high_, near_, far_;
};

// Calls visit(begin, end) for every run of a row.
template <class Visit> void eachRun(const z8u* row, z64s columns, Visit&& visit) {
    for (z64s x = 0; x < columns;) {
        const void* next =
            std::char_traits<char>::find(reinterpret_cast<const char*>(row) + x, z64u(columns - x), char(1));
        if (!next) return;
        const z64s begin = static_cast<const z8u*>(next) - row;
        z64s end = begin + 1;
        while (end < columns && row[end]) ++end;
        visit(z32s(begin), z32s(end));
        x = end;
    }
}

zResult collectRuns(RvoJobQueue* queue, const Map<z8u>& bright, Buffer<BrightRun>& runs) {
    Buffer<z64s> starts;
    TRY(starts.allocate(bright.rows + 1));
    const auto count = [&](z64s y) {
        eachRun(bright.row(y), bright.columns, [&](z32s, z32s) { ++starts[y + 1]; });
    };
    TRY(runInBands(queue, bright.rows, count));
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    TRY(runs.allocate(starts[bright.rows]));
    return runInBands(queue, bright.rows, [&](z64s y) {
        BrightRun* next = runs.data() + starts[y];
        eachRun(bright.row(y), bright.columns, [&](z32s begin, z32s end) {
            *next++ = {z32s(y), begin, end};
        });
    });
}

// For each run the last one of its region. Regions hang together across corners, too.
class RunForest {
public:
    zResult join(const Buffer<BrightRun>& runs) {
        TRY(parents_.allocate(runs.size()));
        std::iota(parents_.begin(), parents_.end(), z32s(0));
        z64s above = 0;
        for (z64s i = 0; i < runs.size(); ++i) {
            const BrightRun& run = runs[i];
            while (runs[above].y < run.y - 1 || (runs[above].y == run.y - 1 && runs[above].end < run.begin))
                ++above;
            for (z64s j = above; runs[j].y == run.y - 1 && runs[j].begin <= run.end; ++j)
                parents_[lastOf(z32s(j))] = lastOf(z32s(i));
        }
        return 1;
    }
    z32s lastOf(z32s run) {
        while (parents_[run] != run) run = parents_[run] = parents_[parents_[run]];
        return run;
    }

private:
    Buffer<z32s> parents_;
};

// The area from which on about 1000 regions stay.
zResult leastArea(const Buffer<z64s>& areas, const BrightLimits& limits, z64s* least) {
    *least = limits.minimumArea;
    Buffer<z64s> fitting;
    for (const z64s area : areas)
        if (area >= std::max<z64s>(limits.minimumArea, 1) && area <= limits.maximumArea)
            TRY(fitting.append(area));
    if (fitting.size() < mostRegions) return 1;
    z64s* last = fitting.begin() + mostRegions - 1;
    std::nth_element(fitting.begin(), last, fitting.end(), std::greater());
    *least = *last;
    return 1;
}

zResult joinRuns(const Buffer<BrightRun>& runs, const BrightLimits& limits, BrightRegions& found) {
    RunForest forest;
    TRY(forest.join(runs));
    Buffer<z64s> areas, numbers; // by the region's last run
    TRY(areas.allocate(runs.size()));
    TRY(numbers.allocate(runs.size()));
    for (z64s i = 0; i < runs.size(); ++i) areas[forest.lastOf(z32s(i))] += runs[i].end - runs[i].begin;
    z64s least = 0;
    TRY(leastArea(areas, limits, &least));

    for (z64s i = 0; i < runs.size(); ++i) {
        const bool fits = areas[i] > 0 && areas[i] >= least && areas[i] <= limits.maximumArea;
        numbers[i] = fits ? found.regions.size() : -1;
        if (fits) TRY(found.regions.append({.pixels = areas[i]}));
    }
    const auto regionOf = [&](z64s run) {
        const z64s number = numbers[forest.lastOf(z32s(run))];
        return number < 0 ? nullptr : &found.regions[number];
    };
    for (z64s i = 0; i < runs.size(); ++i)
        if (BrightRegion* region = regionOf(i)) ++region->runCount;
    z64s first = 0;
    for (BrightRegion& region : found.regions) {
        region.firstRun = first;
        first += std::exchange(region.runCount, 0);
    }
    TRY(found.runs.allocate(first));
    for (z64s i = 0; i < runs.size(); ++i)
        if (BrightRegion* region = regionOf(i)) found.runs[region->firstRun + region->runCount++] = runs[i];
    return 1;
}

}

zResult removeSpikes(RvoJobQueue* queue, const Map<z8u>& image, z32s passes) {
    if (image.rows < 5 || image.columns < 5 || passes < 1) return 1;
    Buffer<z8u> copy;
    TRY(copy.allocate(image.count()));
    std::copy_n(image.data, image.count(), copy.data());
    const Map<z8u> other{copy.data(), image.rows, image.columns};
    for (z32s pass = 0; pass < passes; ++pass) {
        TRY(runInBands(queue, 2, image.rows - 2, [&](z64s y) {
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
        for (const z8u* p = image.row(begin); p < image.row(end); ++p) ++band.counts[*p];
    }));
    const Table levels = stretch(histogram.counts, limits.contrast);
    const StepTables steps(limits.contrast);

    Buffer<z8u> marks;
    TRY(marks.allocate(image.count()));
    const Map<z8u> bright{marks.data(), image.rows, image.columns};
    TRY(runInBands(queue, image.rows, [&](z64s begin, z64s end) -> zResult {
        BrightBlock block;
        TRY(block.setUp(image.columns));
        for (z64s y = begin; y < end; y += blockRows)
            block.mark(image, levels, steps, limits.leastStep, y, std::min(y + blockRows, end), bright);
        return 1;
    }));
    Buffer<BrightRun> runs;
    TRY(collectRuns(queue, bright, runs));
    return runs.size() > 0 ? joinRuns(runs, limits, found) : 1;
}
