/*
 * Remembers a round patch of a height map as a weighted histogram of its heights and finds it
 * again in other maps. Creating a pattern builds the pixel weights, chooses the bins and fills the
 * histogram. Tracking then repeats one step: it takes the histogram of the window at the current
 * position, weighs each pixel by how its bin compares with the pattern, and moves to the mean of
 * the pixels so weighted. The reliability check runs the same search from displaced starts.
 * Without a pattern, a search leaves the position alone.
 */
#include "SurfaceGeometry/Patterns/RvoElemMeanshift.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>

// The fields from `reach` on belong together: creating a pattern sets them all, and an empty
// `reference` keeps the searches from using the others.
struct RvoElemMeanshift : zObject {
    z32s histogramCount = 1024, weightMaximum = 4096, stepMaximum = 100;
    z32s reach = 0; // of the window: rows and columns -reach to reach - 1 around its centre
    z32s lowest = 0;
    // Stays 1 unless the heights of the pattern span more than the bins allowed.
    z64f binsPerStep = 1;
    Buffer<z32s> kernel;    // the weight of each pixel of the window
    Buffer<z64s> reference; // the pattern's histogram; empty without a pattern
};
DEFINE_CLASS(RvoElemMeanshift)

namespace {

constexpr z32s largestSize = 16384;

// Calls visit(dy, dx, height, weight) for the pixels of the window that lie in the map and have a weight.
template <class Visit>
void forEachPixel(const RvoElemMeanshift* tracker, const Map<z32s>& map, z64s centreY, z64s centreX,
                  Visit&& visit) {
    const z64s reach = tracker->reach;
    // Clipping lets the centre lie near or beyond the edge: with centreX 3 and reach 8, dx starts
    // at -3. Far outside, nothing is visited.
    const z64s firstX = std::max(-reach, -centreX), endX = std::min(reach, map.columns - centreX);
    for (z64s dy = std::max(-reach, -centreY); dy < std::min(reach, map.rows - centreY); ++dy) {
        // Points to the middle of the kernel's row, as dx is negative left of the centre.
        const z32s* const weights = &tracker->kernel[(dy + reach) * 2 * reach + reach];
        for (z64s dx = firstX; dx < endX; ++dx)
            if (weights[dx] > 0) visit(dy, dx, map.at(centreY + dy, centreX + dx), weights[dx]);
    }
}

// Needs a reference that isn't empty. Heights beyond the pattern's range fall into the first or
// last bin.
z64s binOf(const RvoElemMeanshift* tracker, z32s height) {
    const z64f bin = (z64f(height) - tracker->lowest) * tracker->binsPerStep;
    return z64s(std::clamp(bin, 0.0, z64f(tracker->reference.size() - 1)));
}

// The weight falls with the squared distance: with reach 2 and maximum 4096, a pixel at distance 1
// gets 4096 - 4096 / 4 = 3072. From the radius outwards it is 0, which makes the window round.
zResult buildKernel(RvoElemMeanshift* tracker) {
    const z64s reach = tracker->reach, square = reach * reach, most = tracker->weightMaximum;
    TRY(tracker->kernel.allocate(4 * square));
    z32s* weight = tracker->kernel.data();
    for (z64s dy = -reach; dy < reach; ++dy)
        for (z64s dx = -reach; dx < reach; ++dx) {
            const z64s distance = dx * dx + dy * dy;
            *weight++ = distance < square ? z32s(most - distance * most / square) : 0;
        }
    return 1;
}

// How much more often the pattern holds the heights of each bin than the window does.
zResult weighBins(const RvoElemMeanshift* tracker, const Map<z32s>& map, z64s y, z64s x, Buffer<z64s>& bins) {
    TRY(bins.allocate(tracker->reference.size()));
    forEachPixel(tracker, map, y, x,
                 [&](z64s, z64s, z32s height, z32s weight) { bins[binOf(tracker, height)] += weight; });
    // The ratios replace the counts in place. With a maximum of 4096, 400 in the pattern against
    // 100 in the window gives 4096 * 2 = 8192; a bin that the pattern lacks gives 0.
    for (z64s i = 0; i < bins.size(); ++i)
        if (bins[i] > 0)
            bins[i] = z64s(tracker->weightMaximum * std::sqrt(z64f(tracker->reference[i]) / z64f(bins[i])));
    return 1;
}

// `isLost` when no pixel of the window has anything in common with the pattern.
zResult track(const RvoElemMeanshift* tracker, const Map<z32s>& map, zPoint64f* position, bool& isLost) {
    constexpr z64f smallestMove = 0.01; // pixels
    isLost = false;
    Buffer<z64s> weights;
    z64f move = HUGE_VAL;
    for (z32s step = 0; step < tracker->stepMaximum && move > smallestMove; ++step) {
        const z64s x = roundInt32(position->x), y = roundInt32(position->y);
        TRY(weighBins(tracker, map, y, x, weights));
        z64s sum = 0, sumX = 0, sumY = 0;
        // The kernel's weight is ignored here: it is linear in the squared distance, so its slope
        // is constant and mean shift needs only the plain mean over the circle.
        forEachPixel(tracker, map, y, x, [&](z64s dy, z64s dx, z32s height, z32s) {
            const z64s weight = weights[binOf(tracker, height)];
            sum += weight, sumX += dx * weight, sumY += dy * weight;
        });
        // Also avoids dividing by 0. The position stays where the previous step left it.
        isLost = sum == 0;
        if (isLost) return 1;
        const z64f moveX = z64f(sumX) / z64f(sum), moveY = z64f(sumY) / z64f(sum);
        move = std::hypot(moveX, moveY);
        // Parts of pixels add up until they move the window. Where it stands still, it alone counts.
        *position = move > smallestMove ? zPoint64f{position->x + moveX, position->y + moveY}
                                        : zPoint64f{z64f(x) + moveX, z64f(y) + moveY};
    }
    return 1;
}

}

