#include "MeshData/Selection/SurfaceFill.x.h"

#include <algorithm>

zResult SurfaceFill::setUp(Items<RvoBcdFacet> facets, z32s vertexCount) {
    facets_ = facets;
    next_ = 0;
    waiting_.clear();
    TRY(uses_.setUp(facets, vertexCount));
    TRY(states_.allocate(vertexCount));
    TRY(vertexSurfaces_.allocate(vertexCount));
    TRY(surfaces_.allocate(facets.count));
    TRY(waiting_.reserve(vertexCount));
    for (z32s& surface : surfaces_) surface = none;
    return 1;
}

zResult SurfaceFill::add(z64s facet, z32s surface, bool isBarrier) {
    surfaces_[facet] = surface;
    for (const auto corner : facetCorners) {
        const z32s vertex = facets_[facet].*corner;
        if (!isBarrier && states_[vertex] != reached) TRY(waiting_.append(vertex));
        states_[vertex] = isBarrier ? barrier : reached;
        vertexSurfaces_[vertex] = surface;
    }
    return 1;
}

zResult SurfaceFill::spread() {
    for (; next_ < waiting_.size(); ++next_) {
        const z32s vertex = waiting_[next_];
        if (states_[vertex] != reached) continue;
        for (const z32s facet : uses_.of(vertex)) {
            if (surfaces_[facet] != none) continue;
            surfaces_[facet] = vertexSurfaces_[vertex];
            for (const auto corner : facetCorners) {
                const z32s next = facets_[facet].*corner;
                if (states_[next] != open) continue;
                states_[next] = reached;
                vertexSurfaces_[next] = vertexSurfaces_[vertex];
                TRY(waiting_.append(next));
            }
        }
    }
    return 1;
}

zResult SurfaceFill::isOnRim(z32s vertex, Buffer<z32s>& near, bool& onRim) const {
    near.clear();
    for (const z32s facet : uses_.of(vertex))
        for (const auto corner : facetCorners)
            if (const z32s other = facets_[facet].*corner; other != vertex) TRY(near.append(other));
    std::sort(near.begin(), near.end());
    onRim = false;
    for (z64s i = 0; i < near.size() && !onRim; ++i)
        onRim = (i == 0 || near[i - 1] != near[i]) && (i + 1 == near.size() || near[i + 1] != near[i]);
    return 1;
}
