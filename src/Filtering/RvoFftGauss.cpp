// The window is stretched onto a square grid whose side n is a power of two, filtered there by its spectrum,
// and brought back. Bins count from either end of an axis: bin n - 1 - i has the weight of bin i.
#include "Filtering/RvoFftGauss.h"

#include "InfoManage/RvoElementItem.h"
#include "Platform/Numbers.h"
#include "Utilities/Fourier.h"
#include "Utilities/Interpolation.h"

#include <algorithm>
#include <tuple>

struct RvoFftGauss : zObject {
    zArray2* map = nullptr; // not owned
    zPoint3d64f scale = {1, 1, 1};
    z32s x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    z32s mode = 3;
    z64f lowPassLength = 0, highPassLength = 0;
};
DEFINE_CLASS(RvoFftGauss)

namespace {

// ---- resampling

// Where the samples of one axis lie in the source: `cells` and what lies behind them.
struct Axis {
    Buffer<z32s> cells;
    Buffer<z32f> fractions;
    bool exact = true; // all samples lie on cells

    zResult place(z64s count, z64f first, z64f step) {
        TRY(cells.allocate(count));
        TRY(fractions.allocate(count));
        z64f position = first;
        for (z64s i = 0; i < count; ++i, position += step) {
            cells[i] = toInt32(position);
            fractions[i] = z32f(position - cells[i]);
            exact = exact && fractions[i] == 0;
        }
        return 1;
    }
};

// The rows of a map, less an offset.
template <class T> struct Samples {
    const T* data;
    z64s width, height;
    z64f offset;

    z32f at(z64s i) const { return z32f(z64f(data[i]) - offset); }
};

// Samples a map at one position down and all positions across. Its border cells are not interpolated.
// `column` holds as many values as the map has columns.
template <class T>
void sampleRow(const Samples<T>& source, const Axis& x, z32s row, z32f fraction, z32f* column, z32f* result) {
    const z64s count = x.cells.size(), width = source.width;
    const z64s middle = std::clamp<z64s>(row, 0, source.height - 1) * width;
    const bool inside = row > 0 && row < source.height - 1;
    if (!inside || (x.exact && fraction == 0)) {
        for (z64s i = 0; i < count; ++i)
            result[i] = source.at(middle + std::clamp<z64s>(x.cells[i], 0, width - 1));
        return;
    }
    const z64s first = std::clamp<z64s>(x.cells[0] - 1, 0, width),
               last = std::clamp<z64s>(x.cells[count - 1] + 2, 0, width);
    for (z64s i = first; i < last; ++i)
        column[i] = parabola(source.at(middle - width + i), source.at(middle + i),
                             source.at(middle + width + i), fraction);
    for (z64s i = 0; i < count; ++i) {
        const z64s cell = x.cells[i];
        result[i] = cell > 0 && cell < width - 1
                        ? parabola(column[cell - 1], column[cell], column[cell + 1], x.fractions[i])
                        : source.at(middle + std::clamp<z64s>(cell, 0, width - 1));
    }
}

// ---- the filter

// Eight columns of the spectrum, side by side: the real parts of a row, then the imaginary ones.
constexpr z64s lanes = 8, group = 2 * lanes;

// A Gaussian of the bins, exp(-k r^2), is one half at r = 1 and the product of its values along x and y.
struct Gaussian {
    Buffer<z32f> x, y;
    Buffer<z32f> mirroredX; // of bin (n - x) % n

    zResult make(z64s n) {
        TRY(x.allocate(n + lanes)); // the last columns are read together with those behind them
        TRY(y.allocate(n));
        return mirroredX.allocate(n + lanes);
    }
    // Bins lie stepX and stepY apart.
    void fill(z64f stepX, z64f stepY) {
        const z64s n = y.size();
        fillAxis(x, n, stepX);
        fillAxis(y, n, stepY);
        for (z64s i = 0; i < n; ++i) mirroredX[i] = x[(n - i) % n];
    }

private:
    static void fillAxis(Buffer<z32f>& values, z64s n, z64f step) {
        constexpr z64f negligible = 1e-12; // exact zeros need no work
        z64f r = 0;
        for (z64s i = 0; i < n / 2; ++i, r += step) {
            const z64f value = std::exp(-0.69314818 * r * r);
            values[i] = values[n - 1 - i] = value < negligible ? 0 : z32f(value);
        }
    }
};

// Without the low pass its Gaussian is 1 everywhere, without the high pass 0.
struct Weights {
    Gaussian low, high;

