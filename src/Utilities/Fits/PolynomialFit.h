// Least-squares polynomials of degree up to 8.
//
// The fit uses the polynomials p0, p1 ... that are orthogonal over the abscissae, mapped to -1 ... 1:
//     p[k+1] = (t - alpha[k]) p[k] - beta[k] p[k-1]
// Each coefficient then stands alone. There is no system of equations that would lose digits for high degrees
// or abscissae far from zero.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>
#include <cmath>

template <z32s seriesCount> class PolynomialFit {
public:
    static constexpr z32s highestDegree = 8;

    // Fits `series` polynomials to value(i, series) over abscissa(i), i < count. False when there are fewer
    // different abscissae than coefficients.
    template <class Abscissa, class Value>
    bool run(z32s count, z32s degree, Abscissa&& abscissa, Value&& value, z32s series = seriesCount) {
        if (count <= degree) return false;
        degree_ = degree;
        z64f low = abscissa(0), high = low;
        for (z32s i = 1; i < count; ++i) {
            low = std::min(low, abscissa(i));
            high = std::max(high, abscissa(i));
        }
        if (!(high > low)) return false;
        centre_ = low + (high - low) / 2;
        halfWidth_ = (high - low) / 2;

        z64f lastNorm = 0;
        for (z32s k = 0; k <= degree; ++k) {
            z64f norm = 0, moment = 0, products[seriesCount] = {};
            for (z32s i = 0; i < count; ++i) {
                z64f p[highestDegree + 1];
                const z64f t = basis(abscissa(i), p, k);
                norm += p[k] * p[k];
                moment += t * p[k] * p[k];
                // What the lower terms have left over: large values lose no digits.
                for (z32s s = 0; s < series; ++s) products[s] += p[k] * (value(i, s) - sum(s, p, k));
            }
            if (!(norm > count * 1e-18)) return false;
            alpha_[k] = moment / norm;
            beta_[k] = k > 0 ? norm / lastNorm : 0;
            lastNorm = norm;
            for (z32s s = 0; s < series; ++s) factors_[s][k] = products[s] / norm;
        }
        return true;
    }

    // Writes the polynomials' values at x.
    void evaluate(z64f x, z64f* values, z32s series = seriesCount) const {
        z64f p[highestDegree + 1];
        basis(x, p, degree_);
        for (z32s s = 0; s < series; ++s) values[s] = sum(s, p, degree_ + 1);
    }

    // Writes a polynomial's coefficients, the constant term first.
    void coefficients(z32s series, z64f* result) const {
        z64f current[highestDegree + 2] = {1}, last[highestDegree + 2] = {};
        std::fill_n(result, degree_ + 1, 0.0);
        for (z32s k = 0; k <= degree_; ++k) {
            for (z32s i = 0; i <= k; ++i) result[i] += factors_[series][k] * current[i];
            for (z32s i = k + 1; i >= 0; --i) {
                const z64f next = (i > 0 ? current[i - 1] / halfWidth_ : 0) -
                                  (centre_ / halfWidth_ + alpha_[k]) * current[i] - beta_[k] * last[i];
                last[i] = current[i];
                current[i] = next;
            }
        }
    }

private:
    // Writes the orthogonal polynomials 0 to `degree` at x and returns x mapped to -1 ... 1.
    z64f basis(z64f x, z64f* p, z32s degree) const {
        const z64f t = (x - centre_) / halfWidth_;
        p[0] = 1;
        if (degree > 0) p[1] = t - alpha_[0];
        for (z32s k = 1; k < degree; ++k) p[k + 1] = (t - alpha_[k]) * p[k] - beta_[k] * p[k - 1];
        return t;
    }
    z64f sum(z32s series, const z64f* p, z32s terms) const {
        z64f value = 0;
        for (z32s k = 0; k < terms; ++k) value += factors_[series][k] * p[k];
        return value;
    }

    z32s degree_ = 0;
    z64f centre_ = 0, halfWidth_ = 1;
    z64f alpha_[highestDegree + 1] = {}, beta_[highestDegree + 1] = {};
    z64f factors_[seriesCount][highestDegree + 1] = {};
};
