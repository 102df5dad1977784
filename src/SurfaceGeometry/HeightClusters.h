// Cuts a height map into its levels: the surface around, the floor of a hole, the top of a stud, a band.
//
// The heights are levelled with the main plane. Every mode of their histogram is a cluster.
#pragma once

#include "Filtering/RawHeights.h"
#include "SurfaceGeometry/MainPlane.h"
#include "Utilities/BandSums.h"
#include "Utilities/HistogramPeaks.h"

struct HeightClusters {
    FittedPlane plane;  // the main one, in steps over columns and rows
    z64f deviation = 0; // of the heights on it, steps
    z16s gapLabel = 0;  // of pixels without data
    z16s endLabel = 0;  // the number after the last label
};

namespace heightClusters {

constexpr z64s fewest = 20; // pixels of a cluster: more than that

struct Levels {
    RvoJobQueue* queue;
    const Map<z32s>& heights;
    const Map<z16s>& mask;

    zPoint3d64f pointAt(z64s y, z64s x) const { return {z64f(x), z64f(y), z64f(heights.at(y, x))}; }
};

struct NearPlane : PlaneSums {
    z64f squares = 0; // of the distances

    void operator+=(const NearPlane& other) {
        MomentSums::operator+=(other);
        squares += other.squares;
    }
};

// Moves the plane to the points within the limit, and tells how far these lay from it. Of large maps, a
// million points do.
inline zResult refit(const Levels& levels, z64f limit, FittedPlane* plane, z64f* deviation) {
    const zPoint3d64f origin = {z64f(levels.heights.columns / 2), z64f(levels.heights.rows / 2),
                                plane->centre.z};
    const FittedPlane last = *plane;
    NearPlane sums;
    const z64s step = z64s(std::sqrt(z64f(levels.heights.count()) / 1e6)) + 1;
    TRY(sumInBands(levels.queue, levels.heights.rows / step, sums,
                   [&](z64s begin, z64s end, NearPlane& band) {
                       for (z64s y = begin * step; y < end * step; y += step)
                           for (z64s x = 0; x < levels.heights.columns; x += step) {
                               if (levels.mask.at(y, x) <= 0) continue;
                               const zPoint3d64f p = levels.pointAt(y, x);
                               const z64f distance = p.z - last.at(p.x, p.y);
                               if (!(std::abs(distance) <= limit)) continue;
                               band.add(p - origin);
                               band.squares += distance * distance;
                           }
                   }));
    if (sums.count > 0) *deviation = std::sqrt(sums.squares / sums.count);
    sums.solve(origin, plane);
    return 1;
}

// The distance from the plane within which a fifth of the sample lies.
inline z64f distanceOf(const Buffer<zPoint3d64f>& sample, const FittedPlane& plane, Buffer<z64f>& distances) {
    std::transform(sample.begin(), sample.end(), distances.begin(),
                   [&](const zPoint3d64f& p) { return std::abs(p.z - plane.at(p.x, p.y)); });
    z64f* const rank = distances.begin() + distances.size() / 5;
    std::nth_element(distances.begin(), rank, distances.end());
    return *rank;
}

// The plane of the largest level. On a bent surface any tangent plane would do for that: there it is the
// plane through everything.
inline zResult findLevelPlane(const Levels& levels, HeightClusters* clusters, bool& found) {
    constexpr z64s sampleSize = 2000;
    constexpr z64f clearly = 0.5, everything = 1e18, deviations = 3, least = 3; // the last one in steps
    constexpr z32s rounds = 5;
    const z64s columns = levels.heights.columns, count = levels.heights.count();
    const auto pointAt = [&](z64s place, zPoint3d64f* point) {
        *point = levels.pointAt(place / columns, place % columns);
        return levels.mask.data[place] > 0;
    };
    MainPlane main;
    TRY(findMainPlane(count, pointAt, &main, found, minority));
    if (!found) return 1;

    Draw draw;
    Buffer<zPoint3d64f> sample;
    Buffer<z64f> distances;
    for (z64s i = 0; i < 20 * sampleSize && sample.size() < sampleSize; ++i) {
        zPoint3d64f point;
        if (pointAt(draw(count), &point)) TRY(sample.append(point));
    }
    TRY(distances.allocate(sample.size()));
    FittedPlane whole = main.plane;
    z64f deviation = 0;
    TRY(refit(levels, everything, &whole, &deviation));
    const z64f ofLevel = distanceOf(sample, main.plane, distances),
               ofWhole = distanceOf(sample, whole, distances);
    const bool isLevel = ofLevel < clearly * ofWhole;
    FittedPlane& plane = clusters->plane = isLevel ? main.plane : whole;
    deviation = (isLevel ? ofLevel : ofWhole) / minority.deviations;
    for (z32s round = 0; round < rounds; ++round)
        TRY(refit(levels, std::max(deviations * deviation, least), &plane, &deviation));
    clusters->deviation = deviation;
    return 1;
}

constexpr z32s mostBins = 32767; // to either side of the plane

// The bin of each pixel's distance from the plane, and how many pixels each has.
struct Bins {
    const Levels& levels;
    const FittedPlane& plane;
    z64f width; // steps

