// What outputs are made with: the range of the heights, and the pixels of one map at the places of another
// one's.
//
// Both of these maps begin at the same point. A new pixel lies between four old ones: a and b, and below them
// c and d. Interpolated values are truncated, first along the rows, then between them.
#pragma once

#include "DataManage/RVOSurfaceResampleUniform.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/Interpolation.h"

struct MapWindow { // without the last column and row
    z64s x0, y0, x1, y1;

    z64s width() const { return x1 - x0; }
    z64s height() const { return y1 - y0; }
};
// Of the current frame's heights with a mask. Without any, the lowest is above the highest.
zResult findHeightRange(RVOElementSurfaceData* surface, const MapWindow& window, HeightRange& range);

// What an output holds for a height: one that 16 bits can't hold is missing.
inline z16s outputHeight(z64s height) { return height == z16s(height) ? z16s(height) : noHeight; }

// ---- another grid

// The indexes of the old pixels, and how far the new one is from a to b and from a to c.
struct PixelBetween {
    z64s a, b, c, d;
    z64f x, y;
};
struct SamePixel { // on a grid of the same size
    z64s a, c;
};

template <class T> z32s sample(const T* map, SamePixel at) { return map[at.a]; }
template <class T> z32s sample(const T* map, const PixelBetween& at) {
    const z32s top = toInt32(between<z64f>(map[at.a], map[at.b], at.x));
    const z32s bottom = toInt32(between<z64f>(map[at.c], map[at.d], at.x));
    return toInt32(between<z64f>(top, bottom, at.y));
}

// The same for maps with gaps, where a is valid. The ones around it count as far as isValid(index) says so.
template <class T, class Valid> z32s sampleWithGaps(const T* map, SamePixel at, Valid&&) { return map[at.a]; }
template <class T, class Valid> z32s sampleWithGaps(const T* map, const PixelBetween& at, Valid&& isValid) {
    const bool hasB = isValid(at.b), hasC = isValid(at.c);
    if (hasB && hasC && isValid(at.d)) return sample(map, at);
    if (hasB) return toInt32(between<z64f>(map[at.a], map[at.b], at.x));
    if (hasC) return toInt32(between<z64f>(map[at.a], map[at.c], at.y));
    return map[at.a];
}

inline z64s nearest(SamePixel at) { return at.a; }
inline z64s nearest(const PixelBetween& at) {
    return at.y < 0.5 ? (at.x < 0.5 ? at.a : at.b) : (at.x < 0.5 ? at.c : at.d);
}

struct MapGrid {
    z64s columns = 0, rows = 0;
    zPoint3d64f scale = {};
    z64s rowStep = 0; // from one row to the next in memory, when that isn't `columns`
};

struct GridMatch {
    GridAxis columns, rows;
    z64s rowStep = 0; // of the old map

    // An axis along which both grids have as many pixels isn't interpolated, whatever the scales say.
    zResult set(const MapGrid& grid, const MapGrid& old);
    // Calls put(i, at) for each new pixel i, where `at` is one of the structs above.
    template <class Put> zResult forEach(RVOElementSurfaceData* surface, Put&& put) const;
};

template <class Put> zResult GridMatch::forEach(RVOElementSurfaceData* surface, Put&& put) const {
    const z64s width = columns.points.size();
    const bool isSameGrid = columns.isCopy && rows.isCopy;
    return runInBands(surface->JobQueue, rows.points.size(), [&](z64s begin, z64s end) -> zResult {
        const auto putPixel = put; // a copy: what it holds stays in registers
        for (z64s y = begin; y < end; ++y) {
            const auto [above, below, fraction] = rows.points[y];
            const z64s top = above * rowStep, bottom = below * rowStep, first = y * width;
            if (isSameGrid) {
                for (z64s x = 0; x < width; ++x) putPixel(first + x, SamePixel{top + x, top + x});
                continue;
            }
            for (z64s x = 0; x < width; ++x) {
                const auto& [left, right, share] = columns.points[x];
                putPixel(first + x, PixelBetween{top + left, top + right, bottom + left, bottom + right,
                                                 share, fraction});
            }
        }
        return 1;
    });
}
