// Meshes whose facets have corners of their own, as in STL files, get vertices that neighbours share. Corners
// are compared by their keys, whole multiples of the mesh's DigResolution, and those that are equal become
// one vertex.
#pragma once

#include "Platform/Declare.h"
#include "Platform/Numbers.h"

#include <cmath>

struct RvoGeomBcd;

// A corner of a facet. Its keys are its coordinates in steps of the mesh's DigResolution.
struct RvoStlCorner {
    z32s x, y, z;
    z32s facet;
    z32s corner; // 0 to 2
    z32s vertex; // filled by the merging
    zRgb colour;
};
static_assert(sizeof(RvoStlCorner) == 28);

// Keys are truncated. A vertex made from a key gives that key again, also after it was in a text file: else
// surfaces would shrink a little each time. False for a coordinate that is too large.
template <class T> bool toStlKey(T coordinate, z32f step, z32s& key) {
    constexpr z64f lastDigit = 1e-7; // of text files
    const T steps = coordinate / T(step);
    if (!(steps > T(-2147483648.0) && steps < T(2147483648.0))) return false;
    const z32s nearest = roundInt32(z64f(coordinate) / step);
    const bool isWhole = std::abs(z64f(z32f(nearest) * step) - coordinate) < lastDigit;
    key = isWhole ? nearest : z32s(steps);
    return true;
}

// Gives corners with equal keys one vertex, from number `firstVertex` on and by ascending keys, and writes
// the mesh's vertices, their colours and the facets' indexes.
SXL_API zResult RvoGeomBcd_StlMergeVertices(RvoGeomBcd* mesh, zArray1* corners, z32s cornerCount,
                                            z32s firstVertex);