    z32s binAt(z64s y, z64s x) const {
        const z64f distance = (levels.heights.at(y, x) - plane.at(z64f(x), z64f(y))) / width;
        return roundHeight(std::clamp<z64f>(distance, -mostBins, mostBins)) + mostBins;
    }
    zResult count(Buffer<z32s>& counts, z64s* gaps) const {
        constexpr z32s bins = 2 * mostBins + 1;
        const z64s jobs = std::max<z64s>(RvoJobQueue_ThreadCount(levels.queue), 1), rows = levels.mask.rows;
        Buffer<z32s> all;
        TRY(all.allocate(jobs * (bins + 1)));
        TRY(runInBands(levels.queue, jobs, 0, rows, [&](z64s begin, z64s end, z64s job) -> zResult {
            z32s* const own = &all[job * (bins + 1)];
            for (z64s y = begin; y < end; ++y)
                for (z64s x = 0; x < levels.mask.columns; ++x)
                    ++own[levels.mask.at(y, x) > 0 ? binAt(y, x) : bins];
            return 1;
        }));
        TRY(counts.allocate(bins + 1));
        for (z64s i = 0; i < all.size(); ++i) counts[i % (bins + 1)] += all[i];
        *gaps = std::exchange(counts[bins], 0);
        return 1;
    }
};

// A label for each bin.
inline zResult labelBins(Buffer<z32s>& counts, z16s first, Buffer<z16s>& labels, z16s* end) {
    constexpr z32s halfWidth = 10;
    Buffer<z32s> modes, sizes;
    TRY(modes.allocate(counts.size()));
    TRY(sizes.allocate(counts.size()));
    TRY(labels.allocate(counts.size()));
    findModes(counts.data(), z32s(counts.size()), halfWidth, modes.data());
    for (z64s i = 0; i < counts.size(); ++i) sizes[modes[i]] += counts[i];
    for (z32s& size : sizes) size = size > fewest && first < std::numeric_limits<z16s>::max() ? first++ : 0;
    for (z64s i = 0; i < counts.size(); ++i) labels[i] = z16s(sizes[modes[i]]);
    *end = first;
    return 1;
}

// Gives each pixel the label of at least five of the nine around it.
inline zResult smoothLabels(RvoJobQueue* queue, const Map<z16s>& from, const Map<z16s>& to) {
    return runInBands(queue, from.rows, [&](z64s y) {
        std::copy_n(from.row(y), from.columns, to.row(y));
        if (y == 0 || y == from.rows - 1) return;
        const z16s *above = from.row(y - 1), *own = from.row(y), *below = from.row(y + 1);
        for (z64s x = 1; x < from.columns - 1; ++x) {
            const z16s label = own[x];
            if (above[x] == label && below[x] == label && own[x - 1] == label && own[x + 1] == label)
                continue;
            const z16s around[] = {above[x - 1], above[x],     above[x + 1], own[x - 1],  label,
                                   own[x + 1],   below[x - 1], below[x],     below[x + 1]};
            for (z32s i = 0; i < 5; ++i) // a majority has one of the first five
                if (std::count(around, around + 9, around[i]) >= 5) to.at(y, x) = around[i];
        }
    });
}

}

// Labels all pixels: pixels without data (mask 0 or below) with `firstLabel` when there are more than 20,
// then the clusters from the lowest one up. Clusters of 20 pixels or fewer get 0, and single pixels the label
// of most pixels around them. `found` is false, and the labels stay as they are, when there is no plane.
inline zResult findHeightClusters(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                                  z16s firstLabel, const Map<z16s>& labels, HeightClusters* clusters,
                                  bool& found) {
    using namespace heightClusters;
    constexpr z64f binsPerDeviation = 8;
    found = false;
    const auto fits = [&](const auto& map) {
        return map.rows == heights.rows && map.columns == heights.columns;
    };
    if (!heights || !fits(mask) || !fits(labels)) return zFailure_BadArgument;
    const Levels levels{queue, heights, mask};
    TRY(findLevelPlane(levels, clusters, found));
    if (!found) return 1;

    const Bins bins{levels, clusters->plane, std::max(clusters->deviation / binsPerDeviation, 1.0)};
    Buffer<z32s> counts;
    Buffer<z16s> labelOfBin;
    z64s gaps = 0;
    TRY(bins.count(counts, &gaps));
    const z16s ofGaps = clusters->gapLabel = gaps > fewest ? firstLabel : 0;
    TRY(labelBins(counts, z16s(firstLabel + (gaps > fewest)), labelOfBin, &clusters->endLabel));

    Owned<zArray2> made;
    TRY(makeMap<z16s>(made, heights.rows, heights.columns));
    const Map<z16s> raw = mapOf<z16s>(made);
    TRY(runInBands(queue, heights.rows, [&](z64s y) {
        for (z64s x = 0; x < heights.columns; ++x)
            raw.at(y, x) = mask.at(y, x) > 0 ? labelOfBin[bins.binAt(y, x)] : ofGaps;
    }));
    return smoothLabels(queue, raw, labels);
}
