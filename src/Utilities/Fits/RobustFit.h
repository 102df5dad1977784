// Least squares that leave out what lies off: strays, chips, the next face.
//
//     RobustFit<3> fit = {.accuracy = 0.001};
//     const bool isFound = fit.run([&](auto&& add) {
//         for (const zPoint3d64f& p : points) add({1, p.x, p.y}, p.z);
//     });
//
// At first equations count the less the more they miss: so a fifth of them may belong to another surface.
// Then those within a few standard deviations count alike, until the same ones stay. Circles, ellipses and
// poses aren't linear in their unknowns: their fits leave out what lies off by themselves.
#pragma once

#include "Utilities/Fits/NormalEquations.h"

#include <numeric>

template <z32s unknowns> struct RobustFit {
    z64f deviations = 3;  // by which an equation may miss
    z64f accuracy = 1e-6; // what misses by less always counts

    // The results.
    z64f values[unknowns] = {};
    z64f deviation = 0, limit = HUGE_VAL; // of those that count, and how far off these may be
    z64f weight = 0;                      // of all that count

    // visit(add) calls add(terms, value) for each equation, in every round. False when they don't determine
    // all unknowns.
    template <class Visit> bool run(Visit&& visit) {
        constexpr z32s softRounds = 6, mostRounds = 16;
        constexpr z64f softDeviations = 2; // where they count a quarter
        for (z32s round = 0; round < mostRounds; ++round) {
            LinearFit<unknowns> fit;
            z64f sums[unknowns] = {}, step[unknowns]; // of the terms times what they miss
            visit([&](const z64f(&terms)[unknowns], z64f value) {
                const z64f miss = missOf(terms, value), share = miss / limit;
                const z64f counts = round < softRounds ? 1 / ((1 + share * share) * (1 + share * share))
                                                       : z64f(std::abs(miss) <= limit);
                fit.add(&terms[0], miss, counts);
                for (z32s i = 0; i < unknowns; ++i) sums[i] += counts * miss * terms[i];
            });
            if (!fit.solve(step)) return false;
            z64f square = fit.rms() * fit.rms();
            for (z32s i = 0; i < unknowns; ++i) {
                values[i] += step[i];
                square -= step[i] * sums[i] / fit.weight();
            }
            deviation = std::sqrt(std::max(square, 0.0));
            const bool isSettled = round > softRounds && fit.weight() == weight;
            weight = fit.weight();
            if (isSettled) break;
            limit = std::max((round < softRounds - 1 ? softDeviations : deviations) * deviation, accuracy);
        }
        return true;
    }
    z64f missOf(const z64f (&terms)[unknowns], z64f value) const {
        return value - std::inner_product(terms, terms + unknowns, values, 0.0);
    }
};
