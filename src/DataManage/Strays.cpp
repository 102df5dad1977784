/*
 * Finds heights that too few neighbours agree with and takes them out of a map or its mask.
 * mayHaveStrays checks a block at a time with a vectorised count of near neighbours, and only
 * blocks it can't rule out get the closer look of SensorPoints::forEachStray. StrayFinder does
 * this for all rows in parallel and gathers the places; replacing starts once the search has
 * ended. One leaveOutStrays changes the heights in place, the other writes to a copy and points
 * the map at it.
 */
#include "DataManage/Strays.h"

#include "Platform/WideLoops.h"
#include "Utilities/Maps/NoHeight.h"

namespace {

// Whether a height has fewer than two near ones left, right, above and below. Strays have, and few others:
// most parts of a map need no closer look.
template <class Height>
[[gnu::always_inline]] inline bool hasLonely(const Height* heights, z64s stride, z64s count, z32s steepest) {
    using Rise = std::make_unsigned_t<Height>;
    // With 16-bit heights a limit above 65535 becomes 65535, which no two of them exceed, instead
    // of wrapping round to a small one.
    const Rise most = Rise(std::min<z64s>(steepest, std::numeric_limits<Rise>::max()));
    const auto isNear = [=](Height a, Height b) {
        // Unsigned subtraction stays exact where a signed one would overflow: 30000 and -30000
        // give 60000, which still fits 16 bits.
        return Height(Rise(Rise(std::max(a, b)) - Rise(std::min(a, b))) <= most);
    };
    // The loop reads one height past both ends and the rows above and below, so callers must
    // provide that border.
    const Height *const above = heights - stride, *const below = heights + stride;
    Height isAny = 0;
    for (z64s i = 0; i < count; ++i) {
        const Height own = heights[i],
                     near = Height(isNear(own, heights[i - 1]) + isNear(own, heights[i + 1]) +
                                   isNear(own, above[i]) + isNear(own, below[i]));
        // Gathered without a branch, so that the loop can be vectorised. The lowest value stands
        // for no height and is not lonely itself.
        isAny |= Height((near < 2) & (own != std::numeric_limits<Height>::min()));
    }
    return isAny != 0;
}

WIDE_LOOPS bool hasLonelyOnes(const z16s* heights, z64s stride, z64s count, z32s steepest) {
    return hasLonely(heights, stride, count, steepest);
}
WIDE_LOOPS bool hasLonelyOnes(const zPoint3d16s* points, z64s stride, z64s count, z32s steepest) {
    constexpr z64s width = strayBlock + 2;
    // Three rows with a border of one on each side: `count` must not exceed strayBlock.
    z16s heights[3 * width];
    for (z64s row = 0; row < 3; ++row)
        for (z64s i = 0; i < count + 2; ++i) heights[row * width + i] = points[(row - 1) * stride + i - 1].z;
    return hasLonely(heights + width + 1, width, count, steepest);
}
WIDE_LOOPS bool hasLonelyOnes(const z32s* heights, const z16s* mask, z64s stride, z64s count, z32s steepest) {
    constexpr z64s width = strayBlock + 2;
    z32s valid[3 * width];
    for (z64s row = 0; row < 3; ++row)
        for (z64s i = 0; i < count + 2; ++i) {
            const z64s pixel = (row - 1) * stride + i - 1;
            valid[row * width + i] = mask[pixel] > 0 ? heights[pixel] : std::numeric_limits<z32s>::min();
        }
    return hasLonely(valid + width + 1, width, count, steepest);
}

// All are found before the first one goes: they are judged by one another.
class StrayFinder {
public:
    zResult find(RvoJobQueue* queue, SensorPoints& points) {
        // Must come before the workers start, as mayHaveStrays compares with `steepest`.
        points.setSteepest(points.scale);
        return runInBands(queue, bands, [&](z64s begin, z64s end) -> zResult {
            for (z64s band = begin; band < end; ++band)
                for (z64s y = band * points.rows / bands; y < (band + 1) * points.rows / bands; ++y) {
                    zResult status = 1;
                    forEachStray(points, y, 0, points.columns, [&](z64s i) {
                        // The visitor can't stop the search, so the first failure is kept and the
                        // rest of the row adds nothing.
                        if (status == 1) status = strays_[band].append(i);
                    });
                    TRY(status);
                }
            return 1;
        });
    }
    bool isEmpty() const {
        return std::all_of(strays_, strays_ + bands, [](const Buffer<z64s>& found) { return found.empty(); });
    }
    void replace(z16s* values, z16s missing) const {
        for (const Buffer<z64s>& found : strays_)
            for (const z64s i : found) values[i] = missing;
    }

private:
    // Each band has a list of its own, so workers append without a lock.
    static constexpr z64s bands = 64;
    Buffer<z64s> strays_[bands];
};

}

bool mayHaveStrays(const SensorPoints& points, z64s y, z64s begin, z64s end) {
    // At the map's edge the quick check would read outside it.
    if (y == 0 || y == points.rows - 1 || begin == 0 || end == points.columns) return true;
    const z64s stride = points.stride, count = end - begin;
    const z64s first = (points.firstRow + y) * stride + points.firstColumn + begin;
    if (points.points) return hasLonelyOnes(points.points + first, stride, count, points.steepest);
    if (points.heights) return hasLonelyOnes(points.heights + first, stride, count, points.steepest);
    return hasLonelyOnes(points.workingHeights + first, points.mask + first, stride, count, points.steepest);
}

zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale) {
    SensorPoints points;
    points.heights = heights.data;
    points.columns = points.stride = heights.columns;
    points.rows = heights.rows;
    points.scale = scale;
    StrayFinder strays;
    TRY(strays.find(queue, points));
    strays.replace(heights.data, noHeight);
    return 1;
}

zResult leaveOutStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z16s>& copy) {
    StrayFinder strays;
    TRY(strays.find(queue, map));
    if (strays.isEmpty()) return 1;
    // A reference to the map's own pointer: assigning it below switches the map to the copy, which
    // must then outlive its use.
    const z16s*& values = map.heights ? map.heights : map.mask;
    TRY(copy.allocate(map.stride * map.rows));
    TRY(runInBands(queue, copy.size(), [&](z64s begin, z64s end) -> zResult {
        std::copy(values + begin, values + end, copy.data() + begin);
        return 1;
    }));
    strays.replace(copy.data(), map.heights ? noHeight : z16s(0));
    values = copy.data();
    return 1;
}
