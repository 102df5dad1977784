// Joining vertices: each has a representative with a lower number, or is its own. Following them leads to the
// root, which stands for all vertices that were joined.
//
// Joining moves vertices. Along a face nothing is lost, but across it edges and thin parts would go. So each
// root knows the faces around it, and how far it has moved across them. No facet around it may turn over.
#include "MeshData/Repair/RvoGeomBcdReduce.h"

#include "MeshData/Planes/ModelFaces.x.h"
#include "MeshData/Planes/SmoothFacets.x.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"

namespace {

// The facets around a vertex: the sum of their areas times the squares of their normals' parts.
struct Faces {
    z32f xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0, area = 0;
    z32f moved = 0; // how far the vertex has moved across them

    void add(zPoint3d64f normal) { // twice as long as the facet's area
        const z64f twice = lengthOf(normal);
        if (!(twice > 0)) return;
        const zPoint3d64f n = 1 / std::sqrt(twice) * normal;
        *this += {z32f(n.x * n.x), z32f(n.x * n.y), z32f(n.x * n.z), z32f(n.y * n.y),
                  z32f(n.y * n.z), z32f(n.z * n.z), z32f(twice)};
    }
    void operator+=(const Faces& other) {
        xx += other.xx, xy += other.xy, xz += other.xz;
        yy += other.yy, yz += other.yz, zz += other.zz;
        area += other.area;
        moved = std::max(moved, other.moved);
    }
    // What `moved` becomes; too much when the way doesn't lead along the faces.
    z32f after(zPoint3d64f way) const {
        constexpr z64f steepest = 0.25; // of the way
        const z64f square = xx * way.x * way.x + yy * way.y * way.y + zz * way.z * way.z +
                            2 * (xy * way.x * way.y + xz * way.x * way.z + yz * way.y * way.z);
        const z64f across = std::sqrt(std::max(area > 0 ? square / area : 0, 0.0));
        return across > steepest * lengthOf(way) ? std::numeric_limits<z32f>::max() : moved + z32f(across);
    }
};

class Joiner {
public:
    Joiner(Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets) : vertices_(vertices), facets_(facets) {}
    // `farthest`: how far roots may move across the faces around them.
    zResult start(z64f farthest) {
        farthest_ = farthest;
        TRY(representatives_.allocate(vertices_.count));
        for (z32s i = 0; i < representatives_.size(); ++i) representatives_[i] = i;
        if (facets_.count > std::numeric_limits<z32s>::max() / 3) return zFailure_NoMemory;
        TRY(next_.allocate(3 * facets_.count));
        TRY(around_.allocate(vertices_.count));
        std::fill(around_.begin(), around_.end(), CornerList{});
        TRY(faces_.allocate(vertices_.count));
        std::fill(faces_.begin(), faces_.end(), Faces{});
        for (z32s i = 0; i < facets_.count; ++i) {
            const RvoBcdFacet& f = facets_[i];
            if (!isValid(f, z32s(vertices_.count))) continue;
            const zPoint3d64f a = toDouble(vertices_[f.a]);
            const zPoint3d64f normal = cross(toDouble(vertices_[f.b]) - a, toDouble(vertices_[f.c]) - a);
            for (z32s corner = 0; corner < 3; ++corner) {
                const z32s vertex = f.*facetCorners[corner], place = 3 * i + corner;
                faces_[vertex].add(normal);
                next_[place] = none;
                append(around_[vertex], {place, place, 1});
            }
        }
        return 1;
    }

    z32s root(z32s vertex) {
        while (representatives_[vertex] != vertex) // halves the way for the next call
            vertex = representatives_[vertex] = representatives_[representatives_[vertex]];
        return vertex;
    }
    RvoBcdFacet roots(const RvoBcdFacet& f) { return {root(f.a), root(f.b), root(f.c)}; }

