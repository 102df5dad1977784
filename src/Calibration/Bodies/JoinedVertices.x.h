// The facets of a body are made one by one, each with points of its own. Those at the same place become one
// vertex in the end, which closes the mesh.
#pragma once

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Platform/Class.h"

#include <algorithm>
#include <tuple>

// `places` are those of the points, in steps of the accuracy wanted. Calls addVertex(point) for the first
// point at each place, sorted by x, y and z, and lets the facets refer to these vertices.
template <class AddVertex>
zResult joinVertices(const Buffer<zPoint3d32s>& places, Items<BodyFacet> facets, AddVertex&& addVertex) {
    const auto keyOf = [&](z32s point) {
        return std::tuple(places[point].x, places[point].y, places[point].z);
    };
    Buffer<z32s> sorted, vertexOf;
    TRY(sorted.allocate(places.size()));
    TRY(vertexOf.allocate(places.size()));
    for (z32s i = 0; i < sorted.size(); ++i) sorted[i] = i;
    std::sort(sorted.begin(), sorted.end(),
              [&](z32s a, z32s b) { return std::tuple(keyOf(a), a) < std::tuple(keyOf(b), b); });
    z32s last = -1;
    for (z64s i = 0; i < sorted.size(); ++i) {
        if (i == 0 || keyOf(sorted[i]) != keyOf(sorted[i - 1])) {
            TRY(addVertex(sorted[i]));
            ++last;
        }
        vertexOf[sorted[i]] = last;
    }
    for (BodyFacet& facet : facets)
        for (z32s& corner : facet.corners) corner = vertexOf[corner];
    return 1;
}
