// A function of the angle as a sum of waves that close after a turn.
//
//     AngleSeries series;
//     if (!series.fit(radii, columns)) ...    // 0 where there is none
//     const z64f radius = series.at(angle);   // in gaps, too
#pragma once

#include "Utilities/Fits/NormalEquations.h"

#include <numbers>

struct AngleSeries {
    static constexpr z32s waves = 20, count = waves + 1;

    // The coefficients of a Fourier transform that was divided by its length. Those of a wave count twice.
    z64f real[count] = {}, imaginary[count] = {};

    z64f at(z64f angle) const {
        const z64f c = std::cos(angle), s = std::sin(angle);
        z64f sum = real[0], x = c, y = s;
        for (z32s k = 1; k < count; ++k) {
            sum += 2 * (real[k] * x - imaginary[k] * y);
            const z64f next = x * c - y * s;
            y = x * s + y * c;
            x = next;
        }
        return sum;
    }
    void fill(z64f* values, z64s size) const {
        for (z64s i = 0; i < size; ++i) values[i] = at(2 * std::numbers::pi * z64f(i) / z64f(size));
    }

    // To values at equal steps of a turn. isKnown(i) tells which ones there are; in gaps, fast waves are held
    // down. Values that lie far off the others are left out. False when there are too few.
    template <class IsKnown> bool fit(const z64f* values, z64s size, IsKnown&& isKnown) {
        // For each missing value, on the slowest waves; deviations that a value may lie off.
        constexpr z64f stiffness = 1e-5, rate = 3.2;
        constexpr z32s rounds = 3;
        z64f limit = std::numeric_limits<z64f>::max();
        for (z32s round = 0; round < rounds; ++round) {
            LinearFit<2 * waves + 1> sums;
            z64s known = 0;
            const AngleSeries last = *this;
            const auto isUsed = [&](z64s i, z64f angle) {
                return isKnown(i) && (round == 0 || std::abs(values[i] - last.at(angle)) <= limit);
            };
            for (z64s i = 0; i < size; ++i) {
                const z64f angle = 2 * std::numbers::pi * z64f(i) / z64f(size);
                if (!isUsed(i, angle)) continue;
                z64f terms[2 * waves + 1] = {1};
                for (z32s k = 1; k <= waves; ++k) {
                    terms[2 * k - 1] = std::cos(k * angle);
                    terms[2 * k] = std::sin(k * angle);
                }
                sums.add(terms, values[i]);
                ++known;
            }
            if (known < size / 4) return false;
            const z64f one = 1;
            for (z32s k = 1; k <= waves; ++k)
                for (const z32s term : {2 * k - 1, 2 * k})
                    sums.add(&term, &one, 1, 0, stiffness * z64f(size - known) * std::pow(k, 4));
            z64f found[2 * waves + 1];
            if (!sums.solve(found)) return false;
            real[0] = found[0];
            for (z32s k = 1; k <= waves; ++k)
                real[k] = found[2 * k - 1] / 2, imaginary[k] = -found[2 * k] / 2;
            z64f squares = 0, used = 0;
            for (z64s i = 0; i < size; ++i) {
                const z64f angle = 2 * std::numbers::pi * z64f(i) / z64f(size);
                if (!isUsed(i, angle)) continue;
                const z64f off = values[i] - at(angle);
                squares += off * off, ++used;
            }
            limit = rate * std::sqrt(squares / used) + 1e-9;
        }
        return true;
    }
};
