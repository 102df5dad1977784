// Circles and spheres through points, from sums over these.
//
//     RoundSums<3> sums;                 // 2 for a circle
//     sums.add({x, y, z});
//     FittedRound<3> sphere;
//     if (!sums.solve(&sphere)) ...      // centre[0] to centre[2], radius
//
// Points of a circle obey  a q + b p + c = 0  with q = |p|^2. The fit minimises the sum of squares of that,
// divided by the mean square of its gradient: a plain least-squares fit with a = 1 shrinks short arcs, the
// more the noisier they are.
#pragma once

#include "Utilities/Fits/NormalEquations.h"

template <z32s dimensions> struct FittedRound {
    z64f centre[dimensions] = {};
    z64f radius = 0;
};

// Points count from a place near them, such as the middle of the map: far from zero, sums lose digits.
template <z32s dimensions> class RoundSums {
public:
    void add(const z64f (&point)[dimensions], z64f weight = 1) {
        z64f terms[size];
        terms[0] = 1;
        terms[dimensions + 1] = 0;
        for (z32s i = 0; i < dimensions; ++i) {
            terms[i + 1] = point[i];
            terms[dimensions + 1] += point[i] * point[i];
        }
        z64f* sum = sums_;
        for (z32s r = 0; r < size; ++r)
            for (z32s c = 0; c <= r; ++c) *sum++ += weight * terms[r] * terms[c];
    }
    RoundSums& operator+=(const RoundSums& other) {
        for (z32s i = 0; i < sumCount; ++i) sums_[i] += other.sums_[i];
        return *this;
    }
    z64f weight() const { return sums_[0]; }

    // False for points on a line or plane, and for too few.
    bool solve(FittedRound<dimensions>* round) const {
        const z64f count = sums_[0];
        if (!(count > dimensions)) return false;
        // Taken from their means, p and q lose the constant c. Products of that p and of q = |p|^2:
        constexpr z32s q = dimensions;
        z64f products[q + 1][q + 1], mean[q], square = 0;
        for (z32s r = 0; r <= q; ++r)
            for (z32s c = 0; c <= r; ++c)
                products[r][c] = products[c][r] =
                    (sum(r + 1, c + 1) - sum(r + 1, 0) * sum(c + 1, 0) / count) / count;
        for (z32s i = 0; i < q; ++i) {
            mean[i] = sum(i + 1, 0) / count;
            square += products[i][i];
        }
        for (z32s i = 0; i < q; ++i)
            for (z32s c = 0; c <= q; ++c) products[q][c] -= 2 * mean[i] * products[i][c];
        for (z32s i = 0; i < q; ++i)
            for (z32s r = 0; r <= q; ++r) products[r][q] -= 2 * mean[i] * products[r][i];
        if (!(square > 0)) return false;

        // The mean square of the gradient is 4 a^2 square + |b|^2. With q scaled to make that |(b, a)|^2, the
        // best (b, a) is the eigenvector of the smallest eigenvalue.
        const z64f scale = 1 / (2 * std::sqrt(square));
        for (z32s i = 0; i <= q; ++i) products[q][i] *= scale;
        for (z32s i = 0; i <= q; ++i) products[i][q] *= scale;
        z64f vector[q + 1];
        findLeast(products, square, vector);
        constexpr z64f leastCurvature = 1e-7; // of a plane it is 0
        if (!(std::abs(vector[q]) > leastCurvature)) return false;
        z64f squaredRadius = square;
        for (z32s i = 0; i < q; ++i) {
            const z64f centre = -vector[i] / (2 * vector[q] * scale);
            squaredRadius += centre * centre;
            round->centre[i] = mean[i] + centre;
        }
        round->radius = std::sqrt(squaredRadius);
        return std::isfinite(round->radius);
    }

private:
    static constexpr z32s size = dimensions + 2, sumCount = size * (size + 1) / 2;

    z64f sum(z32s r, z32s c) const { return sums_[r * (r + 1) / 2 + c]; } // c <= r

    // Inverse iteration: the smallest eigenvalue is that of the noise, far below the others.
    static void findLeast(const z64f (&matrix)[dimensions + 1][dimensions + 1], z64f extent,
                          z64f (&vector)[dimensions + 1]) {
        constexpr z32s n = dimensions + 1, steps = 30;
        NormalEquations<n> equations;
        equations.set(n, 0, [&](z32s r, z32s c) { return matrix[r][c] + (r == c ? 1e-13 * extent : 0); });
        std::fill_n(vector, n, 1.0);
        for (z32s step = 0; step < steps; ++step) {
            z64f next[n], length = 0, change = 0;
            std::copy_n(vector, n, next);
            equations.solve(next);
            for (const z64f component : next) length = std::hypot(length, component);
            for (z32s i = 0; i < n; ++i) {
                change = std::max(change, std::abs(next[i] / length - vector[i]));
                vector[i] = next[i] / length;
            }
            if (change < 1e-14) return;
        }
    }

    z64f sums_[sumCount] = {}; // of the products of 1, the coordinates and q: the lower triangle
};