    z32f atMean() const { return low.x[0] * low.y[0] * (1 - high.x[0] * high.y[0]); }
};

// Only the real part of the filtered grid is wanted, so a bin and its mirror image share their mean weight.
void weighRow(const Weights& weights, z64s n, z64s row, z64s column, z32f* values) {
    const z64s mirrored = (n - row) % n;
    const z32f low = weights.low.y[row], high = weights.high.y[row];
    const z32f mirroredLow = weights.low.y[mirrored], mirroredHigh = weights.high.y[mirrored];
    const z32f *lowX = &weights.low.x[column], *highX = &weights.high.x[column];
    const z32f *mirroredLowX = &weights.low.mirroredX[column],
               *mirroredHighX = &weights.high.mirroredX[column];
    const z32f scale = 0.5f / (z32f(n) * z32f(n));
#pragma GCC ivdep
    for (z64s l = 0; l < lanes; ++l) {
        const z32f weight = low * lowX[l] * (1 - high * highX[l]) +
                            mirroredLow * mirroredLowX[l] * (1 - mirroredHigh * mirroredHighX[l]);
        values[l] *= scale * weight;
        values[l + lanes] *= scale * weight;
    }
}

// The transforms of the rows of a real grid. The bins above n / 2 mirror those below it and are left out.
class RowSpectra {
public:
    zResult make(z64s n) {
        n_ = n;
        TRY(values_.allocate((n / 2 / lanes + 1) * n * group));
        TRY(lines_.allocate(n * group));
        TRY(cosine_.allocate(n / 2));
        TRY(sine_.allocate(n / 2));
        fillTwiddles(n, cosine_.data(), sine_.data());
        return 1;
    }

    // Two rows make the real and the imaginary part of a line, and eight lines are transformed together.
    void load(const z32f* grid) {
        for (z64s first = 0; first < n_; first += group) {
            const z64s rows = std::min(group, n_ - first);
            forEachCell(rows,
                        [&](z64s r, z64s x) { lines_[x * group + slot(r)] = grid[(first + r) * n_ + x]; });
            transform(lines_.data(), true);
            for (z64s f = 0; f <= n_ / 2; ++f) {
                const z32f *a = &lines_[f * group], *b = &lines_[(n_ - f) % n_ * group];
                for (z64s r = 0; r < rows; r += 2) {
                    const z64s l = r / 2;
                    z32f* even = bin(f, first + r);
                    z32f* odd = even + group;
                    even[0] = (a[l] + b[l]) / 2;
                    even[lanes] = (a[l + lanes] - b[l + lanes]) / 2;
                    odd[0] = (a[l + lanes] + b[l + lanes]) / 2;
                    odd[lanes] = (b[l] - a[l]) / 2;
                }
            }
        }
    }

    void filterColumns(const Weights& weights) {
        for (z64s x = 0; x <= n_ / 2; x += lanes) {
            z32f* columns = bin(x, 0);
            if (weights.low.mirroredX[x] == 0) { // and so are all weights from here on
                std::fill_n(columns, n_ * group, 0.0f);
                continue;
            }
            transform(columns, true);
            for (z64s y = 0; y < n_; ++y) weighRow(weights, n_, y, x, columns + y * group);
            transform(columns, false);
        }
    }

    void store(z32f* grid) {
        for (z64s first = 0; first < n_; first += group) {
            const z64s rows = std::min(group, n_ - first);
            for (z64s f = 0; f <= n_ / 2; ++f) {
                z32f *a = &lines_[f * group], *b = &lines_[(n_ - f) % n_ * group];
                for (z64s r = 0; r < rows; r += 2) {
                    const z64s l = r / 2;
                    const z32f* even = bin(f, first + r);
                    const z32f* odd = even + group;
                    b[l] = even[0] + odd[lanes];
                    b[l + lanes] = odd[0] - even[lanes];
                    a[l] = even[0] - odd[lanes];
                    a[l + lanes] = odd[0] + even[lanes];
                }
            }
            transform(lines_.data(), false);
            forEachCell(rows,
                        [&](z64s r, z64s x) { grid[(first + r) * n_ + x] = lines_[x * group + slot(r)]; });
        }
    }

private:
    // In squares, which stay in the cache while rows become columns.
    template <class Work> void forEachCell(z64s rows, Work&& work) const {
        for (z64s first = 0; first < n_; first += group)
            for (z64s r = 0; r < rows; ++r)
                for (z64s x = first; x < std::min(first + group, n_); ++x) work(r, x);
    }
    static z64s slot(z64s row) { return row % 2 * lanes + row / 2; }
    z32f* bin(z64s f, z64s row) { return &values_[(f / lanes * n_ + row) * group + f % lanes]; }
    void transform(z32f* values, bool forward) {
        fourierTransform<z32f, lanes, group>(values, values + lanes, n_, cosine_.data(), sine_.data(),
                                             forward);
    }

