// A hyperbola is fitted to the curve. Its asymptotes, and the directions between them, tell where the
// plateaus end and the valleys begin.
#include "ProfileGeometry/Roughness/ProfileProbability.h"

#include "Utilities/Fits/NormalEquations.h"

#include <cmath>
#include <numbers>

namespace {

constexpr z64s points = 2999;

struct Line {
    z64f level = 0, slope = 0;
    z64f operator()(z64f x) const { return level + slope * x; }
};

class LineSums {
public:
    void add(z64f x, z64f y, z64f weight = 1) {
        count_ += weight;
        x_ += weight * x;
        y_ += weight * y;
        xx_ += weight * x * x;
        xy_ += weight * x * y;
    }
    z64f count() const { return count_; }
    bool solve(Line& line) const {
        const z64f determinant = count_ * xx_ - x_ * x_;
        if (!(determinant > 1e-12 * count_ * xx_)) return false;
        line.slope = (count_ * xy_ - x_ * y_) / determinant;
        line.level = (y_ - line.slope * x_) / count_;
        return true;
    }

private:
    z64f count_ = 0, x_ = 0, y_ = 0, xx_ = 0, xy_ = 0;
};

// Heights along the scale of probability, from high to low, and a second value of each.
struct Curve {
    z64f x[points], heights[points], values[points];

    // Takes samples off the end of a range until its line fits there.
    bool trim(z64s from, z64s direction, z64s& end, Line& line) const {
        if ((end - from) * direction < 4) return false;
        LineSums sums;
        for (z64s i = from; i != end; i += direction) sums.add(x[i], values[i]);
        z64f limit = 0;
        for (z64s budget = std::abs(end - from) / 2; budget > 0; --budget) {
            if (!sums.solve(line)) return false;
            for (z64s i = from; i != end; i += direction) {
                const z64f residual = values[i] - line(x[i]);
                limit += residual * residual;
            }
            limit = std::min(1.5 * std::sqrt(limit / sums.count()), 0.25);
            const z64s last = end - direction;
            if (limit > std::abs(values[last] - line(x[last]))) return true;
            sums.add(x[last], values[last], -1);
            end = last;
        }
        return sums.solve(line);
    }
};

bool makeCurve(const MaterialRatio& ratio, z64f step, Curve& curve) {
    // The highest and the lowest sample stand for no probability, and whole steps make ends of their own.
    const z64f farthest = inverseErf(1 - 2 / z64f(ratio.count()));
    const auto abscissaOf = [&](z64f height) {
        const z64f share = ratio.ratioAt(height) / 50 - 1;
        return std::abs(share) < 1 ? std::clamp(inverseErf(share), -farthest, farthest)
                                   : std::copysign(farthest, share);
    };
    const z64f first = abscissaOf(ratio.highest() - 1.5 * step),
               last = abscissaOf(ratio.lowest() + 1.5 * step);
    if (!(last > first)) return false;
    for (z64s i = 0; i < points; ++i) {
        curve.x[i] = first + (last - first) * z64f(i) / (points - 1);
        curve.heights[i] = ratio.heightAt(50 * (1 + std::erf(curve.x[i])));
    }
    return true;
}

struct Hyperbola {
    z64f vertex, spread, centre, tilt, level;
    z64f operator()(z64f x) const {
        const z64f u = x - centre;
        return -std::sqrt(vertex * vertex + spread * spread * u * u) - tilt * u - level;
    }

    // Whole steps would lead away from the solution.
    bool fit(const Curve& curve, z64s begin, z64s end) {
        constexpr z64f share = 0.2; // of each step
        z64f last = HUGE_VAL;
        for (z32s round = 0, still = 0; round < 100 && still < 4; ++round) {
            LinearFit<5> equations;
            for (z64s i = std::max<z64s>(begin, 2); i < std::min(end, points - 2); ++i) {
                const z64f u = curve.x[i] - centre,
                           root = std::sqrt(vertex * vertex + spread * spread * u * u);
                equations.add(
                    {-vertex / root, -spread * u * u / root, spread * spread * u / root + tilt, -u, -1},
                    curve.values[i] - (*this)(curve.x[i]));
            }
            z64f steps[5];
            if (!equations.solve(steps)) return false;
            z64f* const unknowns[] = {&vertex, &spread, &centre, &tilt, &level};
            for (z32s i = 0; i < 5; ++i) *unknowns[i] += share * steps[i];
            still = std::abs(last - equations.rms()) < 1e-6 ? still + 1 : 0;
            last = equations.rms();
        }
        return true;
    }
};

// Where the plateau line should end and the valley line begin, on the fitted curve: in the middle between
// each asymptote and the line that halves their angle.
void findEnds(const Curve& curve, const Line& plateau, const Line& valley, z64f scale, z64s& plateauEnd,
              z64s& valleyBegin) {
    struct Direction {
        z64f x, y;
        Direction unit() const {
            const z64f length = std::hypot(x, y);
            return {x / length, y / length};
        }
        Direction operator+(Direction other) const { return {x + other.x, y + other.y}; }
    };
    const z64f x = (plateau.level - valley.level) / (valley.slope - plateau.slope), y = plateau(x);
    const Direction along = Direction{1, plateau.slope * scale}.unit(),
                    beyond = Direction{1, valley.slope * scale}.unit();
    const Direction halving = (Direction{-along.y, along.x} + Direction{-beyond.y, beyond.x}).unit();
    const auto nearest = [&](Direction direction) {
        const z64f slope = direction.y / direction.x;
        const auto distance = [&](z64s i) {
            return std::abs((y - curve.values[i]) * scale + slope * (curve.x[i] - x));
        };
        z64s best = 0;
        for (z64s i = 1; i < points; ++i)
            if (distance(i) < distance(best)) best = i;
        return best;
    };
    plateauEnd = nearest((halving + along).unit() + along);
    valleyBegin =
        nearest((halving + Direction{-beyond.x, -beyond.y}).unit() + Direction{-beyond.x, -beyond.y});
}

}

