// Joining vertices: each has a representative with a lower number, or is its own. Following them leads to the
// root, which stands for all vertices that were joined.
#include "MeshData/RvoGeomBcdReduce.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"

namespace {

class Joiner {
public:
    explicit Joiner(Items<zPoint3d32f> vertices) : vertices_(vertices) {}
    zResult start() {
        TRY(representatives_.allocate(vertices_.count));
        for (z32s i = 0; i < representatives_.size(); ++i) representatives_[i] = i;
        return 1;
    }

    z32s root(z32s vertex) {
        while (representatives_[vertex] != vertex) // halves the way for the next call
            vertex = representatives_[vertex] = representatives_[representatives_[vertex]];
        return vertex;
    }
    RvoBcdFacet roots(const RvoBcdFacet& f) { return {root(f.a), root(f.b), root(f.c)}; }

    // Moves the roots to their mean. The facet loses its area.
    template <class... Root> void join(RvoBcdFacet& facet, Root... roots) {
        const z32s lowest = std::min({roots...});
        const zPoint3d32f mean = toFloat(1.0 / sizeof...(roots) * (toDouble(vertices_[roots]) + ...));
        ((vertices_[roots] = mean, representatives_[roots] = lowest), ...);
        facet = {lowest, lowest, lowest};
    }

    // The lengths of the facet's edges.
    struct Edges {
        z32f ab, ac, bc;
    };
    Edges edges(const RvoBcdFacet& f) const {
        const zPoint3d32f a = vertices_[f.a], b = vertices_[f.b], c = vertices_[f.c];
        return {lengthBetween(a, b), lengthBetween(a, c), lengthBetween(b, c)};
    }

private:
    Items<zPoint3d32f> vertices_;
    Buffer<z32s> representatives_;
};

// Facets without an area count too.
bool hasVertices(const RvoBcdFacet& f, z64s vertexCount) {
    return std::min({f.a, f.b, f.c}) >= 0 && std::max({f.a, f.b, f.c}) < vertexCount;
}

void toRoots(Joiner& joiner, Items<RvoBcdFacet> facets, z64s vertexCount) {
    for (RvoBcdFacet& f : facets)
        if (hasVertices(f, vertexCount)) f = joiner.roots(f);
}

// Joins the ends of the shortest edge, or all corners when all edges are short.
void collapseShort(Joiner& joiner, RvoBcdFacet& facet, z64f distance, z32s firstNew) {
    const auto [a, b, c] = facet;
    const auto [ab, ac, bc] = joiner.edges(facet);
    const bool newA = a >= firstNew, newB = b >= firstNew, newC = c >= firstNew;
    const auto isShort = [&](z32f edge) { return distance > edge; };
    if (isShort(ab) && isShort(ac) && isShort(bc) && newA && newB && newC)
        joiner.join(facet, a, b, c);
    else if (isShort(ab) && ab <= ac && ab <= bc && (newA || newB))
        joiner.join(facet, a, b);
    else if (isShort(ac) && ac <= bc && ac <= ab && (newA || newC))
        joiner.join(facet, a, c);
    else if (isShort(bc) && bc <= ac && bc <= ab && (newB || newC))
        joiner.join(facet, b, c);
}

// Joins all corners of a tiny triangle, the short edge of a needle, and the corner that lies nearly on the
// opposite edge with the nearer end of that edge.
void collapseSharp(Joiner& joiner, RvoBcdFacet& facet, z32f meanEdge) {
    const z32f tiny = meanEdge / 5, longEdge = meanEdge * 4, slack = tiny / 4;
    const auto [a, b, c] = facet;
    const auto [ab, ac, bc] = joiner.edges(facet);
    if (ab <= tiny && ac <= tiny && bc <= tiny)
        joiner.join(facet, a, b, c);
    else if (ab <= tiny && ac >= longEdge && bc >= longEdge)
        joiner.join(facet, a, b);
    else if (ac <= tiny && bc >= longEdge && ab >= longEdge)
        joiner.join(facet, a, c);
    else if (bc <= tiny && ac >= longEdge && ab >= longEdge)
        joiner.join(facet, b, c);
    else if (ab > ac + bc - slack)
        ac > bc ? joiner.join(facet, b, c) : joiner.join(facet, a, c);
    else if (ac > bc + ab - slack)
        bc > ab ? joiner.join(facet, a, b) : joiner.join(facet, b, c);
    else if (bc > ab + ac - slack)
        ab > ac ? joiner.join(facet, a, c) : joiner.join(facet, a, b);
}

// Calls collapse(facet) for the facets that still have three corners.
template <class Collapse>
void eachFacet(Joiner& joiner, Items<RvoBcdFacet> facets, z64s vertexCount, Collapse&& collapse) {
    for (RvoBcdFacet& f : facets) {
        if (!isValid(f, z32s(vertexCount))) continue;
        f = joiner.roots(f);
        if (isValid(f, z32s(vertexCount))) collapse(f);
    }
    toRoots(joiner, facets, vertexCount);
}

}

zResult RvoGeomBcd_UpdateEdgeLengths(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    z64f sum = 0;
    z64s count = 0;
    z32f longest = 0;
    for (const RvoBcdFacet f : facetsOf(mesh)) {
        if (!hasVertices(f, vertices.count)) continue;
        const zPoint3d32f a = vertices[f.a], b = vertices[f.b], c = vertices[f.c];
        const z32f ab = lengthBetween(a, b), ac = lengthBetween(a, c), bc = lengthBetween(b, c);
        sum += z64f(ab) + ac + bc;
        longest = std::max({longest, ab, ac, bc});
        count += 3;
    }
    mesh->MaxEdgeLength = longest;
    mesh->MeanEdgeLength = count > 0 ? sum / z64f(count) : 0;
    return 1;
}

zResult RvoGeomBcd_DeleteSharpTriangle(RvoGeomBcd* mesh, z64f distance) {
    CHECK(mesh);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    Joiner joiner(vertices);
    TRY(joiner.start());
    for (z32s pass = 0; pass < 2; ++pass)
        eachFacet(joiner, facetsOf(mesh), vertices.count,
                  [&](RvoBcdFacet& f) { collapseShort(joiner, f, distance, mesh->VertexOffset); });
    return 1;
}

zResult RvoGeomBcd_RemoveSharpTriangles(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_UpdateEdgeLengths(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    Joiner joiner(vertices);
    TRY(joiner.start());
    eachFacet(joiner, facetsOf(mesh), vertices.count,
              [&](RvoBcdFacet& f) { collapseSharp(joiner, f, z32f(mesh->MeanEdgeLength)); });
    mesh->VertexNormalState = mesh->FacetNormalState = 0;
    Buffer<z32s> kept; // only joined vertices go
    TRY(kept.allocate(vertices.count));
    for (z32s i = 0; i < kept.size(); ++i) kept[i] = joiner.root(i) == i;
    return cleanUp(mesh, kept);
}

zResult RvoGeomBcd_ReduceSurface(RvoGeomBcd*, z64f) { return 1; }
