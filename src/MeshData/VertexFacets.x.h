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
        const auto each = [&](auto&& use) {
            return corners.run([&](z64s, z64s, auto&& eachCorner) { eachCorner(use); });
        };
        TRY(starts_.allocate(corners.vertexCount() + 2));
        TRY(each([&](z64s vertex, z64s) { ++starts_[vertex + 2]; }));
        std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
        TRY(facets_.allocate(starts_[corners.vertexCount() + 1]));
        return each([&](z64s vertex, z64s facet) { // moves the starts down into place
            facets_[starts_[vertex + 1]++] = z32s(facet);
        });
    }
    Items<const z32s> of(z32s vertex) const {
        return {facets_.data() + starts_[vertex], starts_[vertex + 1] - starts_[vertex]};
    }

    z64s size() const { return facets_.size(); } // of all vertices together

private:
    Buffer<z64s> starts_; // of each vertex, in facets_
    Buffer<z32s> facets_;
};
