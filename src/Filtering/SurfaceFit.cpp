#include "Filtering/SurfaceFit.h"

#include "Platform/Class.h"

#include <array>

namespace {

struct Powers {
    z32s x, y;
};
constexpr std::array<Powers, polynomialTerms> termPowers = [] {
    std::array<Powers, polynomialTerms> powers{};
    for (z32s degree = 0; degree <= highestOrder; ++degree)
        for (z32s j = 0; j <= degree; ++j) powers[z64u(polynomialTerm(degree - j, j))] = {degree - j, j};
    return powers;
}();

// Calls work(column, count) for the columns of a row, a block at a time.
template <class Work> void inBlocks(const PixelGrid& grid, Work&& work) {
    const z64s columns = grid.columns();
    for (z64s first = 0; first < columns; first += blockSize)
        work(grid.x0 + first * grid.stepX, std::min(columns - first, blockSize));
}

// What has no weight may hold anything, even what is no number.
void weigh(const SampleBlock& block, Block& values) {
    for (z64s i = 0; i < blockSize; ++i) values[i] = block.weight[i] * (block.weight[i] != 0 ? values[i] : 0);
}

void multiply(const Block& a, const Block& b, Block& product) {
    for (z64s i = 0; i < blockSize; ++i) product[i] = a[i] * b[i];
}

}

void SurfaceFit::Sums::operator+=(const Sums& other) {
    for (z32s a = 0; a <= 2 * highestOrder; ++a)
        for (z32s b = 0; b <= 2 * highestOrder; ++b) moments[a][b] += other.moments[a][b];
    for (z32s s = 0; s < seriesLimit; ++s)
        for (z32s a = 0; a <= highestOrder; ++a)
            for (z32s b = 0; b <= highestOrder; ++b) products[s][a][b] += other.products[s][a][b];
}

// All samples of the block have the same y.
void SurfaceFit::addRow(const ChebyshevBlock& x, z64f y, SampleBlock& block, Sums& sums) const {
    const Chebyshev t(y, 2 * order_);
    for (z32s a = 0; a <= 2 * order_; ++a) {
        const z64f sum = sumOfProducts(block.weight, x.of[a]);
        for (z32s b = 0; b <= 2 * order_ - a; ++b) sums.moments[a][b] += sum * t.of[b];
    }
    for (z32s s = 0; s < series_; ++s) {
        weigh(block, block.values[s]);
        for (z32s a = 0; a <= order_; ++a) {
            const z64f sum = sumOfProducts(block.values[s], x.of[a]);
            for (z32s b = 0; b <= order_ - a; ++b) sums.products[s][a][b] += sum * t.of[b];
        }
    }
}

void SurfaceFit::addScattered(SampleBlock& block, Sums& sums) const {
    for (z64s i = 0; i < blockSize; ++i) {
        const bool isSample = block.weight[i] != 0;
        block.x[i] = isSample ? scaleX_(block.x[i]) : 0;
        block.y[i] = isSample ? scaleY_(block.y[i]) : 0;
    }
    ChebyshevBlock x, y;
    x.set(block.x, 2 * order_);
    y.set(block.y, 2 * order_);
    Block weighted;
    for (z32s a = 0; a <= 2 * order_; ++a) {
        multiply(block.weight, x.of[a], weighted);
        for (z32s b = 0; b <= 2 * order_ - a; ++b) sums.moments[a][b] += sumOfProducts(weighted, y.of[b]);
    }
    for (z32s s = 0; s < series_; ++s) {
        weigh(block, block.values[s]);
        for (z32s a = 0; a <= order_; ++a) {
            multiply(block.values[s], x.of[a], weighted);
            for (z32s b = 0; b <= order_ - a; ++b) sums.products[s][a][b] += sumOfProducts(weighted, y.of[b]);
        }
    }
}

