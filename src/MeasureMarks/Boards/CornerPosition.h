// Where exactly a corner of a checker board lies in an image, once it is known to about a pixel.
#pragma once

#include "Platform/Class.h"

struct EdgeDirection {
    z64f x, y;
};

// Moves the position onto the corner, with the pixels up to `radius` away. False when it lies farther away
// than expected. With the directions of the edges it becomes exact.
bool refineCorner(const Map<z8u>& image, z64f radius, z64f& x, z64f& y, z64f farthest,
                  const EdgeDirection (*edges)[2] = nullptr);

// How far the pattern around a corner is from looking the same after half a turn, against how strong it is.
// Both are variances of grey values.
struct CornerSymmetry {
    z64f difference = 0, strength = 0;
};
CornerSymmetry symmetryAt(const Map<z8u>& image, z64f x, z64f y, z64f radius);

// Between the pixels.
inline z64f greyValueAt(const Map<z8u>& image, z64f x, z64f y) {
    const z64s column = z64s(x), row = z64s(y);
    const z64f fx = x - z64f(column), fy = y - z64f(row);
    const z8u* const above = image.row(row) + column;
    const z8u* const below = above + image.columns;
    return (above[0] * (1 - fx) + above[1] * fx) * (1 - fy) + (below[0] * (1 - fx) + below[1] * fx) * fy;
}
inline bool isInsideImage(const Map<z8u>& image, z64f x, z64f y, z64f margin) {
    return x >= margin && y >= margin && x < z64f(image.columns - 1) - margin &&
           y < z64f(image.rows - 1) - margin;
}