bool findProbabilityLines(const MaterialRatio& ratio, z64f step, ProbabilityValues& values) {
    Curve curve;
    if (ratio.count() < 10 || !makeCurve(ratio, step, curve)) return false;

    // Seen from the line through its middle, the curve is a ridge between two edges.
    constexpr z64f middle = 1.5;
    constexpr z64s centre = points / 2;
    LineSums sums;
    for (z64s i = 0; i < points; ++i)
        if (std::abs(curve.x[i]) < middle) sums.add(curve.x[i], curve.heights[i]);
    Line chord;
    if (!sums.solve(chord)) return false;
    for (z64s i = 0; i < points; ++i) curve.values[i] = curve.heights[i] - chord(curve.x[i]);
    const z64f* const ridge = curve.values;
    const z64s plateauEdge = std::min_element(ridge, ridge + centre) - ridge;
    z64s valleyEdge = centre;
    for (z64s i = centre; i < points; ++i)
        if (ridge[i] <= ridge[valleyEdge]) valleyEdge = i;
    const z64s top = std::max_element(ridge + plateauEdge, ridge + valleyEdge + 1) - ridge;
    if (!(ridge[top] > 0)) return false;
    const z64f scale = (curve.x[valleyEdge] - curve.x[plateauEdge]) / (2 * ridge[top]);
    chord.level += ridge[top];
    for (z64s i = 0; i < points; ++i) curve.values[i] = (curve.heights[i] - chord(curve.x[i])) * scale;

    Line plateau, valley;
    z64s plateauBegin = plateauEdge - 1, valleyEnd = valleyEdge;
    if (!curve.trim(top + 2, 1, valleyEnd, valley) || !curve.trim(top - 3, -1, plateauBegin, plateau))
        return false;
    ++plateauBegin;
    if (!(std::abs(valley.slope - plateau.slope) > 0)) return false;
    const z64f x = (plateau.level - valley.level) / (valley.slope - plateau.slope);
    Hyperbola hyperbola = {0.0001, std::abs(valley.slope - plateau.slope) / 2, x,
                           -(valley.slope + plateau.slope) / 2, -plateau(x)};
    if (!hyperbola.fit(curve, plateauBegin, valleyEnd)) return false;

    // Its asymptotes, and then everything in heights again.
    LineSums before, behind;
    for (z64s i = 0; i < points; ++i) {
        const z64f u = curve.x[i] - hyperbola.centre, value = hyperbola(curve.x[i]);
        if (u < -0.1) before.add(curve.x[i], value);
        if (u > 0.1) behind.add(curve.x[i], value);
        curve.values[i] = value / scale + chord(curve.x[i]);
    }
    if (!before.solve(plateau) || !behind.solve(valley) || plateau.slope == valley.slope) return false;
    for (Line* const line : {&plateau, &valley})
        *line = {line->level / scale + chord.level, line->slope / scale + chord.slope};
    const z64f fall = std::abs(curve.values[valleyEnd] - curve.values[plateauBegin]);
    if (!(fall > 0)) return false;
    z64s plateauEnd, valleyBegin;
    findEnds(curve, plateau, valley, std::abs(curve.x[valleyEnd] - curve.x[plateauBegin]) / fall, plateauEnd,
             valleyBegin);

    const auto fitted = [&](z64s begin, z64s end, Line& line) {
        LineSums part;
        for (z64s i = begin; i < end; ++i) part.add(curve.x[i], curve.heights[i]);
        return part.solve(line);
    };
    if (!fitted(plateauBegin, plateauEnd, plateau) || !fitted(valleyBegin, valleyEnd, valley)) return false;
    values.plateau = std::abs(plateau.slope * (curve.x[plateauEnd] - curve.x[plateauBegin]));
    values.valley = std::abs(valley.slope * (curve.x[valleyEnd] - curve.x[valleyBegin]));
    if (plateau.slope == valley.slope) return false;
    values.transition = 50 * (1 + std::erf((valley.level - plateau.level) / (plateau.slope - valley.slope)));
    return true;
}
