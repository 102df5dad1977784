// The window is stretched onto a square grid whose side n is a power of two, filtered there by its spectrum,
// and brought back.
#include "Filtering/RvoFftGauss.h"

#include "Filtering/RawHeights.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"
#include "Utilities/Maps/Interpolation.h"
#include "Utilities/Signals/Fourier.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace {

// ---- resampling. Cells at the border of the source aren't interpolated.

// Where the samples of one axis lie in a source of `size` cells.
struct Axis {
    Buffer<z32s> cells;
    Buffer<z32f> fractions;
    z64s begin = 0, end = 0; // of the samples that are interpolated
    bool isCopy = true;      // each sample is the next cell

    zResult place(z64s count, z64f first, z64f step, z64s size) {
        TRY(cells.allocate(count));
        TRY(fractions.allocate(count));
        begin = end = 0;
        isCopy = true;
        z64f position = first;
        for (z64s i = 0; i < count; ++i, position += step) {
            const z32s cell = toInt32(position);
            cells[i] = z32s(std::clamp<z64s>(cell, 0, size - 1));
            fractions[i] = z32f(position - cell);
            if (cell <= 0) begin = i + 1;
            if (cell < size - 1) end = i + 1;
            isCopy = isCopy && fractions[i] == 0 && cells[i] == cells[0] + i;
        }
        end = std::max(begin, end);
        return 1;
    }
};

// A row of a source and, unless it lies at the border, the two beside it.
template <class T> struct Rows {
    template <class RowOf> Rows(z64s row, z64s count, RowOf&& rowOf) : middle(rowOf(row)) {
        if (row == 0 || row == count - 1) return;
        above = rowOf(row - 1);
        below = rowOf(row + 1);
    }
    const T *middle, *above = nullptr, *below = nullptr;
};

// Samples a source, less an offset, at one position between its rows and all positions along them. `column`
// holds as many values as a row has cells.
template <class T>
void sampleRow(const Rows<T>& rows, z32f offset, const Axis& x, z32f fraction, z32f* column, z32f* result) {
    const z64s count = x.cells.size();
    if (x.isCopy && (!rows.above || fraction == 0)) {
        const T* const cells = rows.middle + x.cells[0];
        for (z64s i = 0; i < count; ++i) result[i] = z32f(cells[i]) - offset;
        return;
    }
    const auto takeNearest = [&](z64s begin, z64s end) {
        for (z64s i = begin; i < end; ++i) result[i] = z32f(rows.middle[x.cells[i]]) - offset;
    };
    if (!rows.above || x.begin == x.end) return takeNearest(0, count);

    for (z64s i = x.cells[x.begin] - 1; i < x.cells[x.end - 1] + 2; ++i)
        column[i] = parabola(z32f(rows.above[i]) - offset, z32f(rows.middle[i]) - offset,
                             z32f(rows.below[i]) - offset, fraction);
    takeNearest(0, x.begin);
    for (z64s i = x.begin; i < x.end; ++i) {
        const z32f* const c = column + x.cells[i];
        result[i] = parabola(c[-1], c[0], c[1], x.fractions[i]);
    }
    takeNearest(x.end, count);
}

// ---- the filter

// Eight complex signals are transformed side by side: the real parts of a row, then the imaginary ones.
constexpr z64s lanes = 8, group = 2 * lanes;

// A Gaussian of the bins, exp(-k r^2), is one half at r = 1 and the product of its values along x and y.
struct Gaussian {
    Buffer<z32f> x, y;

    zResult make(z64s n) {
        TRY(x.allocate(n));
        return y.allocate(n + lanes); // the last rows are read together with those behind them
    }
    // Bins lie stepX and stepY apart.
    void fill(z64f stepX, z64f stepY) {
        fillAxis(x, x.size(), stepX);
        fillAxis(y, x.size(), stepY);
    }

private:
    static void fillAxis(Buffer<z32f>& values, z64s n, z64f step) {
        constexpr z64f negligible = 1e-12; // exact zeros need no work
        z64f r = 0;
        for (z64s i = 0; i <= n / 2; ++i, r += step) {
            const z64f value = std::exp(-0.69314818 * r * r);
            values[i] = values[(n - i) % n] = value < negligible ? 0 : z32f(value);
        }
    }
};

