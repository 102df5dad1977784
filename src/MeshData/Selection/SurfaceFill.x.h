// Fills the inside of borders on a mesh: from the reached vertices over all facets that use one of them, but
// never on from a barrier.
#pragma once

#include "MeshData/VertexFacets.x.h"

class SurfaceFill {
public:
    static constexpr z32s none = -1;

    zResult setUp(Items<RvoBcdFacet> facets, z32s vertexCount);

    bool exists(z64s facet) const {
        return facet >= 0 && facet < facets_.count && isValid(facets_[facet], z32s(states_.size()));
    }
    // Takes a facet for a surface. Its corners are barriers, or open to the inside. The last surface has
    // them.
    zResult add(z64s facet, z32s surface, bool isBarrier);
    zResult spread();

    z32s surfaceOf(z64s facet) const { return surfaces_[facet]; }
    bool isOpen(z32s vertex) const { return states_[vertex] == open; }
    // Whether an edge of the vertex has one facet only. `near` is scratch memory.
    zResult isOnRim(z32s vertex, Buffer<z32s>& near, bool& onRim) const;
    z64s useCount(z32s vertex) const { return uses_.of(vertex).count; }

private:
    enum State : z8u { open, reached, barrier };

    Items<RvoBcdFacet> facets_;
    VertexFacets uses_;
    Buffer<z8u> states_;
    Buffer<z32s> vertexSurfaces_, surfaces_;
    Buffer<z32s> waiting_; // reached vertices whose facets haven't been looked at
    z64s next_ = 0;
};

// The facets of the surface that an item describes; nothing when the description can't be used.
zResult findSurface(RvoGeomBcd* mesh, RvoElementItem* item, Buffer<bool>& isInside);
// The same by its place alone, with all single facets at its border. Keeps the paint that the item was made
// of, as long as the mesh has it.
zResult findPainted(RvoGeomBcd* mesh, RvoElementItem* item, Buffer<bool>& isPainted);
