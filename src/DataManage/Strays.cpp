#include "DataManage/Strays.h"

#include "Platform/WideLoops.h"
#include "Utilities/NoHeight.h"

namespace {

// Of `count` heights in a row. The lowest number is no height; `stride` leads to the row below.
template <class Height>
[[gnu::always_inline]] inline bool mark(const Height* row, z64s stride, z64s count, z32s steepest,
                                        z32s fewestBeside, z8u* isStray) {
    using Rise = std::make_unsigned_t<Height>;
    constexpr Height none = std::numeric_limits<Height>::min();
    const Rise most = Rise(std::min<z64s>(steepest, std::numeric_limits<Rise>::max()));
    const auto isNear = [=](Height a, Height b) {
        return Height(Rise(Rise(std::max(a, b)) - Rise(std::min(a, b))) <= most);
    };
    const Height *const above = row - stride, *const below = row + stride;
    // Most points have a near one left, right, above or below, and need no closer look.
    Height isAny = 0;
    for (z64s i = 0; i < count; ++i) {
        const Height own = row[i], near = Height(isNear(own, row[i - 1]) | isNear(own, row[i + 1]) |
                                                 isNear(own, above[i]) | isNear(own, below[i]));
        isAny |= Height((near == 0) & (own != none));
    }
    if (!isAny) return false;
    const Height mostMissing = Height(8 - fewestBeside);
    Height marks[strayBlock];
    for (z64s i = 0; i < count; ++i) {
        const Height own = row[i];
        const auto countBeside = [&](auto&& is) {
            return Height(is(above[i - 1]) + is(above[i]) + is(above[i + 1]) + is(row[i - 1]) +
                          is(row[i + 1]) + is(below[i - 1]) + is(below[i]) + is(below[i + 1]));
        };
        const Height near = countBeside([=](Height beside) { return isNear(own, beside); }),
                     missing = countBeside([=](Height beside) { return Height(beside == none); });
        marks[i] = Height((own != none) & (near == 0) & (missing <= mostMissing));
    }
    std::copy_n(marks, count, isStray);
    return true;
}

// Of a whole map. All are found before the first one goes: they are judged by one another.
zResult findStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z64s>& strays) {
    constexpr z64s bands = 64;
    Buffer<z64s> found[bands];
    map.setSteepest(map.scale);
    TRY(runInBands(queue, bands, [&](z64s begin, z64s end) -> zResult {
        for (z64s band = begin; band < end; ++band)
            for (z64s y = band * map.rows / bands; y < (band + 1) * map.rows / bands; ++y) {
                zResult status = 1;
                forEachStray(map, y, 0, map.columns, [&](z64s i) {
                    if (status == 1) status = found[band].append(i);
                });
                TRY(status);
            }
        return 1;
    }));
    for (const Buffer<z64s>& ofBand : found)
        for (const z64s i : ofBand) TRY(strays.append(i));
    return 1;
}

}

WIDE_LOOPS bool markStrays(const SensorPoints& points, z64s row, z64s begin, z64s count, z8u* isStray) {
    const z64s stride = points.stride, first = (points.firstRow + row) * stride + points.firstColumn + begin;
    const z64s left = std::max<z64s>(begin - 1, 0), right = std::min(begin + count + 1, points.columns);
    const bool isInside = row > 0 && row + 1 < points.rows && right - left == count + 2;
    if (points.heights && isInside)
        return mark(points.heights + first, stride, count, points.steepest, points.fewestBeside, isStray);
    // Others are gathered first, with nothing around the part.
    const auto markFor = [&](auto&& heightAt) __attribute__((always_inline)) {
        using Height = decltype(heightAt(0));
        constexpr z64s width = strayBlock + 2;
        Height heights[3 * width];
        std::fill_n(heights, 3 * width, std::numeric_limits<Height>::min());
        for (z64s y = std::max<z64s>(row - 1, 0); y < std::min(row + 2, points.rows); ++y)
            for (z64s x = left; x < right; ++x)
                heights[(y - row + 1) * width + x - begin + 1] =
                    heightAt(first + (y - row) * stride + x - begin);
        return mark(heights + width + 1, width, count, points.steepest, points.fewestBeside, isStray);
    };
    if (points.points) return markFor([&](z64s i) { return points.points[i].z; });
    if (points.heights) return markFor([&](z64s i) { return points.heights[i]; });
    if (!points.mask) return markFor([&](z64s i) { return points.workingHeights[i]; });
    return markFor([&](z64s i) {
        return points.mask[i] > 0 ? points.workingHeights[i] : std::numeric_limits<z32s>::min();
    });
}

zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale) {
    SensorPoints points;
    points.heights = heights.data;
    points.columns = points.stride = heights.columns;
    points.rows = heights.rows;
    points.scale = scale;
    Buffer<z64s> strays;
    TRY(findStrays(queue, points, strays));
    for (const z64s i : strays) heights.data[i] = noHeight;
    return 1;
}

zResult leaveOutStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z16s>& copy) {
    Buffer<z64s> strays;
    TRY(findStrays(queue, map, strays));
    if (strays.empty()) return 1;
    const z16s*& values = map.heights ? map.heights : map.mask;
    TRY(copy.allocate(map.stride * map.rows));
    TRY(runInBands(queue, copy.size(), [&](z64s begin, z64s end) -> zResult {
        std::copy(values + begin, values + end, copy.data() + begin);
        return 1;
    }));
    for (const z64s i : strays) copy[i] = map.heights ? noHeight : z16s(0);
    values = copy.data();
    return 1;
}
