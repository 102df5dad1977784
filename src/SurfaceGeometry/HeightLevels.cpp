#include "SurfaceGeometry/HeightLevels.h"

#include "SurfaceGeometry/RegularPixels.h"
#include "Utilities/BandSums.h"
#include "Utilities/Signals/HistogramPeaks.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z32s mostBins = 32767; // to either side of the plane

// The sums are those of distances from the last plane.
struct Residuals : PlaneSums {
    z64f squares = 0;
    void operator+=(const Residuals& other) {
        PlaneSums::operator+=(other);
        squares += other.squares;
    }
};

struct Bins {
    z32s width = 1; // steps
    z32s startOf(z32s bin) const { return (bin - mostBins) * width; }

    // Calls work(x, bin) for the valid pixels of a row.
    template <class Work>
    void visitRow(const HeightLevels& levels, const z32s* heights, const z16s* mask, z64s y, z64s columns,
                  Work&& work) const {
        constexpr z64s block = 256;
        const HeightLevels::Row row = levels.row(y);
        const z64f perStep = 1.0 / width;
        z32s bins[block];
        for (z64s begin = 0; begin < columns; begin += block) {
            const z64s count = std::min(block, columns - begin);
            for (z64s i = 0; i < count; ++i) { // without branches, so that it is vectorised
                z64f bin = (row.levelled(z32s(begin + i), heights[begin + i]) + 0.5) * perStep + mostBins;
                bin = bin > 0 ? bin : 0;
                bins[i] = z32s(bin < 2 * mostBins ? bin : 2 * mostBins);
            }
            for (z64s i = 0; i < count; ++i)
                if (mask[begin + i] > 0) work(begin + i, bins[i]);
        }
    }
};

struct Histogram {
    z32s counts[2 * mostBins + 2] = {}; // one more bin than there are
    void operator+=(const Histogram& other) {
        for (z32s i = 0; i < 2 * mostBins + 1; ++i) counts[i] += other.counts[i];
    }
};

// Sums of a histogram over a window.
class Smoothed {
public:
    zResult take(const Histogram& histogram, z32s halfWidth) {
        reach_ = halfWidth;
        TRY(sums_.allocate(z64s(std::size(histogram.counts)) + 1));
        for (z64s i = 0; i + 1 < sums_.size(); ++i) sums_[i + 1] = sums_[i] + histogram.counts[i];
        return 1;
    }
    z64s at(z32s bin) const {
        return sums_[std::min<z64s>(bin + reach_ + 1, sums_.size() - 1)] - sums_[std::max(bin - reach_, 0)];
    }
    // Whether the histogram falls below half of the smaller peak between the two, and not by chance.
    bool hasValley(z32s first, z32s last) const {
        constexpr z64f deviations = 3; // of a count, which chance moves by its root
        z64s lowest = at(first);
        for (z32s bin = first + 1; bin <= last; ++bin) lowest = std::min(lowest, at(bin));
        return 2 * (z64f(lowest) + deviations * std::sqrt(z64f(lowest))) <
               z64f(std::min(at(first), at(last)));
    }

private:
    Buffer<z64s> sums_; // of the bins before each one
    z32s reach_ = 0;
};

// Numbers the modes that hold more than a few pixels, in ascending order. What slants against the main plane
// has many that touch: they are one level where no valley parts them.
zResult numberModes(const Histogram& histogram, const Bins& bins, z32s halfWidth, Buffer<z16s>& labels,
                    HeightLevels& levels) {
    constexpr z64s fewest = 20;
    const z32s count = z32s(std::size(histogram.counts));
    Buffer<z32s> modes;
    Buffer<z64s> sizes;
    Smoothed smoothed;
    TRY(modes.allocate(count));
    TRY(sizes.allocate(count));
    TRY(labels.allocate(count));
    TRY(smoothed.take(histogram, halfWidth / 2));
    z32s first = 0, used = count;
    while (first < count - 1 && histogram.counts[first] == 0) ++first;
    while (used > first + 1 && histogram.counts[used - 1] == 0) --used;
    used = std::min(used + 1, count); // the last bin takes part in no window
    findModes(histogram.counts + first, used - first, halfWidth, modes.data() + first);
    for (z32s i = 0; i < count; ++i)
        modes[i] = i < first ? first + modes[first] : i < used ? first + modes[i] : modes[used - 1];
    for (z32s i = 0; i < count; ++i) sizes[modes[i]] += histogram.counts[i];
    levels.ranges.clear();
    z32s last = -1; // the peak of the level before, if nothing lies between
    for (z32s i = 0; i < count;) {
        const z32s peak = modes[i];
        z32s end = i + 1;
        while (end < count && modes[end] == peak) ++end;
        const bool isSame = last >= 0 && smoothed.at(peak) > fewest && !smoothed.hasValley(last, peak);
        if (sizes[peak] <= fewest && !isSame) {
            last = -1;
        } else {
            // Of two levels, the smaller one would lose pixels if they were parted in the valley.
            z32s begin = last < 0 ? i : (last + peak + 1) / 2;
            if (isSame) begin = end;
            if (last >= 0) {
                levels.ranges[levels.ranges.size() - 1].y = bins.startOf(begin);
                std::fill(&labels[i], &labels[0] + std::max(begin, i), z16s(levels.ranges.size()));
            }
            if (!isSame) {
                TRY(levels.ranges.append({bins.startOf(begin), bins.startOf(end)}));
                std::fill(&labels[begin], &labels[0] + end, z16s(levels.ranges.size()));
            }
            if (!isSame || smoothed.at(peak) > smoothed.at(last)) last = peak;
        }
        i = end;
    }
    levels.count = z32s(levels.ranges.size());
    return 1;
}

}

