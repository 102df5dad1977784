#include "SurfaceGeometry/Patterns/BentSurface.h"

#include "Platform/Numbers.h"
#include "Utilities/Fits/NormalEquations.h"
#include "Utilities/Median.h"

#include <cmath>
#include <numeric>

zResult BentSurface::find(z32s other) {
    TRY(pieces_.allocate(rows_ * columns_));
    TRY(runInBands(marked_.queue, rows_, [&](z64s begin, z64s end) -> zResult {
        Samples samples;
        for (z64s i = begin * columns_; i < end * columns_; ++i) {
            TRY(collect(i, samples));
            if (samples.heights.size() < fewest)
                pieces_[i].factors[0] = other;
            else
                fit(samples, pieces_[i]);
        }
        return 1;
    }));
    return leaveStepsOut();
}

zResult BentSurface::level(z32s level) const {
    return runInBands(marked_.queue, heights_.rows, [&](z64s y) {
        const Piece *const above = &pieces_[y / spacing_ * columns_], *const below = above + columns_;
        const z64f down = z64f(y % spacing_) / z64f(spacing_), v = z64f(y % spacing_) / z64f(reach_),
                   next = v - z64f(spacing_) / z64f(reach_);
        for (z64s column = 0; column * spacing_ < heights_.columns; ++column) {
            z64f left[order + 1] = {}, right[order + 1] = {};
            above[column].addRow(v, 1 - down, left);
            below[column].addRow(next, down, left);
            above[column + 1].addRow(v, 1 - down, right);
            below[column + 1].addRow(next, down, right);
            const z64s first = column * spacing_, end = std::min(first + spacing_, heights_.columns);
            for (z64s x = first; x < end; ++x) {
                const z64f u = z64f(x - first) / z64f(reach_), across = z64f(x - first) / z64f(spacing_);
                const z64f surface = (1 - across) * valueAt(left, u) +
                                     across * valueAt(right, u - z64f(spacing_) / z64f(reach_));
                heights_.at(y, x) = clampToInt32(std::round(heights_.at(y, x) - surface + level));
            }
        }
    });
}

z64f BentSurface::deviationAt(z64s middleRow, z64s middleColumn) const {
    z64f most = 0;
    for (const z64s v : {-marked_.halfHeight, z64s{0}, marked_.halfHeight})
        for (const z64s u : {-marked_.halfWidth, z64s{0}, marked_.halfWidth}) {
            const z64s row = (middleRow + v + spacing_ / 2) / spacing_,
                       column = (middleColumn + u + spacing_ / 2) / spacing_;
            most = std::max(most, pieces_[row * columns_ + column].deviation);
        }
    return most;
}

zResult BentSurface::leaveStepsOut() {
    Buffer<z64f> sorted;
    for (const Piece& piece : pieces_) TRY(sorted.append(piece.deviation));
    const z64f rough = deviations * std::max(medianOf(sorted), marked_.noise);

    Buffer<z64s> groups, next; // 0 for none yet
    TRY(groups.allocate(pieces_.size()));
    z64s ground = 0, most = 0;
    for (z64s first = 0; first < pieces_.size(); ++first) {
        if (groups[first]) continue;
        next.clear();
        TRY(next.append(first));
        groups[first] = first + 1;
        for (z64s k = 0; k < next.size(); ++k)
            TRY(visitNeighbours(next[k], [&](z64s i, z64f u, z64f v) -> zResult {
                if (groups[i] || !goesOn(pieces_[next[k]], pieces_[i], u, v, rough)) return 1;
                groups[i] = first + 1;
                return next.append(i);
            }));
        if (next.size() > most) most = next.size(), ground = first + 1;
    }
    next.clear();
    for (z64s i = 0; i < pieces_.size(); ++i)
        if (groups[i] == ground) TRY(next.append(i));
    for (z64s k = 0; k < next.size(); ++k)
        TRY(visitNeighbours(next[k], [&](z64s i, z64f u, z64f v) -> zResult {
            if (groups[i] == ground) return 1;
            groups[i] = ground;
            pieces_[i] = pieces_[next[k]].planeAt(u, v);
            return next.append(i);
        }));
    return 1;
}

bool BentSurface::goesOn(const Piece& from, const Piece& to, z64f u, z64f v, z64f rough) const {
    const z64f off =
        std::min(std::abs(from.at(u, v) - to.factors[0]), std::abs(to.at(-u, -v) - from.factors[0]));
    return off <= deviations * (std::min(from.deviation, to.deviation) + marked_.noise) &&
           std::max(from.deviation, to.deviation) <= rough;
}

zResult BentSurface::collect(z64s i, Samples& samples) const {
    const z64s step = std::max<z64s>(reach_ / 10, 1);
    const z64s y0 = i / columns_ * spacing_, x0 = i % columns_ * spacing_;
    samples.powers.clear(), samples.heights.clear();
    for (z64s y = std::max<z64s>(y0 - reach_, 0); y < std::min(y0 + reach_ + 1, heights_.rows); y += step)
        for (z64s x = std::max<z64s>(x0 - reach_, 0); x < std::min(x0 + reach_ + 1, heights_.columns);
             x += step) {
            if (mask_.at(y, x) <= 0) continue;
            const z64f u = z64f(x - x0) / z64f(reach_), v = z64f(y - y0) / z64f(reach_);
            z64f powers[terms] = {1};
            for (z32s n = 1, k = 1; n <= order; ++n) { // each from one of the degree before
                for (z32s j = 0; j < n; ++j, ++k) powers[k] = powers[k - n] * u;
                powers[k] = powers[k - n - 1] * v, ++k;
            }
            for (const z64f power : powers) TRY(samples.powers.append(power));
            TRY(samples.heights.append(heights_.at(y, x)));
        }
    TRY(samples.distances.resize(samples.heights.size()));
    return samples.sorted.resize(samples.heights.size());
}

void BentSurface::fit(Samples& samples, Piece& piece) const {
    constexpr z32s orders[] = {0, 1, 1, 1, 2, 2, 2, 4, 4, 4, 4, 4, 4};
    constexpr z32s fromHalves = 9; // passes
    constexpr z64f deviations = 3; // of the surface's noise; marks lie beyond
    const z64s count = samples.heights.size();
    const auto medianIn = [&](const Buffer<z64f>& values) {
        std::copy(values.begin(), values.end(), samples.sorted.begin());
        return medianOf(samples.sorted);
    };
    z64f limit = 0;
    for (z32s pass = 0; pass < z32s(std::size(orders)); ++pass) {
        std::fill_n(piece.factors, terms, 0);
        if (pass == 0) {
            piece.factors[0] = medianIn(samples.heights);
        } else {
            LinearFit<terms> surface(polynomialTermsOf(orders[pass]));
            for (z64s i = 0; i < count; ++i)
                if (samples.distances[i] <= limit)
                    surface.add(&samples.powers[i * terms], samples.heights[i]);
            surface.solve(piece.factors);
        }
        for (z64s i = 0; i < count; ++i) {
            const z64f* const powers = &samples.powers[i * terms];
            samples.distances[i] =
                std::abs(samples.heights[i] - std::inner_product(powers, powers + terms, piece.factors, 0.0));
        }
        const z64f median = medianIn(samples.distances);
        piece.deviation = deviationFromMedian * median;
        limit = pass < fromHalves ? median : deviations * std::max(piece.deviation, marked_.noise) + 1;
    }
}
