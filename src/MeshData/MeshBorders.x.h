// Where a mesh ends: around holes, and along its outlines.
#pragma once

#include "MeshData/VertexFacets.x.h"

// A closed border. Seen from outside the surface, its vertices run so that the surface lies on their right,
// and a facet that fills the border has them in this order.
struct MeshBorder {
    z64s begin = 0, count = 0; // in MeshBorders::vertices
    z64f turn = 0; // how far the surface's edge turns: 360 degrees along a flat outline, -360 around
                   // a flat hole, 0 at the end of a tube
    bool isOutline() const { return turn > 181; }
};

class MeshBorders {
public:
    // Where more than two facets meet at an edge, borders end, and aren't listed.
    zResult find(RvoJobQueue* queue, Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets);
    // Removes facets that hang on the surface or float beside it: no edge joins them to just one other facet.
    // Says how many went. Meshes that mostly consist of them aren't joined, and stay.
    z64s removeLooseFacets();

    bool hasEdge(z32s from, z32s to) const { return facetsAt(from, to) > 0; }

    Buffer<MeshBorder> borders; // the longest first
    Buffer<z32s> vertices;      // of all borders
    Buffer<z32f> angles;        // degrees that the surface takes up around each of them

private:
    // Edges are numbered 3 * facet + the corner that they start at.
    enum : z32s { open = -1, crowded = -2 };
    static z32s cornerOf(const RvoBcdFacet& facet, z32s corner) { return facet.*facetCorners[corner % 3]; }
    z32s facetsAt(z32s from, z32s to) const;
    z32s neighbour(z32s facet, z32s from, z32s to) const;
    z64f angleBetween(z32s at, z32s a, z32s b) const;
    z64f angleAt(z32s facet, z32s vertex) const;
    zResult follow(z32s first);
    zResult split();
    zResult add(z64s begin);

    Items<zPoint3d32f> points_;
    Items<RvoBcdFacet> facets_;
    VertexFacets uses_;
    Buffer<z32s> neighbours_; // of each edge: the same edge of the other facet
    Buffer<bool> isSeen_;
    struct Visit {
        z32s vertex;
        z64f angle; // that the surface takes up
    };
    Buffer<Visit> walk_, way_; // as found, and without the borders that were split off
    Buffer<z64s> places_;      // of each vertex in way_, plus one
};