zResult refinePlane(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f accuracy,
                    MainPlane& main) {
    constexpr z64f enough = 1e6, deviations = 3, cut = 0.986; // what the tails beyond 3 add
    const z64s step = toInt64(std::sqrt(z64f(heights.count()) / enough)) + 1;
    for (z32s pass = 0; pass < 4; ++pass) {
        const FittedPlane plane = main.plane;
        const z64f limit = std::max(deviations * main.deviation, accuracy);
        Residuals sums;
        TRY(sumInBands(queue, heights.rows / step, sums, [&](z64s begin, z64s end, Residuals& band) {
            for (z64s y = begin * step; y < end * step; y += step)
                for (z64s x = 0; x < heights.columns; x += step) {
                    const z64f residual = heights.at(y, x) - plane.at(z64f(x), z64f(y));
                    if (mask.at(y, x) <= 0 || !(std::abs(residual) <= limit)) continue;
                    band.add({z64f(x) - plane.centre.x, z64f(y) - plane.centre.y, residual});
                    band.squares += residual * residual;
                }
        }));
        FittedPlane change;
        if (sums.count < 3 || !sums.solve({}, &change)) return 1;
        main.plane.centre.z += change.at(0, 0);
        main.plane.slopeX += change.slopeX;
        main.plane.slopeY += change.slopeY;
        main.deviation = std::sqrt(sums.squares / sums.count) / cut;
    }
    return 1;
}

zResult findHeightLevels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                         HeightLevels& levels, z32s halfWidth) {
    levels.count = 0;
    if (!heights || mask.rows != heights.rows || mask.columns != heights.columns) return zFailure_BadArgument;
    const auto pointAt = [&](z64s pixel, zPoint3d64f* point) {
        *point = {z64f(pixel % heights.columns), z64f(pixel / heights.columns), z64f(heights.data[pixel])};
        return mask.data[pixel] > 0;
    };
    MainPlane main;
    bool found = false;
    TRY(findMainPlane(heights.count(), pointAt, &main, found, minority));
    if (!found) { // perhaps nearly all pixels are without data
        Buffer<z64s> valid;
        for (z64s i = 0; i < mask.count(); ++i)
            if (mask.data[i] > 0) TRY(valid.append(i));
        const auto validAt = [&](z64s i, zPoint3d64f* point) { return pointAt(valid[i], point); };
        TRY(findMainPlane(valid.size(), validAt, &main, found, minority));
    }
    if (!found) return 1;
    TRY(refinePlane(queue, heights, mask, 3, main));
    levels.plane = main.plane;
    levels.deviation = main.deviation;

    TRY(findRegularPixels(queue, heights, mask, 0, levels.regular, &levels.noise));
    const Map<z16s> counted = mapOf<z16s>(levels.regular); // stray heights would fill the valleys
    const Bins bins{std::max(toInt32(main.deviation / 6), 1)};
    Buffer<Histogram> histogram;
    TRY(histogram.allocate(1));
    TRY(sumInBands(queue, heights.rows, histogram[0], [&](z64s begin, z64s end, Histogram& band) {
        for (z64s y = begin; y < end; ++y)
            bins.visitRow(levels, heights.row(y), counted.row(y), y, heights.columns,
                          [&](z64s, z32s bin) { ++band.counts[bin]; });
    }));
    Buffer<z16s> labelOf;
    // Bins can't be narrower than height steps: where there is little noise, a few of them are enough.
    constexpr z64f least = 2, deviations = 5;
    const z64f enough = std::max(least, deviations * main.deviation) / bins.width;
    TRY(numberModes(histogram[0], bins, toInt32(std::ceil(std::min<z64f>(halfWidth, enough))), labelOf,
                    levels));

    TRY(makeMap<z16s>(levels.labels, heights.rows, heights.columns));
    const Map<z16s> labels = mapOf<z16s>(levels.labels);
    TRY(runInBands(queue, heights.rows, [&](z64s y) {
        bins.visitRow(levels, heights.row(y), mask.row(y), y, heights.columns,
                      [&](z64s x, z32s bin) { labels.at(y, x) = labelOf[bin]; });
    }));
    return keepMajority(queue, labels);
}

zResult keepMajority(RvoJobQueue* queue, const Map<z16s>& values) {
    constexpr z32s passes = 2;
    Owned<zArray2> copy;
    TRY(makeMap<z16s>(copy, values.rows, values.columns));
    const Map<z16s> old = mapOf<z16s>(copy);
    const z64s columns = values.columns;
    const auto cleanRow = [&](z64s y) {
        const z64s places[] = {-columns - 1, -columns, -columns + 1, -1, 0, 1,
                               columns - 1,  columns,  columns + 1};
        for (z64s x = 1; x < columns - 1; ++x) {
            const z16s* const pixel = &old.at(y, x);
            if (pixel[-columns] == *pixel && pixel[columns] == *pixel && pixel[-1] == *pixel &&
                pixel[1] == *pixel)
                continue;
            // Only the value that outlasts being paired off with others can have the majority.
            z16s value = 0;
            z32s lead = 0, count = 0;
            for (const z64s place : places) {
                if (lead == 0) value = pixel[place];
                lead += pixel[place] == value ? 1 : -1;
            }
            for (const z64s place : places) count += pixel[place] == value;
            if (count >= 5) values.at(y, x) = value;
        }
    };
    for (z32s pass = 0; pass < passes; ++pass) {
        TRY(runInBands(queue, values.rows, [&](z64s y) { std::copy_n(values.row(y), columns, old.row(y)); }));
        TRY(runInBands(queue, 1, std::max<z64s>(values.rows - 1, 1), [&](z64s y) { cleanRow(y); }));
    }
    return 1;
}
