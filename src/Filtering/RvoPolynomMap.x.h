#pragma once

#include "Filtering/MapRegion.h"
#include "Filtering/RawHeights.h"
#include "Filtering/RvoPolynomMap.h"
#include "Filtering/SurfaceFit.h"
#include "Platform/Class.h"
#include "Utilities/Fits/PolynomialRow.h"
#include "Utilities/Maps/ArrayComponent.h"

struct RvoPolynomMap : zObject {
    RvoJobQueue* queue = nullptr;
    z32s order = 5;
    z64s step = 1;
    zPoint3d64f scale = {1, 1, 1};
    z64f xyScale = 1;
    bool hasOffset = false;
    zPoint3d64f offset = {};
    bool hasRange = false;
    MapRegion range;
    z16s firstValid = 1, endValid = 32766;
    Held<RvoPolynomial> output; // the result of the operations that aren't given one
    z64s columns = 0, rows = 0; // of the map that was worked on last

    bool isValid(z16s mask) const { return (mask >= firstValid) & (mask < endValid); } // no branch in loops
};

// ---- where pixels lie. Each remembers the map's size.

inline PixelGrid centredGrid(RvoPolynomMap* map, z64s rows, z64s columns, z64f scaleX, z64f scaleY) {
    map->rows = rows;
    map->columns = columns;
    return centredGrid(rows, columns, scaleX, scaleY);
}
inline PixelGrid centredGrid(RvoPolynomMap* map, const zArray2* array) {
    return centredGrid(map, zArray_Length(array, 0), zArray_Length(array, 1), map->scale.x, map->scale.y);
}
// With one scale for both axes.
inline PixelGrid squareGrid(RvoPolynomMap* map, const zArray2* array) {
    return centredGrid(map, zArray_Length(array, 0), zArray_Length(array, 1), map->xyScale, map->xyScale);
}
// With the offset, when one is set.
inline PixelGrid offsetGrid(RvoPolynomMap* map, const zArray2* array) {
    PixelGrid grid = centredGrid(map, array);
    if (map->hasOffset) {
        grid.originX = map->offset.x;
        grid.originY = map->offset.y;
    }
    return grid;
}
inline PixelGrid sampled(PixelGrid grid, z64s step) {
    grid.stepX = grid.stepY = step;
    return grid;
}
// The part inside a region.
inline PixelGrid within(PixelGrid grid, const MapRegion& region) {
    grid.x0 = std::max<z64s>(grid.x0, region.x0);
    grid.y0 = std::max<z64s>(grid.y0, region.y0);
    grid.x1 = std::min<z64s>(grid.x1, region.x1);
    grid.y1 = std::min<z64s>(grid.y1, region.y1);
    return grid;
}
inline PixelGrid withinRange(const RvoPolynomMap* map, const PixelGrid& grid) {
    return map->hasRange ? within(grid, map->range) : grid;
}

// ---- fits

struct Sample {
    z64f value, weight;
};

// Writes the result of a fit. A pair that can't be solved keeps its coefficients, other polynomials become 0.
zResult solveInto(const SurfaceFit& fit, std::initializer_list<RvoPolynomial*> polynomials);
// The same for a tool that the user runs: says so when there are fewer samples than terms. The item may be
// null.
zResult solveChecked(const SurfaceFit& fit, RvoPolynomial* polynomial, RvoElementItem* item);

// Fits the samples that sampleOf(item) gives for the pixels of a map.
template <class SampleOf>
zResult sumPixels(RvoPolynomMap* map, const PixelGrid& grid, z64s columns, SurfaceFit& fit,
                  SampleOf&& sampleOf) {
    const auto load = [&](z64s row, z64s column, z64s count, SampleBlock& block) {
        const z64s first = row * columns + column;
        for (z64s i = 0; i < count; ++i) {
            const Sample sample = sampleOf(first + i * grid.stepX);
            block.values[0][i] = sample.value;
            block.weight[i] = sample.weight;
        }
    };
    return fit.sumGrid(map->queue, grid, load);
}

// The same for a component of an array: sampleOf(values, item).
template <class SampleOf>
zResult fitComponent(RvoPolynomMap* map, const PixelGrid& grid, const zArray2* array, z32s code,
                     RvoPolynomial* polynomial, SampleOf&& sampleOf) {
    SurfaceFit fit(map->order);
    zResult status = 1;
    TRY(withComponent(array, code, [&](const auto& values) {
        status = sumPixels(map, grid, zArray_Length(array, 1), fit,
                           [&](z64s item) { return sampleOf(values, item); });
    }));
    TRY(status);
    return solveInto(fit, {polynomial});
}

// Calls work(row, form) for every row of the grid, with the polynomial along it.
template <class Work>
zResult alongRows(RvoPolynomMap* map, const PixelGrid& grid, RvoPolynomial* polynomial, Work&& work) {
    return runInBands(map->queue, grid.rows(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z64s row = grid.y0 + i * grid.stepY;
            work(row, PolynomialRow(polynomial, grid.y(row)));
        }
        return 1;
    });
}

// Calls work(values, item, p) for every pixel of the grid, with the polynomial's value there.
template <class Work>
zResult onPixels(RvoPolynomMap* map, const PixelGrid& grid, const zArray2* array, z32s code,
                 RvoPolynomial* polynomial, Work&& work) {
    zResult status = 1;
    TRY(withComponent(array, code, [&](const auto& values) {
        status = alongRows(map, grid, polynomial, [&](z64s row, const PolynomialRow& form) {
            const z64s first = row * zArray_Length(array, 1);
            for (z64s x = grid.x0; x < grid.x1; x += grid.stepX) work(values, first + x, form(grid.x(x)));
        });
    }));
    return status;
}

// The polynomial for results that nobody asked for by a polynomial of their own.
zResult needOutput(RvoPolynomMap* map);
inline void dropOwnOutput(RvoPolynomMap* map) {
    if (map->output.isOwned()) map->output.set(nullptr, false);
}
