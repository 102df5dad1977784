// The facets of a mesh with the noise taken out: normals and middles are means over neighbours that face
// nearly the same way, so edges stay sharp.
#pragma once

#include "MeshData/VertexFacets.x.h"

struct MeshPlane {
    zPoint3d64f centre = {}; // mm
    zPoint3d64f normal = {}; // to the side that the facets face

    z64f above(zPoint3d64f point) const { return dot(normal, point - centre); }
};

class SmoothFacets {
public:
    static constexpr z32f sharp = 0.6f; // 35 degrees: what is turned more lies beyond an edge

    // Borrows the arrays. The queue may be null.
    zResult setUp(RvoJobQueue* queue, Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets);

    // Calls work(facet) for all facets that share a vertex with this one: for itself three times, for those
    // that share an edge twice. Of the very many around the tip of a cone, some have to do.
    template <class Work> void forEachNeighbour(z64s facet, Work&& work) const {
        constexpr z64s many = 500;
        for (const auto corner : facetCorners) {
            const Items<const z32s> all = around.of(facets[facet].*corner);
            const z64s step = all.count / many + 1;
            if (step > 1) work(z32s(facet));
            for (z64s i = 0; i < all.count; i += step) work(all[i]);
        }
    }
    static z32f turnBetween(zPoint3d32f a, zPoint3d32f b) { // radians, for small ones
        const z32f x = a.x - b.x, y = a.y - b.y, z = a.z - b.z;
        return std::sqrt(x * x + y * y + z * z);
    }

    Items<zPoint3d32f> vertices;
    Items<RvoBcdFacet> facets;
    VertexFacets around;
    Buffer<zPoint3d32f> normals, middles;
    Buffer<z32f> areas;
    Buffer<z32f> turns;   // between a facet and that neighbour on its side of all edges that is turned most
    z32f usualTurn = 0;   // their median
    z64f spacing = 0;     // of the vertices, mm
    z64f noise = 0;       // of the vertices along their normals, mm
    bool isNoisy = false; // low steps can't be told from noise; edges aren't kept sharp

private:
    zResult smoothNormals(RvoJobQueue* queue);
    zResult smoothMiddles(RvoJobQueue* queue);
    zResult findNoise(RvoJobQueue* queue);
};
