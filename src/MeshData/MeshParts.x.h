// The parts of a mesh that hang together by their vertices, as a forest whose roots stand for the parts.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

// Takes a facet out. RvoGeomBcd_Cleanup drops what has no area.
inline void remove(RvoBcdFacet& facet) { facet.b = facet.c = facet.a; }

class MeshParts {
public:
    zResult setUp(z32s vertexCount) {
        TRY(parents_.allocate(vertexCount));
        for (z32s i = 0; i < vertexCount; ++i) parents_[i] = i;
        return sizes_.allocate(vertexCount);
    }
    void join(const RvoBcdFacet& facet) {
        const z32s root = std::min({rootOf(facet.a), rootOf(facet.b), rootOf(facet.c)});
        for (const auto corner : facetCorners) parents_[rootOf(facet.*corner)] = root;
    }
    void count() { // the vertices of each part, once all facets have joined
        for (z32s i = 0; i < z32s(parents_.size()); ++i) ++sizes_[rootOf(i)];
    }
    z32s rootOf(z32s vertex) {
        while (parents_[vertex] != vertex) vertex = parents_[vertex] = parents_[parents_[vertex]];
        return vertex;
    }
    z32s sizeOf(z32s root) const { return sizes_[root]; } // 0 for what isn't a root

private:
    Buffer<z32s> parents_, sizes_;
};