// Without the low pass its Gaussian is 1 everywhere, without the high pass 0.
struct Weights {
    Gaussian low, high;

    z32f atMean() const { return low.x[0] * low.y[0] * (1 - high.x[0] * high.y[0]); }
};

// Weighs the bins of column x in eight rows from y on.
void weigh(const Weights& weights, z64s x, z64s y, z32f factor, z32f* values) {
    const z32f low = factor * weights.low.x[x], high = weights.high.x[x];
    const z32f *lowY = &weights.low.y[y], *highY = &weights.high.y[y];
#pragma GCC ivdep
    for (z64s l = 0; l < lanes; ++l) {
        const z32f weight = low * lowY[l] * (1 - high * highY[l]);
        values[l] *= weight;
        values[l + lanes] *= weight;
    }
}

// A grid of n x n numbers, and its spectrum in the same memory.
//
// It is cut into strips of sixteen columns, which follow each other. A strip of the grid holds its rows. A
// strip of the spectrum holds tiles of eight rows: for each column eight real parts, then eight imaginary
// ones. The rows above n / 2 mirror those below it and are left out.
class Grid {
public:
    zResult make(z64s n) {
        if (n == n_) return 1;
        n_ = 0;
        strips_ = (n - 1) / group + 1;
        tiles_ = n / 2 / lanes + 1;
        TRY(values_.allocate(strips_ * tiles_ * tileSize));
        TRY(work_.allocate(std::max(n, group) * group));
        TRY(cosine_.allocate(n / 2));
        TRY(sine_.allocate(n / 2));
        fillTwiddles(n, cosine_.data(), sine_.data());
        n_ = n;
        return 1;
    }

    // Rows have room for whole strips.
    z64s rowSize() const { return strips_ * group; }
    void setRow(z64s y, const z32f* row) {
        for (z64s s = 0; s < strips_; ++s)
            std::memcpy(strip(s) + y * group, row + s * group, group * sizeof(z32f));
    }
    void getRow(z64s y, z32f* row) const {
        for (z64s s = 0; s < strips_; ++s)
            std::memcpy(row + s * group, strip(s) + y * group, group * sizeof(z32f));
    }

    [[gnu::flatten]] WIDE_LOOPS void filter(const Weights& weights) {
        z64s tiles = 0; // those behind them become zero
        while (tiles < tiles_ && weights.low.y[tiles * lanes] != 0) ++tiles;
        const z64s bins = std::min(tiles * lanes, n_ / 2 + 1);
        for (z64s s = 0; s < strips_; ++s) transformColumns(strip(s), bins);
        for (z64s t = 0; t < tiles; ++t) filterRows(weights, t);
        for (z64s s = 0; s < strips_; ++s) restoreColumns(strip(s), bins);
    }

private:
    static constexpr z64s tileSize = group * group;

    // Sixteen columns make eight complex signals: column l the real and column l + 8 the imaginary part. The
    // spectra of the two are told apart by their symmetry.
    void transformColumns(z32f* strip, z64s bins) {
        std::copy_n(strip, n_ * group, work_.data());
        transform(true);
        for (z64s f = 0; f < bins; ++f) {
            const z32f *a = &work_[f * group], *b = &work_[(n_ - f) % n_ * group];
            z32f* first = strip + f / lanes * tileSize + f % lanes;
            for (z64s l = 0; l < lanes; ++l, first += group) {
                z32f* const second = first + lanes * group;
                first[0] = a[l] + b[l];
                first[lanes] = a[l + lanes] - b[l + lanes];
                second[0] = a[l + lanes] + b[l + lanes];
                second[lanes] = b[l] - a[l];
            }
        }
    }
    void restoreColumns(z32f* strip, z64s bins) {
        std::fill(work_.begin() + bins * group, work_.begin() + std::max(n_ - bins + 1, bins) * group, 0.0f);
        for (z64s f = 0; f < bins; ++f) {
            z32f *a = &work_[f * group], *b = &work_[(n_ - f) % n_ * group];
            const z32f* first = strip + f / lanes * tileSize + f % lanes;
            for (z64s l = 0; l < lanes; ++l, first += group) {
                const z32f* const second = first + lanes * group;
                b[l] = first[0] + second[lanes];
                b[l + lanes] = second[0] - first[lanes];
                a[l] = first[0] - second[lanes];
                a[l + lanes] = second[0] + first[lanes];
            }
        }
        transform(false);
        std::copy_n(work_.data(), n_ * group, strip);
    }

