// The facets around each vertex, in ascending order, in two plain arrays.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

class VertexFacets {
public:
    zResult setUp(Items<RvoBcdFacet> facets, z32s vertexCount) {
        TRY(starts_.allocate(z64s(vertexCount) + 2));
        for (const RvoBcdFacet& facet : facets)
            if (isValid(facet, vertexCount))
                for (const auto corner : facetCorners) ++starts_[z64s(facet.*corner) + 2];
        for (z64s i = 1; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
        TRY(facets_.allocate(starts_[z64s(vertexCount) + 1]));
        for (z64s i = 0; i < facets.count; ++i) // moves the starts down into place
            if (isValid(facets[i], vertexCount))
                for (const auto corner : facetCorners)
                    facets_[starts_[z64s(facets[i].*corner) + 1]++] = z32s(i);
        return 1;
    }
    Items<const z32s> of(z32s vertex) const {
        return {facets_.data() + starts_[vertex], starts_[vertex + 1] - starts_[vertex]};
    }

    z64s size() const { return facets_.size(); } // of all vertices together

private:
    Buffer<z64s> starts_; // of each vertex, in facets_
    Buffer<z32s> facets_;
};
