// Weighted least-squares fits of polynomials in x and y.
#pragma once

#include "Filtering/LeastSquares.h"
#include "Utilities/BandSums.h"
#include "Utilities/Fits/RvoPolynomial.h"

// The pixels of a map that take part, and where they lie. Rows and columns may lie outside the map.
struct PixelGrid {
    z64s x0, y0, x1, y1; // x1 and y1 are behind the last ones
    z64s stepX = 1, stepY = 1;
    z64f originX = 0, originY = 0; // of pixel (0, 0)
    z64f scaleX = 1, scaleY = 1;

    z64f x(z64s column) const { return originX + z32s(column) * scaleX; }
    z64f y(z64s row) const { return originY + z32s(row) * scaleY; }
    z64s columns() const { return x1 > x0 ? (x1 - x0 - 1) / stepX + 1 : 0; }
    z64s rows() const { return y1 > y0 ? (y1 - y0 - 1) / stepY + 1 : 0; }
};

// The whole map with the centre pixel as the origin.
inline PixelGrid centredGrid(z64s rows, z64s columns, z64f scaleX, z64f scaleY) {
    return {.x0 = 0,
            .y0 = 0,
            .x1 = columns,
            .y1 = rows,
            .originX = -z64f(columns / 2) * scaleX,
            .originY = -z64f(rows / 2) * scaleY,
            .scaleX = scaleX,
            .scaleY = scaleY};
}

constexpr z32s seriesLimit = 3; // values that are fitted over the same positions

struct SampleBlock {
    Block weight; // 0 for what is no sample
    Block values[seriesLimit];
    Block x, y; // of scattered samples
};

// load(row, column, count, block) writes the samples of the pixels at column, column + stepX ...
class SampleLoader {
public:
    template <class Load>
    SampleLoader(const Load& load)
        : load_(&load), call_([](const void* loader, z64s row, z64s column, z64s count, SampleBlock& block) {
              (*static_cast<const Load*>(loader))(row, column, count, block);
          }) {}
    void operator()(z64s row, z64s column, z64s count, SampleBlock& block) const {
        call_(load_, row, column, count, block);
    }

private:
    const void* load_;
    void (*call_)(const void* loader, z64s row, z64s column, z64s count, SampleBlock& block);
};

class SurfaceFit {
public:
    explicit SurfaceFit(z32s order, z32s series = 1) : order_(order), series_(series) {}

    // Sum up samples on the grid, or samples that the loader places. The loader is then called twice.
    zResult sumGrid(RvoJobQueue* queue, const PixelGrid& grid, const SampleLoader& load);
    zResult sumScattered(RvoJobQueue* queue, const PixelGrid& grid, const SampleLoader& load);

    z32s order() const { return order_; }
    z64f weight() const { return sums_.moments[0][0]; } // of all samples
    // False when the samples lie on one line, or there are none. Order 0 needs just one.
    bool solve(z32s series, z64f (&coefficients)[polynomialTerms]) const;

    // For systems of other terms: sums of products of Chebyshev terms, in the order of the polynomial's
    // terms, with each other and with the values.
    z64f product(z32s term, z32s other) const;
    z64f valueProduct(z32s term, z32s series) const;
    const UnitScale& scaleX() const { return scaleX_; }
    const UnitScale& scaleY() const { return scaleY_; }

private:
    struct Sums { // [a][b]: with T[a] of x and T[b] of y
        z64f moments[2 * highestOrder + 1][2 * highestOrder + 1];
        z64f products[seriesLimit][highestOrder + 1][highestOrder + 1];

        void operator+=(const Sums& other);
    };
    void addRow(const ChebyshevBlock& x, z64f y, SampleBlock& block, Sums& sums) const;
    void addScattered(SampleBlock& block, Sums& sums) const;

    z32s order_, series_;
    UnitScale scaleX_, scaleY_;
    Sums sums_ = {};
};

// From factors of Chebyshev terms to those of powers of x and y.
void expandChebyshev(const UnitScale& x, const UnitScale& y, z32s order, const z64f* factors,
                     z64f (&coefficients)[polynomialTerms]);