    void filterRows(const Weights& weights, z64s tile) {
        const z64s y = tile * lanes;
        const auto tileOf = [&](z64s s) { return strip(s) + tile * tileSize; };
        for (z64s s = 0; s < strips_; ++s) std::copy_n(tileOf(s), tileSize, &work_[s * tileSize]);
        transform(true);
        const z32f factor = 0.5f / (z32f(n_) * z32f(n_)); // columns were added in pairs
        for (z64s x = 0; x < n_; ++x) weigh(weights, x, y, factor, &work_[x * group]);
        transform(false);
        for (z64s s = 0; s < strips_; ++s) std::copy_n(&work_[s * tileSize], tileSize, tileOf(s));
    }

    void transform(bool forward) {
        fourierTransform<z32f, lanes, group>(work_.data(), work_.data() + lanes, n_, cosine_.data(),
                                             sine_.data(), forward);
    }
    z32f* strip(z64s s) { return &values_[s * tiles_ * tileSize]; }
    const z32f* strip(z64s s) const { return &values_[s * tiles_ * tileSize]; }

    z64s n_ = 0, strips_ = 0, tiles_ = 0;
    Buffer<z32f> values_, work_, cosine_, sine_;
};

}

struct RvoFftGauss : zObject {
    zArray2* map = nullptr; // not owned
    zPoint3d64f scale = {1, 1, 1};
    z32s x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    z32s mode = 3;
    z64f lowPassLength = 0, highPassLength = 0;
    Grid grid; // kept for the next run
};
DEFINE_CLASS(RvoFftGauss)

namespace {

z64s gridSize(z64s pixels) {
    z64s n = 4;
    while (n < pixels && n < 65536) n *= 2;
    return n;
}

// Roughly: every 16th row tells.
z32f meanOf(const Map<z32s>& map) {
    z64s sum = 0, count = 0;
    for (z64s y = 0; y < map.rows; y += 16, count += map.columns)
        for (z64s x = 0; x < map.columns; ++x) sum += map.at(y, x);
    return z32f(std::round(z64f(sum) / z64f(count)));
}

constexpr z32s highPass = 1, lowPass = 2;

// Takes the window to the grid.
[[gnu::flatten]] WIDE_LOOPS zResult load(const Map<z32s>& map, z32f mean, const Axis& x, const Axis& y,
                                         Grid& grid) {
    Buffer<z32f> column, values;
    TRY(column.allocate(map.columns));
    TRY(values.allocate(grid.rowSize()));
    const auto rowOf = [&](z64s row) { return map.row(row); };
    for (z64s i = 0; i < y.cells.size(); ++i) {
        sampleRow(Rows<z32s>(y.cells[i], map.rows, rowOf), mean, x, y.fractions[i], column.data(),
                  values.data());
        grid.setRow(i, values.data());
    }
    return 1;
}

// Takes the grid, which has n rows, back to the part of the window that lies in the map.
[[gnu::flatten]] WIDE_LOOPS zResult store(const Grid& grid, z64s n, z64f mean, const Axis& x, const Axis& y,
                                          const Map<z32s>& map, z64s x0, z64s y0) {
    Buffer<z32f> column, values, memory;
    TRY(column.allocate(n));
    TRY(values.allocate(x.cells.size()));
    TRY(memory.allocate(4 * grid.rowSize()));
    const auto rowOf = [&](z64s row) { return &memory[row % 4 * grid.rowSize()]; };
    const z64s begin = std::max<z64s>(-x0, 0), end = std::min(values.size(), map.columns - x0);
    z64s taken = 0;
    for (z64s i = std::max<z64s>(-y0, 0); i < std::min(y.cells.size(), map.rows - y0); ++i) {
        const z64s row = y.cells[i];
        for (taken = std::max(taken, row - 1); taken < std::min(row + 2, n); ++taken)
            grid.getRow(taken, rowOf(taken));
        sampleRow(Rows<z32f>(row, n, rowOf), 0, x, y.fractions[i], column.data(), values.data());
        for (z64s k = begin; k < end; ++k) map.at(y0 + i, x0 + k) = roundHeight(values[k] + mean);
    }
    return 1;
}

}

