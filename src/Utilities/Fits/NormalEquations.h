// Least squares in any number of unknowns.
//
//     LinearFit<6> fit;
//     fit.add(terms, value);                  // wanted: sum of terms[i] unknowns[i] = value
//     if (!fit.solve(unknowns)) ...           // fit.isDetermined(i) tells which ones are missing
//
// Over large data, each band adds to a fit of its own: sumInBands (BandSums.h) adds these up in a fixed
// order. A fit that isn't linear takes steps: terms are the derivatives of what `value` still misses.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>
#include <cmath>

// The equations of a fit, whose terms are sorted from the plainest to the finest. Terms that the samples
// can't tell from those before them get the factor 0.
template <z32s limit> class NormalEquations {
public:
    // product(r, c) is the weighted sum of term r times term c over the samples, `weight` that of the
    // samples.
    template <class Product> void set(z32s terms, z64f weight, Product&& product) {
        terms_ = terms;
        for (z32s r = 0; r < terms; ++r)
            for (z32s c = 0; c <= r; ++c) {
                z64f rest = product(r, c);
                for (z32s k = 0; k < c; ++k) rest -= rows_[r][k] * rows_[c][k];
                if (c == r)
                    rows_[r][r] = rest > weight * 1e-12 ? std::sqrt(rest) : 0;
                else
                    rows_[r][c] = isDetermined(c) ? rest / rows_[c][c] : 0;
            }
    }
    bool isDetermined(z32s term) const { return rows_[term][term] > 0; }

    // Replaces the weighted sums of term times value by the factors of the terms.
    void solve(z64f* sums) const {
        for (z32s r = 0; r < terms_; ++r) {
            for (z32s c = 0; c < r; ++c) sums[r] -= rows_[r][c] * sums[c];
            sums[r] = isDetermined(r) ? sums[r] / rows_[r][r] : 0;
        }
        for (z32s c = terms_ - 1; c >= 0; --c) {
            for (z32s r = c + 1; r < terms_; ++r) sums[c] -= rows_[r][c] * sums[r];
            sums[c] = isDetermined(c) ? sums[c] / rows_[c][c] : 0;
        }
    }

private:
    z32s terms_ = 0;
    z64f rows_[limit][limit];
};

// Sums over weighted equations in up to `limit` unknowns. They may differ in scale as they like.
template <z32s limit> class LinearFit {
public:
    explicit LinearFit(z32s unknowns = limit) : unknowns_(std::clamp(unknowns, 0, limit)) {}

    void add(const z64f* terms, z64f value, z64f weight = 1) {
        z64f* sum = products_;
        for (z32s r = 0; r < unknowns_; ++r) {
            const z64f term = weight * terms[r];
            for (z32s c = 0; c <= r; ++c) *sum++ += term * terms[c];
            right_[r] += term * value;
        }
        squares_ += weight * value * value;
        weight_ += weight;
    }
    void add(const z64f (&terms)[limit], z64f value, z64f weight = 1) { add(&terms[0], value, weight); }
    // An equation in a few of the unknowns: terms[i] is that of number indexes[i]. The numbers ascend.
    void add(const z32s* indexes, const z64f* terms, z32s count, z64f value, z64f weight = 1) {
        for (z32s i = 0; i < count; ++i) {
            z64f* row = products_ + rowStart(indexes[i]);
            const z64f term = weight * terms[i];
            for (z32s j = 0; j <= i; ++j) row[indexes[j]] += term * terms[j];
            right_[indexes[i]] += term * value;
        }
        squares_ += weight * value * value;
        weight_ += weight;
    }
    // The equations of a smaller fit: its unknown i is number indexes[i] here. The numbers ascend.
    template <z32s part> void add(const z32s* indexes, const LinearFit<part>& other) {
        const z64f* sum = other.products_;
        for (z32s i = 0; i < other.unknowns_; ++i) {
            z64f* row = products_ + rowStart(indexes[i]);
            for (z32s j = 0; j <= i; ++j) row[indexes[j]] += *sum++;
            right_[indexes[i]] += other.right_[i];
        }
        squares_ += other.squares_;
        weight_ += other.weight_;
    }
    LinearFit& operator+=(const LinearFit& other) {
        for (z32s i = 0; i < rowStart(unknowns_); ++i) products_[i] += other.products_[i];
        for (z32s i = 0; i < unknowns_; ++i) right_[i] += other.right_[i];
        squares_ += other.squares_;
        weight_ += other.weight_;
        return *this;
    }

    // False when the equations don't determine all unknowns; those that they can't tell from the ones before
    // them are 0 then. Damping keeps steps small in directions that are hardly determined: it is the share by
    // which each unknown is held where it is, 1e-6 or less when it shouldn't be felt elsewhere.
    bool solve(z64f* unknowns, z64f damping = 0) {
        z64f scale[limit];
        bool isComplete = true;
        for (z32s i = 0; i < unknowns_; ++i) {
            const z64f square = products_[rowStart(i) + i];
            scale[i] = square > 0 && std::isfinite(square) ? 1 / std::sqrt(square) : 0;
            unknowns[i] = right_[i] * scale[i];
        }
        equations_.set(unknowns_, 1, [&](z32s r, z32s c) {
            const z64f product = scale[r] * scale[c] * products_[rowStart(r) + c];
            return r == c ? product * (1 + damping) : product;
        });
        equations_.solve(unknowns);
        for (z32s i = 0; i < unknowns_; ++i) {
            unknowns[i] *= scale[i];
            isComplete = isComplete && isDetermined(i) && std::isfinite(unknowns[i]);
        }
        return isComplete;
    }
    bool isDetermined(z32s unknown) const { return equations_.isDetermined(unknown); } // by the last solve

    z64f squareOf(z32s unknown) const { return products_[rowStart(unknown) + unknown]; } // of its own terms
    // How much the others blur an unknown, by the last solve: its own sum of squares times its entry in the
    // inverse. 1 when they don't matter, up to 1e4 in sound fits, 1e12 or infinite when the equations can't
    // tell it.
    z64f looseness(z32s unknown) const {
        if (!isDetermined(unknown)) return HUGE_VAL;
        z64f column[limit] = {};
        column[unknown] = 1;
        equations_.solve(column);
        return column[unknown];
    }

    z64f weight() const { return weight_; } // of all equations
    // The root mean square of the values: of what a step set out from.
    z64f rms() const { return weight_ > 0 ? std::sqrt(squares_ / weight_) : 0; }

private:
    template <z32s other> friend class LinearFit;
    static constexpr z32s rowStart(z32s row) { return row * (row + 1) / 2; }

    z32s unknowns_;
    z64f products_[limit * (limit + 1) / 2] = {}; // the lower triangle
    z64f right_[limit] = {};
    z64f squares_ = 0, weight_ = 0;
    NormalEquations<limit> equations_;
};
