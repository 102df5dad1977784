// Angles and directions about an axis for millions of points: no trigonometric function for each of them.
#pragma once

#include "Platform/zBase.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// The direction (x, y) in turns, counter-clockwise from the x axis: from 0 to 1, and 0 for a zero vector.
// Right to a few hundred-millionths of a turn. Without branches, so that loops over it are vectorised.
inline z32f turnsOf(z32f y, z32f x) {
    const z32f width = std::abs(x), height = std::abs(y);
    const z32f larger = std::max(width, height), smaller = std::min(width, height);
    const z32f t = smaller / (larger > 0 ? larger : 1), s = t * t;
    // The polynomial with the smallest greatest error of the arctangent from 0 to 1, over a full turn.
    constexpr z32f c[] = {0.99999933556f, -0.33329860689f, 0.19946564509f, -0.13908623574f,
                          0.09642181413f, -0.05591210148f, 0.02186279645f, -0.00405452119f};
    z32f turns = c[7];
    for (int i = 6; i >= 0; --i) turns = turns * s + c[i];
    turns *= t * z32f(0.5 / std::numbers::pi);
    turns = height > width ? 0.25f - turns : turns;
    turns = x < 0 ? 0.5f - turns : turns;
    return y < 0 ? 1 - turns : turns;
}

// The cosines and sines of `count` equal steps of a full turn. Points are zPoint32f or zPoint64f.
template <class Point> void fillDirections(Point* directions, z64s count) {
    using Value = decltype(Point::x);
    for (z64s i = 0; i < count; ++i) {
        const z64f angle = 2 * std::numbers::pi * z64f(i) / z64f(count);
        directions[i] = {Value(std::cos(angle)), Value(std::sin(angle))};
    }
}
