// On a plane, however steep, a height is the middle of any two that lie opposite each other around it. Beside
// an edge that holds for those along it. So the mean is taken of the pairs whose middle is off by no more
// than noise.
#include "Filtering/EdgeMeans.h"

#include "Filtering/PixelNoise.h"
#include "Filtering/RawHeights.h"
#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"

#include <algorithm>

namespace {

constexpr z64s cellSize = 8; // pixels, which are judged together

// Adds the squares of how far heights were moved, and how many there are.
WIDE_LOOPS void addMoves(const z32s* heights, const z32s* measured, const z16s* mask, z64s count,
                         z32f* squares, z32f* counts) {
    for (z64s x = 0; x < count; ++x) {
        const z32s valid = -z32s(mask[x] > 0);
        const z32f moved = z32f(lowered(heights[x], measured[x]) & valid);
        squares[x] += moved * moved;
        counts[x] -= z32f(valid);
    }
}

struct EdgeMeans {
    const Map<z32s>& heights;
    const Map<z16s>& mask;
    const z32s* measured;
    z64s radius;
    z32s reach; // of a pair's middle, twice

    // Of up to `most` pixels side by side.
    static constexpr z64s most = 64;
    WIDE_LOOPS void replace(z64s y, z64s begin, z64s end) const {
        const z64s columns = mask.columns;
        const z32s* const own = &measured[y * columns];
        z32s sums[most] = {}, counts[most] = {};
        for (z64s v = 0; v <= std::min({radius, y, mask.rows - 1 - y}); ++v)
            for (z64s u = v == 0 ? 1 : -radius; u <= radius; ++u) {
                const z64s first = std::max(begin, std::abs(u)), last = std::min(end, columns - std::abs(u)),
                           toOther = v * columns + u;
                const z32s *const one = own - toOther, *const other = own + toOther;
                const z16s *const oneMask = mask.row(y) - toOther, *const otherMask = mask.row(y) + toOther;
                for (z64s x = first; x < last; ++x) {
                    const z32s off = lowered(one[x], own[x]) + lowered(other[x], own[x]);
                    const z32s isEven = z32s(oneMask[x] > 0) & z32s(otherMask[x] > 0) & z32s(off <= reach) &
                                        z32s(off >= -reach);
                    sums[x - begin] += off & -isEven;
                    counts[x - begin] += isEven;
                }
            }
        for (z64s x = begin; x < end; ++x)
            if (mask.at(y, x) > 0)
                heights.at(y, x) = own[x] + roundHeight(z64f(sums[x - begin]) / (2 * counts[x - begin] + 1));
    }
};

}

zResult keepEdges(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const z32s* measured,
                  z64s radius) {
    constexpr z64f moved = 1.4; // times the noise: the root mean square of a cell
    constexpr z64f usual = 6;   // times the noise: a pair and twice the height between them
    constexpr z64s widest = 8;  // more pixels hardly smooth more
    const z64s columns = mask.columns, cells = (columns - 1) / cellSize + 1;
    z64f noise = 0;
    TRY(findPixelNoise({const_cast<z32s*>(measured), mask.rows, columns}, mask, &noise));
    const EdgeMeans means{heights, mask, measured, std::clamp<z64s>(radius, 0, widest),
                          toInt32(usual * noise) + 1};
    const z32f most = z32f(std::pow(std::max(moved * noise, 1.0), 2));
    return runInBands(queue, (mask.rows - 1) / cellSize + 1, [&](z64s begin, z64s end) -> zResult {
        Buffer<z32f> squares, counts;
        for (z64s row = begin; row < end; ++row) {
            const z64s y0 = row * cellSize, y1 = std::min(y0 + cellSize, mask.rows);
            TRY(squares.allocate(cells * cellSize));
            TRY(counts.allocate(cells * cellSize));
            for (z64s y = y0; y < y1; ++y)
                addMoves(heights.row(y), &measured[y * columns], mask.row(y), columns, squares.data(),
                         counts.data());
            const auto isMixed = [&](z64s x) {
                z32f sum = 0, count = 0;
                for (z64s i = x; i < x + cellSize; ++i) sum += squares[i], count += counts[i];
                return sum > most * count;
            };
            for (z64s x = 0, first = 0; x < columns; first = x) {
                while (x < columns && x < first + EdgeMeans::most && isMixed(x)) x += cellSize;
                for (z64s y = y0; y < y1 && x > first; ++y) means.replace(y, first, std::min(x, columns));
                if (x == first) x += cellSize;
            }
        }
        return 1;
    });
}
