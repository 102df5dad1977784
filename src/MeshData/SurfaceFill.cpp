#include "MeshData/SurfaceFill.x.h"

#include <algorithm>

zResult SurfaceFill::setUp(Items<RvoBcdFacet> facets, z32s vertexCount) {
    facets_ = facets;
    next_ = 0;
    waiting_.clear();
    TRY(firstUses_.allocate(vertexCount + 1));
    TRY(states_.allocate(vertexCount));
    TRY(vertexSurfaces_.allocate(vertexCount));
    TRY(surfaces_.allocate(facets.count));
    TRY(waiting_.reserve(vertexCount));
    for (z32s& surface : surfaces_) surface = none;
    for (z64s i = 0; i < facets.count; ++i)
        if (exists(i))
            for (const auto corner : facetCorners) ++firstUses_[facets[i].*corner + 1];
    for (z64s i = 0; i < vertexCount; ++i) firstUses_[i + 1] += firstUses_[i];
    TRY(uses_.allocate(firstUses_[vertexCount]));
    for (z64s i = facets.count; i-- > 0;) // from behind: the starts move down into place
        if (exists(i))
            for (const auto corner : facetCorners) uses_[--firstUses_[facets[i].*corner + 1]] = z32s(i);
    for (z64s i = 0; i < vertexCount; ++i) firstUses_[i] = firstUses_[i + 1];
    firstUses_[vertexCount] = uses_.size();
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
        for (z64s use = firstUses_[vertex]; use < firstUses_[vertex + 1]; ++use) {
            const z32s facet = uses_[use];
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

zResult SurfaceFill::isOnRim(z32s vertex, Buffer<z32s>& near, bool* onRim) const {
    near.clear();
    for (z64s use = firstUses_[vertex]; use < firstUses_[vertex + 1]; ++use)
        for (const auto corner : facetCorners)
            if (const z32s other = facets_[uses_[use]].*corner; other != vertex) TRY(near.append(other));
    std::sort(near.begin(), near.end());
    *onRim = false;
    for (z64s i = 0; i < near.size() && !*onRim; ++i)
        *onRim = (i == 0 || near[i - 1] != near[i]) && (i + 1 == near.size() || near[i + 1] != near[i]);
    return 1;
}
