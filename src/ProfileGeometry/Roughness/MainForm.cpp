// Heights are averaged in cells. Many forms go through a few of them each, chosen at random: the one that
// lies nearest to half of all cells is refined by those near it.
#include "ProfileGeometry/Roughness/MainForm.h"

#include "Utilities/Median.h"
#include "Utilities/NormalEquations.h"
#include "Utilities/PolynomialRow.h"
#include "Utilities/SeededRandom.h"

namespace {

constexpr z32s order = 3, unknowns = (order + 1) * (order + 2) / 2;

class FormSearch {
public:
    zResult find(RvoJobQueue* queue, const Map<z16s>& marks, const Map<z32f>& heights) {
        TRY(average(queue, marks, heights));
        if (cells_.size() < 2 * unknowns) return 1;
        TRY(choose());
        return refine();
    }
    const MainForm& found() const { return found_; }

    zResult subtract(RvoJobQueue* queue, const Map<z32f>& heights) const {
        return runInBands(queue, heights.rows, [&](z64s row) {
            const z64f y = positionOf(row, heights.rows);
            z64f powers[order + 1] = {};
            for (z32s i = 0; i <= order; ++i)
                for (z32s j = order - i; j >= 0; --j) powers[i] = powers[i] * y + factors_[termOf(i, j)];
            const PolynomialRow form = {powers, order};
            for (z64s x = 0; x < heights.columns; ++x)
                heights.at(row, x) -= z32f(form(positionOf(x, heights.columns)));
        });
    }

private:
    struct Cell {
        z64f height, terms[unknowns];

        z64f off(const z64f* factors) const {
            z64f form = 0;
            for (z32s i = 0; i < unknowns; ++i) form += factors[i] * terms[i];
            return std::abs(height - form);
        }
    };
    static constexpr z32s termOf(z32s i, z32s j) { return (i + j) * (i + j + 1) / 2 + j; } // x^i y^j
    // From -1 to 1.
    static z64f positionOf(z64s i, z64s count) { return (2 * z64f(i) + 1) / z64f(count) - 1; }

    zResult average(RvoJobQueue* queue, const Map<z16s>& marks, const Map<z32f>& heights) {
        constexpr z64s mostCells = 32;
        constexpr z64f leastMeasured = 0.25;
        const z64s rows = std::min(heights.rows, mostCells), columns = std::min(heights.columns, mostCells);
        Buffer<z64f> means;
        TRY(means.allocate(rows * columns));
        TRY(runInBands(queue, rows, [&](z64s row) {
            const z64s top = row * heights.rows / rows, bottom = (row + 1) * heights.rows / rows;
            for (z64s column = 0; column < columns; ++column) {
                const z64s left = column * heights.columns / columns,
                           right = (column + 1) * heights.columns / columns;
                z64f sum = 0, count = 0;
                for (z64s y = top; y < bottom; ++y)
                    for (z64s x = left; x < right; ++x) {
                        sum += marks.at(y, x) ? heights.at(y, x) : 0;
                        count += marks.at(y, x);
                    }
                const bool isMeasured = count >= leastMeasured * z64f((bottom - top) * (right - left));
                means[row * columns + column] = isMeasured ? sum / count : HUGE_VAL;
            }
        }));
        for (z64s row = 0; row < rows; ++row)
            for (z64s column = 0; column < columns; ++column) {
                Cell cell = {.height = means[row * columns + column]};
                if (!std::isfinite(cell.height)) continue;
                const z64f x = positionOf(column, columns), y = positionOf(row, rows);
                for (z32s i = 0; i <= order; ++i)
                    for (z32s j = 0; i + j <= order; ++j)
                        cell.terms[termOf(i, j)] = std::pow(x, i) * std::pow(y, j);
                TRY(cells_.append(cell));
            }
        return 1;
    }
    zResult choose() {
        constexpr z64s tries = 3000, looks = 200;
        constexpr z64f muchNearer = 0.4; // than the form that is gone already
        const z64s step = std::max<z64s>(cells_.size() / looks | 1, 1);
        Buffer<z64f> offs;
        TRY(offs.reserve(cells_.size() / step + 1));
        for (z64s k = 0; k < cells_.size(); k += step) TRY(offs.append(cells_[k].off(factors_)));
        z64f nearest = muchNearer * medianOf(offs);
        for (z64s i = 0; i < tries; ++i) {
            LinearFit<unknowns> fit;
            for (z64s k = 0; k < unknowns; ++k) {
                const z64s place = z64s(randomAt(1, z64u(i * unknowns + k)) * z64f(cells_.size()));
                fit.add(&cells_[place].terms[0], cells_[place].height);
            }
            z64f factors[unknowns];
            if (!fit.solve(factors)) continue;
            offs.clear();
            for (z64s k = 0; k < cells_.size(); k += step) TRY(offs.append(cells_[k].off(factors)));
            const z64f off = medianOf(offs);
            if (off >= nearest) continue;
            nearest = off;
            std::copy_n(factors, unknowns, factors_);
            found_.isOther = true;
        }
        return 1;
    }
    zResult refine() {
        constexpr z32s rounds = 10;
        constexpr z64f deviations = 3;
        Buffer<z64f> offs;
        for (z32s round = 0; round < rounds; ++round) {
            offs.clear();
            for (const Cell& cell : cells_) TRY(offs.append(cell.off(factors_)));
            found_.deviation = deviationFromMedian * medianOf(offs);
            if (!found_.isOther) break;
            LinearFit<unknowns> fit;
            for (const Cell& cell : cells_)
                if (cell.off(factors_) <= deviations * found_.deviation) fit.add(&cell.terms[0], cell.height);
            z64f factors[unknowns];
            if (!fit.solve(factors)) break;
            std::copy_n(factors, unknowns, factors_);
        }
        return 1;
    }

    Buffer<Cell> cells_;
    z64f factors_[unknowns] = {};
    MainForm found_;
};

}

zResult subtractMainForm(RvoJobQueue* queue, const Map<z16s>& marks, const Map<z32f>& heights,
                         MainForm& form) {
    FormSearch search;
    TRY(search.find(queue, marks, heights));
    form = search.found();
    return form.isOther ? search.subtract(queue, heights) : 1;
}
