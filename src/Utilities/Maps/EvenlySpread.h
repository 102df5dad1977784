// Where an edge runs between two points, a pixel of a map belongs to either side. If the nearest point
// decided, whole edges would move by up to half a pixel. So evenly spread numbers decide, and edges lie right
// on average.
#pragma once

#include "Platform/Class.h"

// From 0 to 1, in any row, column or patch alike: the fractions of sums, in parts of 2^32.
constexpr z64f evenlySpread(z64s x, z64s y) {
    return z64f(3242174889U * z32u(x) + 2447445414U * z32u(y)) * 0x1p-32;
}