zResult RvoElemMeanshift_Construct(RvoElemMeanshift** tracker, zAlloc* allocator) {
    return construct(tracker, allocator);
}

DEFINE_SETTER(RvoElemMeanshift, HistogramCount, z32s, histogramCount);
DEFINE_SETTER(RvoElemMeanshift, WeightTableMaximum, z32s, weightMaximum);
DEFINE_SETTER(RvoElemMeanshift, StepMaximum, z32s, stepMaximum);

zResult RvoElemMeanshift_CreateReferencePattern(RvoElemMeanshift* tracker, zArray2* map, zPoint32s centre,
                                                z32s size) {
    CHECK(tracker);
    const Map<z32s> heights = mapOf<z32s>(map);
    if (!heights || size < 2 || size > largestSize || tracker->weightMaximum < 1) return zFailure_BadArgument;
    // From here on, a failure leaves the tracker without a pattern; arguments refused above leave
    // the old one.
    tracker->reference.clear();
    tracker->reach = size / 2;
    TRY(buildKernel(tracker));
    z32s lowest = std::numeric_limits<z32s>::max(), highest = std::numeric_limits<z32s>::min();
    z64s count = 0;
    const auto visit = [&](auto&& work) { forEachPixel(tracker, heights, centre.y, centre.x, work); };
    visit([&](z64s, z64s, z32s height, z32s) {
        lowest = std::min(lowest, height), highest = std::max(highest, height), ++count;
    });
    if (count == 0) return zFailure_BadArgument;

    // With noise, narrow bins would hold other heights in each map.
    constexpr z64s fewestBins = 8, pixelsInBin = 20;
    // 1000 pixels allow 50 bins at most, 100 pixels still 8, however large the histogram count is.
    const z64s most = std::clamp<z64s>(tracker->histogramCount, 1, std::max(fewestBins, count / pixelsInBin));
    const z64s range = z64s(highest) - lowest;
    tracker->lowest = lowest;
    tracker->binsPerStep = range > most ? z64f(most) / z64f(range) : 1;
    // A flat pattern has range 0 and gets one bin. The highest height shares the last bin through
    // the clamp in binOf.
    TRY(tracker->reference.allocate(std::clamp<z64s>(range, 1, most)));
    visit(
        [&](z64s, z64s, z32s height, z32s weight) { tracker->reference[binOf(tracker, height)] += weight; });
    return 1;
}

zResult RvoElemMeanshift_SetReferencePattern(RvoElemMeanshift* tracker, zArray2* pattern) {
    CHECK(tracker);
    if (!pattern) return 1;
    // Limiting the length before narrowing it keeps an oversized pattern too large, so that it is
    // still refused.
    const z32s size = z32s(std::min<z64s>(zArray_Length(pattern, 1), largestSize + 1));
    if (zArray_Length(pattern, 0) != zArray_Length(pattern, 1)) return 0;
    return RvoElemMeanshift_CreateReferencePattern(tracker, pattern, {size / 2, size / 2}, size);
}

zResult RvoElemMeanshift_Tracking(RvoElemMeanshift* tracker, zArray2* map, zPoint64f* position) {
    CHECK(tracker);
    if (!position) return zFailure_BadArgument;
    const Map<z32s> heights = mapOf<z32s>(map);
    bool isLost = false;
    // A lost pattern isn't reported: the result is 1 then, too.
    return tracker->reference.empty() || !heights ? 1 : track(tracker, heights, position, isLost);
}

zResult RvoElemMeanshift_FineMatching(RvoElemMeanshift* tracker, zArray2* map, zPoint64f* position) {
    return RvoElemMeanshift_Tracking(tracker, map, position);
}

zResult RvoElemMeanshift_CheckReliability(RvoElemMeanshift* tracker, zArray2* map, zPoint3d64f* position,
                                          z64f* deviation, z32s step) {
    CHECK(tracker);
    if (!position || !deviation) return zFailure_BadArgument;
    constexpr zPoint32s directions[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};
    constexpr z32s enough = 5;
    const Map<z32s> heights = mapOf<z32s>(map);
    z64f squares = 0;
    z32s count = 0;
    position->z = 0;
    for (const zPoint32s& direction : directions) {
        zPoint64f probe = {position->x + z64f(step) * direction.x, position->y + z64f(step) * direction.y};
        bool isLost = false;
        if (!tracker->reference.empty() && heights) TRY(track(tracker, heights, &probe, isLost));
        // One lost start ends the check: z keeps the count so far, and the deviation is unchanged.
        if (isLost) return 1;
        const z64f x = std::abs(probe.x - position->x), y = std::abs(probe.y - position->y);
        if (!(x < *deviation && y < *deviation)) continue;
        squares += x * x + y * y;
        position->z = ++count;
    }
    // The root mean square distance: five ends that are each off by 0.3 and 0.4 give sqrt(1.25 /
    // 5) = 0.5.
    if (count >= enough) *deviation = std::sqrt(squares / count);
    return 1;
}
