// The parts of a mesh that hang together by their vertices, as a forest whose roots stand for the parts.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

// A scan whose facets have their corners in common: there, points have neighbours.
inline bool isJoined(RvoGeomBcd* mesh) { return verticesOf(mesh).count < 2 * facetsOf(mesh).count; }

// Takes a facet out. RvoGeomBcd_Cleanup drops what has no area.
inline void remove(RvoBcdFacet& facet) { facet.b = facet.c = facet.a; }

class MeshParts {
public:
    zResult setUp(z32s vertexCount) {
        TRY(parents_.allocate(vertexCount));
        for (z32s i = 0; i < vertexCount; ++i) parents_[i] = i;
        return sizes_.allocate(vertexCount);
    }
    zResult setUp(z32s vertexCount, Items<RvoBcdFacet> facets) { // with all facets joined
        TRY(setUp(vertexCount));
        for (const RvoBcdFacet& facet : facets)
            if (isValid(facet, vertexCount)) join(facet);
        return 1;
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
    // What has fewer vertices is isolated.
    z32s leastSize() const {
        const z32s largest = sizes_.empty() ? 0 : *std::max_element(sizes_.begin(), sizes_.end());
        return z32s(std::round(0.02 * largest));
    }

private:
    Buffer<z32s> parents_, sizes_;
};

// What faces the viewer and what faces away, each by itself: both meet in the corners on the outline.
enum class ViewSide : z8u { None, Upper, Lower };

class SideParts {
public:
    zResult setUp(z32s vertexCount) {
        vertexCount_ = vertexCount;
        return vertexCount < 0x40000000 ? parts_.setUp(2 * vertexCount) : zFailure_BadArgument;
    }
    void join(const RvoBcdFacet& facet, ViewSide side) {
        const z32s first = firstOf(side);
        parts_.join({facet.a + first, facet.b + first, facet.c + first});
    }
    void count() { parts_.count(); }
    z32s rootOf(const RvoBcdFacet& facet, ViewSide side) { return parts_.rootOf(facet.a + firstOf(side)); }
    z32s sizeOf(z32s root) const { return parts_.sizeOf(root); }
    z32s largest(ViewSide side) const { // root
        z32s best = firstOf(side);
        for (z32s i = best; i < firstOf(side) + vertexCount_; ++i)
            if (sizeOf(i) > sizeOf(best)) best = i;
        return best;
    }

private:
    z32s firstOf(ViewSide side) const { return side == ViewSide::Upper ? 0 : vertexCount_; }

    MeshParts parts_;
    z32s vertexCount_ = 0;
};