    // Moves the roots to their mean, or to the one of them that has to stay. The facet loses its area.
    template <class... Root> void join(RvoBcdFacet& facet, Root... roots) {
        const z32s lowest = std::min({roots...});
        constexpr z32s mostFacets = 200; // the hub of a large cap has thousands, which would take for ever
        if ((around_[roots].count + ...) > mostFacets) return;
        const zPoint3d32f mean = toFloat(1.0 / sizeof...(roots) * (toDouble(vertices_[roots]) + ...));
        for (const zPoint3d32f place : {mean, vertices_[roots]...}) {
            const auto after = [&](z32s root) {
                return faces_[root].after(toDouble(place) - toDouble(vertices_[root]));
            };
            const z32f moved = std::max({after(roots)...});
            if (moved > farthest_ || turnsOver({roots...}, toDouble(place))) continue;
            Faces joined;
            ((joined += faces_[roots]), ...);
            joined.moved = moved;
            faces_[lowest] = joined;
            ((vertices_[roots] = place, representatives_[roots] = lowest), ...);
            ((roots != lowest ? append(around_[lowest], around_[roots]) : void()), ...);
            facet = {lowest, lowest, lowest};
            return;
        }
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
    using Roots = std::initializer_list<z32s>;

    // The corners of facets, 3 * facet + corner, that lie at a root.
    static constexpr z32s none = -1;
    struct CornerList {
        z32s first = none, last = none, count = 0;
    };
    void append(CornerList& list, const CornerList& other) {
        if (other.count == 0) return;
        (list.count > 0 ? next_[list.last] : list.first) = other.first;
        list.last = other.last;
        list.count += other.count;
    }
    // Calls use(facet) for those around a root, with roots as corners. Those that have gone leave the list.
    template <class Use> void eachAround(z32s root, Use&& use) {
        CornerList& list = around_[root];
        const CornerList before = std::exchange(list, {});
        for (z32s place = before.first; place != none;) {
            const z32s next = next_[place];
            const RvoBcdFacet f = roots(facets_[place / 3]);
            if (isValid(f, z32s(vertices_.count))) {
                use(f);
                next_[place] = none;
                append(list, {place, place, 1});
            }
            place = next;
        }
    }
    // Whether a facet around them would face the other way, were they at this place.
    bool turnsOver(Roots roots, zPoint3d64f place) {
        bool isTurned = false;
        const auto isMoved = [&](z32s vertex) { return std::ranges::find(roots, vertex) != roots.end(); };
        for (const z32s root : roots)
            eachAround(root, [&](const RvoBcdFacet& f) {
                if (isMoved(f.a) + isMoved(f.b) + isMoved(f.c) > 1) return; // it goes
                const auto normal = [&](auto&& at) { return cross(at(f.b) - at(f.a), at(f.c) - at(f.a)); };
                const auto before = [&](z32s vertex) { return toDouble(vertices_[vertex]); };
                const auto after = [&](z32s vertex) { return isMoved(vertex) ? place : before(vertex); };
                isTurned |= dot(normal(before), normal(after)) < 0;
            });
        return isTurned;
    }

    Items<zPoint3d32f> vertices_;
    Items<RvoBcdFacet> facets_;
    Buffer<z32s> representatives_;
    Buffer<CornerList> around_;
    Buffer<z32s> next_; // in the list of a corner
    Buffer<Faces> faces_;
    z64f farthest_ = 0;
};

constexpr z64f mostAcross = 0.02; // of a facet's size

// The side of a square as large as a facet, on the average. Of a long thin one, as models have them along
// rods and bores, only its width counts.
z64f meanSize(Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets) {
    z64f sum = 0, count = 0;
    for (const RvoBcdFacet& f : facets) {
        if (!isValid(f, z32s(vertices.count))) continue;
        const zPoint3d64f a = toDouble(vertices[f.a]), b = toDouble(vertices[f.b]),
                          c = toDouble(vertices[f.c]);
        const z64f area = lengthOf(cross(b - a, c - a)) / 2,
                   longest = std::max({lengthOf(b - a), lengthOf(c - b), lengthOf(a - c)});
        if (longest > 0) sum += std::min(std::sqrt(area), 2 * area / longest);
        count += 1;
    }
    return count > 0 ? sum / count : 0;
}

// Noise moves the vertices of scans across the faces as well: then joining may do so too.
zResult findFarthest(RvoGeomBcd* mesh, z64f& farthest) {
    constexpr z64f mostNoise = 0.2; // of a facet's size. What is rougher is a shape
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    ModelFaces model;
    SmoothFacets scan;
    Buffer<z8u> leftOut;
    TRY(leftOut.allocate(facets.count));
    TRY(model.find(vertices, facets, leftOut));
    if (model.faces.empty()) TRY(scan.setUp(mesh->JobQueue, vertices, facets));
    const z64f size = meanSize(vertices, facets), noise = std::min(scan.noise, mostNoise * size);
    farthest = mostAcross * size + 2 * noise;
    return 1;
}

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
    constexpr z64f mostFacets =
        5; // side by side: longer distances are for flat faces, and not to cut off shapes
    const z64f size = std::min(distance, mostFacets * meanSize(vertices, facetsOf(mesh)));
    Joiner joiner(vertices, facetsOf(mesh));
    TRY(joiner.start(mostAcross * size));
    for (z32s pass = 0; pass < 2; ++pass)
        eachFacet(joiner, facetsOf(mesh), vertices.count,
                  [&](RvoBcdFacet& f) { collapseShort(joiner, f, distance, mesh->VertexOffset); });
    return 1;
}

zResult RvoGeomBcd_RemoveSharpTriangles(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_UpdateEdgeLengths(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    z64f farthest = 0;
    TRY(findFarthest(mesh, farthest));
    Joiner joiner(vertices, facetsOf(mesh));
    TRY(joiner.start(farthest));
    eachFacet(joiner, facetsOf(mesh), vertices.count,
              [&](RvoBcdFacet& f) { collapseSharp(joiner, f, z32f(mesh->MeanEdgeLength)); });
    mesh->VertexNormalState = mesh->FacetNormalState = 0;
    Buffer<z32s> kept; // only joined vertices go
    TRY(kept.allocate(vertices.count));
    for (z32s i = 0; i < kept.size(); ++i) kept[i] = joiner.root(i) == i;
    return cleanUp(mesh, kept);
}

zResult RvoGeomBcd_ReduceSurface(RvoGeomBcd*, z64f) { return 1; }
