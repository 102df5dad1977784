// The facets around each vertex, in ascending order, in two plain arrays.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

#include <numeric>

class VertexFacets {
public:
    zResult setUp(Items<RvoBcdFacet> facets, z32s vertexCount) {
        FacetCorners corners;
        TRY(corners.prepare(nullptr, nullptr, facets, vertexCount));
        return setUp(corners);
    }
    zResult setUp(const FacetCorners& corners) {
        TRY(starts_.allocate(corners.vertexCount() + 1));
        z64s* const ends = starts_.data() + 1;
        Buffer<z64s> bands; // where their facets start
        TRY(bands.allocate(corners.bands() + 1));
        TRY(corners.run([&](z64s begin, z64s end, auto&& eachCorner) {
            eachCorner([&](z64s vertex, z64s) { ++ends[vertex]; });
            z64s sum = 0;
            for (z64s i = begin; i < end; ++i) sum += std::exchange(ends[i], sum);
            bands[corners.bandOf(begin) + 1] = sum;
        }));
        std::partial_sum(bands.begin(), bands.end(), bands.begin());
        TRY(facets_.allocate(bands[corners.bands()]));
        return corners.run([&](z64s begin, z64s end, auto&& eachCorner) {
            for (z64s i = begin; i < end; ++i) ends[i] += bands[corners.bandOf(begin)];
            eachCorner([&](z64s vertex, z64s facet) { facets_[ends[vertex]++] = z32s(facet); });
        });
    }
    Items<const z32s> of(z32s vertex) const {
        return {facets_.data() + starts_[vertex], starts_[vertex + 1] - starts_[vertex]};
    }
    // Facets that have both vertices are among those of either one. This takes the one with fewer: there may
    // be very many around the tip of a cone.
    Items<const z32s> ofEither(z32s a, z32s b) const {
        const Items<const z32s> ofA = of(a), ofB = of(b);
        return ofA.count <= ofB.count ? ofA : ofB;
    }
    // Whether one before it has the same corners, in the same order. Models may hold a body twice.
    bool isRepeated(Items<RvoBcdFacet> facets, z32s facet) const {
        const auto [a, b, c] = facets[facet];
        for (const z32s other : ofEither(a, b)) {
            const RvoBcdFacet& g = facets[other];
            if (other < facet && ((g.a == a && g.b == b && g.c == c) || (g.b == a && g.c == b && g.a == c) ||
                                  (g.c == a && g.a == b && g.b == c)))
                return true;
        }
        return false;
    }

    z64s size() const { return facets_.size(); } // of all vertices together

private:
    Buffer<z64s> starts_; // of each vertex, in facets_
    Buffer<z32s> facets_;
};