    z64s n_ = 0;
    Buffer<z32f> values_, lines_, cosine_, sine_;
};

z64s gridSize(z64s pixels) {
    z64s n = 4;
    while (n < pixels && n < 65536) n *= 2;
    return n;
}

z64f meanOf(const Map<z32s>& map) {
    z64s sum = 0;
    for (z64s i = 0; i < map.count(); ++i) sum += map.data[i];
    return std::round(z64f(sum) / z64f(map.count()));
}

constexpr z32s highPass = 1, lowPass = 2;

// Takes the window to the grid.
zResult load(const Map<z32s>& map, z64f mean, const Axis& x, const Axis& y, z32f* grid) {
    const Samples<z32s> source{map.data, map.columns, map.rows, mean};
    Buffer<z32f> column;
    TRY(column.allocate(map.columns));
    const z64s n = x.cells.size();
    for (z64s row = 0; row < n; ++row)
        sampleRow(source, x, y.cells[row], y.fractions[row], column.data(), grid + row * n);
    return 1;
}

// Takes the grid back to the part of the window that lies in the map.
zResult store(const z32f* grid, z64s n, z64f mean, const Axis& x, const Axis& y, const Map<z32s>& map,
              z64s x0, z64s y0) {
    const Samples<z32f> source{grid, n, n, 0};
    Buffer<z32f> column, values;
    TRY(column.allocate(n));
    TRY(values.allocate(x.cells.size()));
    for (z64s row = std::max<z64s>(-y0, 0); row < std::min(y.cells.size(), map.rows - y0); ++row) {
        sampleRow(source, x, y.cells[row], y.fractions[row], column.data(), values.data());
        for (z64s i = std::max<z64s>(-x0, 0); i < std::min(values.size(), map.columns - x0); ++i) {
            const z64f height = values[i] + mean;
            map.at(y0 + row, x0 + i) = roundInt32(height);
        }
    }
    return 1;
}

}

zResult RvoFftGauss_Construct(RvoFftGauss** filter, zAlloc* allocator) {
    return construct(filter, allocator);
}

zResult RvoFftGauss_SetHeightMap(RvoFftGauss* filter, zArray2* map) {
    CHECK(filter);
    filter->map = map;
    return 1;
}

zResult RvoFftGauss_SetScale(RvoFftGauss* filter, zPoint3d64f scale) {
    CHECK(filter);
    filter->scale = scale;
    return 1;
}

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
    const z64f pixelsX = z64f(width - 1) / z64f(n - 1), pixelsY = z64f(height - 1) / z64f(n - 1);
    Axis x, y;
    TRY(x.place(n, filter->x0, pixelsX));
    TRY(y.place(n, filter->y0, pixelsY));
    // The spectrum of small numbers is more exact, so the mean goes its own way.
    z64f mean = meanOf(map);
    Buffer<z32f> grid;
    TRY(grid.allocate(n * n));
    TRY(load(map, mean, x, y, grid.data()));

    if (filter->mode >= highPass && filter->mode <= highPass + lowPass) {
        Weights weights;
        TRY(weights.low.make(n));
        TRY(weights.high.make(n));
        // A wave twice as long as the filter lies at r = 1.
        const auto step = [](z64s pixels, z64f cellsPerPixel, z64f scale, z64f length) {
            return cellsPerPixel / (std::abs(z64f(pixels / 2) * scale / length) + 1e-23);
        };
        const auto fill = [&](Gaussian& gaussian, z64f length) {
            gaussian.fill(step(width, 1 / pixelsX, filter->scale.x, length),
                          step(height, 1 / pixelsY, filter->scale.y, length));
        };
        if (filter->mode & lowPass)
            fill(weights.low, filter->lowPassLength);
        else
            weights.low.fill(0, 0);
        if (filter->mode & highPass) fill(weights.high, filter->highPassLength);
        RowSpectra spectra;
        TRY(spectra.make(n));
        spectra.load(grid.data());
        spectra.filterColumns(weights);
        spectra.store(grid.data());
        mean *= weights.atMean();
    }

    TRY(x.place(width, 0, width > 1 ? 1 / pixelsX : 0));
    TRY(y.place(height, 0, height > 1 ? 1 / pixelsY : 0));
    TRY(store(grid.data(), n, mean, x, y, map, filter->x0, filter->y0));
    if (!item) return 1;
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoElementItem_SetProcessStatus(item, 1);
}
