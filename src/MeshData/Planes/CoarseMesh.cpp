#include "MeshData/Planes/CoarseMesh.x.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr z32s reach = 4; // edges from a vertex that is kept to those that aren't

// Calls visit(vertex) for those that share a facet with this one.
template <class Visit>
void forEachNeighbour(z32s vertex, Items<RvoBcdFacet> facets, const VertexFacets& around, Visit&& visit) {
    for (const z32s facet : around.of(vertex))
        for (const auto corner : facetCorners) visit(facets[facet].*corner);
}

// Every vertex that isn't near one that is kept is kept as well.
zResult findSeeds(z64s vertexCount, Items<RvoBcdFacet> fineFacets, const VertexFacets& around,
                  Buffer<z32s>& seeds) {
    Buffer<z32s> near, ring;
    TRY(near.allocate(vertexCount));
    for (z32s seed = 0; seed < vertexCount; ++seed) {
        if (near[seed] != 0 || around.of(seed).count == 0) continue;
        TRY(seeds.append(seed));
        ring.clear();
        TRY(ring.append(seed));
        const z32s mark = z32s(seeds.size());
        near[seed] = mark;
        z64s next = 0;
        zResult status = 1;
        for (z32s step = 0; step < reach; ++step)
            for (const z64s end = ring.size(); next < end; ++next)
                forEachNeighbour(ring[next], fineFacets, around, [&](z32s vertex) {
                    if (near[vertex] == mark) return;
                    near[vertex] = mark;
                    if (status == 1) status = ring.append(vertex);
                });
        TRY(status);
    }
    return 1;
}

// The others go to the nearest of these, edge by edge.
zResult joinToSeeds(z64s vertexCount, Items<RvoBcdFacet> fineFacets, const VertexFacets& around,
                    const Buffer<z32s>& seeds, Buffer<z32s>& vertexOf) {
    Buffer<z32s> ring;
    TRY(vertexOf.allocate(vertexCount));
    std::fill(vertexOf.begin(), vertexOf.end(), -1);
    for (z32s i = 0; i < seeds.size(); ++i) {
        vertexOf[seeds[i]] = i;
        TRY(ring.append(seeds[i]));
    }
    zResult status = 1;
    for (z64s next = 0; next < ring.size(); ++next)
        forEachNeighbour(ring[next], fineFacets, around, [&](z32s vertex) {
            if (vertexOf[vertex] >= 0) return;
            vertexOf[vertex] = vertexOf[ring[next]];
            if (status == 1) status = ring.append(vertex);
        });
    TRY(status);
    return 1;
}

}

zResult CoarseMesh::setUp(Items<zPoint3d32f> fineVertices, Items<RvoBcdFacet> fineFacets,
                          const VertexFacets& around) {
    Buffer<z32s> seeds;
    TRY(findSeeds(fineVertices.count, fineFacets, around, seeds));
    TRY(joinToSeeds(fineVertices.count, fineFacets, around, seeds, vertexOf));

    struct Sum {
        zPoint3d64f position;
        z64s count;
    };
    Buffer<Sum> sums;
    TRY(sums.allocate(seeds.size()));
    for (z64s i = 0; i < fineVertices.count; ++i)
        if (vertexOf[i] >= 0) {
            sums[vertexOf[i]].position += toDouble(fineVertices[i]);
            ++sums[vertexOf[i]].count;
        }
    TRY(vertices.allocate(seeds.size()));
    for (z64s i = 0; i < sums.size(); ++i) vertices[i] = toFloat(1 / z64f(sums[i].count) * sums[i].position);
    return makeFacets(fineFacets);
}

// Where three of the vertices meet, there is a facet.
zResult CoarseMesh::makeFacets(Items<RvoBcdFacet> fineFacets) {
    struct Meeting {
        z32s low, middle, high, source;
        auto corners() const { return std::tie(low, middle, high); }
    };
    Buffer<Meeting> meetings;
    for (z32s i = 0; i < fineFacets.count; ++i) {
        const RvoBcdFacet& f = fineFacets[i];
        if (!isValid(f, z32s(vertexOf.size()))) continue;
        z32s corners[] = {vertexOf[f.a], vertexOf[f.b], vertexOf[f.c]};
        std::sort(std::begin(corners), std::end(corners));
        if (corners[0] != corners[1] && corners[1] != corners[2])
            TRY(meetings.append({corners[0], corners[1], corners[2], i}));
    }
    std::sort(meetings.begin(), meetings.end(), [](const Meeting& a, const Meeting& b) {
        return std::tie(a.low, a.middle, a.high, a.source) < std::tie(b.low, b.middle, b.high, b.source);
    });
    for (z64s i = 0; i < meetings.size(); ++i) {
        if (i > 0 && meetings[i].corners() == meetings[i - 1].corners()) continue;
        const RvoBcdFacet& f = fineFacets[meetings[i].source];
        TRY(facets.append({vertexOf[f.a], vertexOf[f.b], vertexOf[f.c]}));
        TRY(sources.append(meetings[i].source));
    }
    return 1;
}