zResult SurfaceFit::sumGrid(RvoJobQueue* queue, const PixelGrid& grid, const SampleLoader& load) {
    if (grid.columns() == 0 || grid.rows() == 0) return 1;
    Extent x, y;
    for (const z64s column : {grid.x0, grid.x0 + (grid.columns() - 1) * grid.stepX}) x.add(grid.x(column));
    for (const z64s row : {grid.y0, grid.y0 + (grid.rows() - 1) * grid.stepY}) y.add(grid.y(row));
    scaleX_ = UnitScale(x);
    scaleY_ = UnitScale(y);
    return sumInBands(queue, grid.rows(), sums_, [&](z64s begin, z64s end, Sums& sums) {
        ChebyshevBlock columns;
        inBlocks(grid, [&](z64s column, z64s count) {
            SampleBlock block = {};
            for (z64s i = 0; i < count; ++i) block.x[i] = scaleX_(grid.x(column + i * grid.stepX));
            columns.set(block.x, 2 * order_);
            for (z64s i = begin; i < end; ++i) {
                const z64s row = grid.y0 + i * grid.stepY;
                load(row, column, count, block);
                addRow(columns, scaleY_(grid.y(row)), block, sums);
            }
        });
    });
}

zResult SurfaceFit::sumScattered(RvoJobQueue* queue, const PixelGrid& grid, const SampleLoader& load) {
    const auto inSamples = [&](z64s begin, z64s end, auto&& add) {
        SampleBlock block = {};
        for (z64s row = begin; row < end; ++row)
            inBlocks(grid, [&](z64s column, z64s count) {
                std::fill(block.weight.at + count, block.weight.at + blockSize, 0.0);
                load(grid.y0 + row * grid.stepY, column, count, block);
                add(block);
            });
    };
    struct Area {
        Extent x, y;
        void operator+=(const Area& other) {
            x += other.x;
            y += other.y;
        }
    } area;
    TRY(sumInBands(queue, grid.rows(), area, [&](z64s begin, z64s end, Area& band) {
        inSamples(begin, end, [&](const SampleBlock& block) {
            for (z64s i = 0; i < blockSize; ++i) {
                if (block.weight[i] == 0) continue;
                band.x.add(block.x[i]);
                band.y.add(block.y[i]);
            }
        });
    }));
    scaleX_ = UnitScale(area.x);
    scaleY_ = UnitScale(area.y);
    return sumInBands(queue, grid.rows(), sums_, [&](z64s begin, z64s end, Sums& sums) {
        inSamples(begin, end, [&](SampleBlock& block) { addScattered(block, sums); });
    });
}

z64f SurfaceFit::product(z32s term, z32s other) const {
    const Powers p = termPowers[z64u(term)], q = termPowers[z64u(other)];
    const z32s sumX = p.x + q.x, differenceX = std::abs(p.x - q.x);
    const z32s sumY = p.y + q.y, differenceY = std::abs(p.y - q.y);
    const auto& m = sums_.moments;
    return (m[sumX][sumY] + m[sumX][differenceY] + m[differenceX][sumY] + m[differenceX][differenceY]) / 4;
}

z64f SurfaceFit::valueProduct(z32s term, z32s series) const {
    const Powers p = termPowers[z64u(term)];
    return sums_.products[series][p.x][p.y];
}

bool SurfaceFit::solve(z32s series, z64f (&coefficients)[polynomialTerms]) const {
    const z32s terms = polynomialTermsOf(order_);
    NormalEquations<polynomialTerms> equations;
    equations.set(terms, weight(), [&](z32s r, z32s c) { return product(r, c); });
    for (z32s t = 0; t < std::min(terms, 3); ++t)
        if (!equations.isDetermined(t)) return false;
    z64f factors[polynomialTerms];
    for (z32s t = 0; t < terms; ++t) factors[t] = valueProduct(t, series);
    equations.solve(factors);
    expandChebyshev(scaleX_, scaleY_, order_, factors, coefficients);
    return true;
}

void expandChebyshev(const UnitScale& x, const UnitScale& y, z32s order, const z64f* factors,
                     z64f (&coefficients)[polynomialTerms]) {
    z64f powersX[highestOrder + 1][highestOrder + 1], powersY[highestOrder + 1][highestOrder + 1];
    x.expand(order, powersX);
    y.expand(order, powersY);
    std::fill_n(coefficients, polynomialTerms, 0.0);
    for (z32s t = 0; t < polynomialTermsOf(order); ++t) {
        const Powers p = termPowers[z64u(t)];
        for (z32s i = 0; i <= p.x; ++i)
            for (z32s j = 0; j <= p.y; ++j)
                coefficients[polynomialTerm(i, j)] += factors[t] * powersX[p.x][i] * powersY[p.y][j];
    }
}