zResult RvoFftGauss_Construct(RvoFftGauss** filter, zAlloc* allocator) {
    return construct(filter, allocator);
}

DEFINE_SETTER(RvoFftGauss, HeightMap, zArray2*, map);
DEFINE_SETTER(RvoFftGauss, Scale, zPoint3d64f, scale);

zResult RvoFftGauss_SetFilterWindow(RvoFftGauss* filter, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(filter);
    std::tie(filter->x0, filter->x1) = std::minmax(x0, x1);
    std::tie(filter->y0, filter->y1) = std::minmax(y0, y1);
    return 1;
}

zResult RvoFftGauss_SetFilterParams(RvoFftGauss* filter, z64f lowPassLength, z64f highPassLength, z32s mode) {
    CHECK(filter);
    filter->lowPassLength = lowPassLength;
    filter->highPassLength = highPassLength;
    filter->mode = mode;
    return 1;
}

zResult RvoFftGauss_Run(RvoFftGauss* filter, RvoElementItem* item) {
    CHECK(filter);
    const Map<z32s> map = mapOf<z32s>(filter->map);
    if (map.count() == 0) return zFailure_BadArgument;
    if (z64s(filter->x1) - filter->x0 < 32 || z64s(filter->y1) - filter->y0 < 32)
        TRY(RvoFftGauss_SetFilterWindow(filter, 0, 0, z32s(map.columns), z32s(map.rows)));
    if (!(filter->lowPassLength > 0)) filter->mode &= ~lowPass;
    if (!(filter->highPassLength > 0)) filter->mode &= ~highPass;

    const z64s width = z64s(filter->x1) - filter->x0, height = z64s(filter->y1) - filter->y0;
    const z64s n = std::max(gridSize(width), gridSize(height));
    const z64f lastCell = z64f(n - 1), lastX = z64f(width - 1), lastY = z64f(height - 1);
    // For each pixel; a window of one has no waves along that axis.
    const z64f cellsX = width > 1 ? lastCell / lastX : 0, cellsY = height > 1 ? lastCell / lastY : 0;
    Axis x, y;
    TRY(x.place(n, filter->x0, lastX / lastCell, map.columns));
    TRY(y.place(n, filter->y0, lastY / lastCell, map.rows));
    // The spectrum of small numbers is more exact, so the mean goes its own way.
    z32f mean = meanOf(map);
    Grid& grid = filter->grid;
    TRY(grid.make(n));
    TRY(load(map, mean, x, y, grid));

    if (filter->mode >= highPass && filter->mode <= highPass + lowPass) {
        Weights weights;
        TRY(weights.low.make(n));
        TRY(weights.high.make(n));
        // A wave twice as long as the filter lies at r = 1. Bin 1 is a wave of n cells.
        const auto step = [n](z64f cellsPerPixel, z64f scale, z64f length) {
            return 2 * length * cellsPerPixel / (z64f(n) * (std::abs(scale) + 1e-23));
        };
        const auto fill = [&](Gaussian& gaussian, z64f length) {
            gaussian.fill(step(cellsX, filter->scale.x, length), step(cellsY, filter->scale.y, length));
        };
        if (filter->mode & lowPass)
            fill(weights.low, filter->lowPassLength);
        else
            weights.low.fill(0, 0);
        if (filter->mode & highPass) fill(weights.high, filter->highPassLength);
        grid.filter(weights);
        mean *= weights.atMean();
    }

    TRY(x.place(width, 0, cellsX, n));
    TRY(y.place(height, 0, cellsY, n));
    TRY(store(grid, n, mean, x, y, map, filter->x0, filter->y0));
    if (!item) return 1;
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoElementItem_SetProcessStatus(item, 1);
}
