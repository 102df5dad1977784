#include "SurfaceGeometry/ShadowFill.h"

#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace {

struct Filling {
    z32f width = std::numeric_limits<z32f>::infinity(); // of the narrowest shadow across the pixel, mm
    z32s height = 0;
};

// Pixels along a row, a column or a diagonal.
struct Line {
    z64s first, stride, count;
    z64f pitch; // mm
};

void fillAlong(const Line& line, const Map<z32s>& heights, const Map<z16s>& mask, z64f step, z64f leastDrop,
               Buffer<Filling>& fillings) {
    constexpr z64f longest = 2;   // for each mm that the wall is high
    constexpr z64s widestRim = 3; // pixels that are lost at an edge on both of its sides
    const auto pixelAt = [&](z64s i) { return line.first + i * line.stride; };
    for (z64s begin = 0, end = 0; end < line.count; begin = end + 1) {
        end = begin;
        while (end < line.count && mask.data[pixelAt(end)] == 0) ++end;
        if (end == begin || begin == 0 || end == line.count) continue;
        const z32s before = heights.data[pixelAt(begin - 1)], behind = heights.data[pixelAt(end)];
        const z64f drop = std::abs(z64f(before) - behind) * step;
        const bool isSingle = drop < leastDrop && end == begin + 1; // it has the height of its neighbours
        const z64f width = isSingle ? 0 : z64f(end - begin) * line.pitch;
        if (!isSingle && (drop < leastDrop || width > longest * drop)) continue;
        const bool isRim = end - begin <= widestRim;
        const z64s middle = before < behind ? (begin + end + 1) / 2 : (begin + end) / 2;
        for (z64s i = begin; i < end; ++i)
            if (Filling& filling = fillings[pixelAt(i)]; width < filling.width)
                filling = {z32f(width), !isRim ? std::min(before, behind) : i < middle ? before : behind};
    }
}

}

zResult fillShadows(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                    const zPoint3d64f& scale) {
    const z64s rows = mask.rows, columns = mask.columns;
    const z64f diagonal = std::hypot(scale.x, scale.y);
    Buffer<Filling> fillings;
    TRY(fillings.allocate(mask.count()));
    std::fill(fillings.begin(), fillings.end(), Filling{});
    const auto fill = [&](z64s lines, auto&& lineAt) {
        return runInBands(queue, lines, [&](z64s i) {
            fillAlong(lineAt(i), heights, mask, scale.z, 2 * scale.x, fillings);
        });
    };
    TRY(fill(rows, [&](z64s y) { return Line{y * columns, 1, columns, scale.x}; }));
    TRY(fill(columns, [&](z64s x) { return Line{x, columns, rows, scale.y}; }));
    // Diagonals start on the first row or on the side that they lead away from.
    TRY(fill(rows + columns - 1, [&](z64s i) {
        const z64s x = std::max<z64s>(i - rows + 1, 0), y = std::max<z64s>(rows - 1 - i, 0);
        return Line{y * columns + x, columns + 1, std::min(rows - y, columns - x), diagonal};
    }));
    TRY(fill(rows + columns - 1, [&](z64s i) {
        const z64s x = std::min(i, columns - 1), y = std::max<z64s>(i - columns + 1, 0);
        return Line{y * columns + x, columns - 1, std::min(rows - y, x + 1), diagonal};
    }));
    return runInBands(queue, mask.count(), [&](z64s i) {
        if (fillings[i].width == std::numeric_limits<z32f>::infinity()) return;
        mask.data[i] = 1;
        heights.data[i] = fillings[i].height;
    });
}
