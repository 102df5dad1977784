#include "MeshData/Matching/SurfaceIndex.x.h"

#include "MeshData/RvoGeomBcd.x.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z32s mostInLeaf = 4;
constexpr z32s deepest = 64;

zPoint3d64f nearestOnEdge(zPoint3d64f p, zPoint3d64f a, zPoint3d64f b) {
    const zPoint3d64f edge = b - a;
    const z64f length = dot(edge, edge);
    return a + (length > 0 ? std::clamp(dot(p - a, edge) / length, 0.0, 1.0) : 0) * edge;
}

// The foot of p when it lies on the triangle, else the nearest point of the edges that it is beyond.
zPoint3d64f nearestOnTriangle(zPoint3d64f p, zPoint3d64f a, zPoint3d64f b, zPoint3d64f c,
                              zPoint3d64f normal) {
    const zPoint3d64f foot = p - dot(p - a, normal) * normal;
    zPoint3d64f best = foot;
    z64f least = -1;
    for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
        if (dot(cross(to - from, foot - from), normal) >= 0) continue;
        const zPoint3d64f on = nearestOnEdge(p, from, to);
        const z64f distance = dot(on - p, on - p);
        if (least < 0 || distance < least) least = distance, best = on;
    }
    return best;
}

z64f distanceToBox(zPoint3d64f p, zPoint3d32f low, zPoint3d32f high) { // squared
    const z64f x = std::max({low.x - p.x, p.x - high.x, 0.0}), y = std::max({low.y - p.y, p.y - high.y, 0.0}),
               z = std::max({low.z - p.z, p.z - high.z, 0.0});
    return x * x + y * y + z * z;
}

}

void SurfaceIndex::measure(Node& node, z32s first, z32s count) const {
    node = {triangles_[first].a, triangles_[first].a, first, count};
    for (z32s i = first; i < first + count; ++i)
        for (const zPoint3d32f& p : {triangles_[i].a, triangles_[i].b, triangles_[i].c}) {
            node.low = {std::min(node.low.x, p.x), std::min(node.low.y, p.y), std::min(node.low.z, p.z)};
            node.high = {std::max(node.high.x, p.x), std::max(node.high.y, p.y), std::max(node.high.z, p.z)};
        }
}

zResult SurfaceIndex::build(RvoGeomBcd* mesh) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    triangles_.clear();
    nodes_.clear();
    TRY(triangles_.reserve(facets.count));
    for (z64s i = 0; i < facets.count; ++i) {
        if (!isValid(facets[i], z32s(vertices.count))) continue;
        const zPoint3d32f a = vertices[facets[i].a], b = vertices[facets[i].b], c = vertices[facets[i].c];
        const zPoint3d64f area = cross(toDouble(b) - toDouble(a), toDouble(c) - toDouble(a));
        if (const z64f length = lengthOf(area); length > 0)
            TRY(triangles_.append({a, b, c, toFloat(1 / length * area), z32s(i)}));
    }
    if (triangles_.empty()) return 1;

    // Level by level: each box is cut in two halves of as many triangles, across its longest side.
    TRY(nodes_.reserve(triangles_.size()));
    TRY(nodes_.resize(1));
    measure(nodes_[0], 0, z32s(triangles_.size()));
    for (z64s level = 0, end = 1; level < end; level = std::exchange(end, nodes_.size())) {
        for (z64s i = level; i < end; ++i) {
            if (nodes_[i].count <= mostInLeaf) continue;
            const z32s below = z32s(nodes_.size()), half = nodes_[i].count / 2;
            TRY(nodes_.resize(below + 2));
            nodes_[below].first = nodes_[i].first;
            nodes_[below].count = half;
            nodes_[below + 1].first = nodes_[i].first + half;
            nodes_[below + 1].count = nodes_[i].count - half;
        }
        z64s next = end; // the halves lie in the order of their boxes
        Buffer<z64s> halves;
        TRY(halves.allocate(end - level));
        for (z64s i = level; i < end; ++i)
            if (nodes_[i].count > mostInLeaf) halves[i - level] = std::exchange(next, next + 2);
        TRY(runInBands(mesh->JobQueue, end - level, [&](z64s i) {
            if (halves[i] > 0) divide(nodes_[level + i], z32s(halves[i]));
        }));
    }
    return 1;
}

void SurfaceIndex::divide(Node& node, z32s halves) {
    const zPoint3d32f size = {node.high.x - node.low.x, node.high.y - node.low.y, node.high.z - node.low.z};
    const auto axis = size.x >= size.y && size.x >= size.z ? &zPoint3d32f::x
                      : size.y >= size.z                   ? &zPoint3d32f::y
                                                           : &zPoint3d32f::z;
    Triangle* const first = triangles_.data() + node.first;
    std::nth_element(
        first, first + node.count / 2, first + node.count, [=](const Triangle& p, const Triangle& q) {
            const z32f a = p.a.*axis + p.b.*axis + p.c.*axis, b = q.a.*axis + q.b.*axis + q.c.*axis;
            return a != b ? a < b : p.facet < q.facet;
        });
    for (const z32s half : {halves, halves + 1})
        measure(nodes_[half], nodes_[half].first, nodes_[half].count);
    node.first = halves;
    node.count = 0;
}

bool SurfaceIndex::find(zPoint3d64f p, zPoint3d64f normal, z64f limit, z32s place,
                        NearestPoint* nearest) const {
    if (empty()) return false;
    constexpr z64f leastCosine = 0.5;
    const bool anyNormal = dot(normal, normal) == 0;
    z64f least = limit * limit;
    bool isFound = false;
    const auto look = [&](z32s i) {
        const Triangle& t = triangles_[i];
        const zPoint3d64f own = toDouble(t.normal);
        if (!anyNormal && dot(own, normal) < leastCosine) return;
        const zPoint3d64f on = nearestOnTriangle(p, toDouble(t.a), toDouble(t.b), toDouble(t.c), own);
        const z64f distance = dot(on - p, on - p);
        if (distance > least || (isFound && distance == least && t.facet > nearest->facet)) return;
        isFound = true;
        least = distance;
        *nearest = {on, own, distance, t.facet, i};
    };
    if (place >= 0 && place < triangles_.size()) look(place);

    struct Waiting {
        z32s node;
        z64f distance;
    } waiting[deepest];
    z32s count = 0;
    waiting[count++] = {0, distanceToBox(p, nodes_[0].low, nodes_[0].high)};
    while (count > 0) {
        const Waiting next = waiting[--count];
        if (next.distance > least) continue;
        const Node& node = nodes_[next.node];
        if (node.count > 0) {
            for (z32s i = node.first; i < node.first + node.count; ++i) look(i);
            continue;
        }
        Waiting a = {node.first, distanceToBox(p, nodes_[node.first].low, nodes_[node.first].high)},
                b = {node.first + 1,
                     distanceToBox(p, nodes_[node.first + 1].low, nodes_[node.first + 1].high)};
        if (a.distance < b.distance) std::swap(a, b); // the nearer one comes first
        if (a.distance <= least) waiting[count++] = a;
        if (b.distance <= least) waiting[count++] = b;
    }
    return isFound;
}

// Visits the normals of the facets that meet in a point of the surface.
template <class Visit> void SurfaceIndex::eachAt(zPoint3d64f p, Visit&& visit) const {
    const Node& all = nodes_[0];
    const z64f extent = lengthOf(toDouble(all.high) - toDouble(all.low)) + lengthOf(p);
    const z64f least = 1e-12 * extent * extent; // floats are that exact
    z32s waiting[deepest] = {0}, count = 1;
    while (count > 0) {
        const Node& node = nodes_[waiting[--count]];
        if (distanceToBox(p, node.low, node.high) > least) continue;
        if (node.count == 0) {
            waiting[count++] = node.first;
            waiting[count++] = node.first + 1;
        }
        for (z32s i = node.first; i < node.first + node.count; ++i) {
            const Triangle& t = triangles_[i];
            const zPoint3d64f normal = toDouble(t.normal);
            const zPoint3d64f on = nearestOnTriangle(p, toDouble(t.a), toDouble(t.b), toDouble(t.c), normal);
            if (dot(on - p, on - p) <= least) visit(normal);
        }
    }
}

// Across from an edge or a corner, the way to the point is a sum of the normals around, all with a positive
// factor. So one of them leans at least as far from the nearest normal as the way does.
z32s SurfaceIndex::sideOf(zPoint3d64f p, const NearestPoint& nearest) const {
    const zPoint3d64f way = normalized(p - nearest.point);
    zPoint3d64f best = nearest.normal;
    eachAt(nearest.point, [&](zPoint3d64f normal) {
        if (std::abs(dot(normal, way)) > std::abs(dot(best, way))) best = normal;
    });
    const z32s side = dot(best, way) < 0 ? -1 : 1;
    const z64f along = std::abs(dot(best, way));
    const zPoint3d64f aside = way - side * along * best;
    constexpr z64f straight = 0.05;
    bool isAcross = lengthOf(aside) <= straight * along;
    eachAt(nearest.point, [&](zPoint3d64f normal) {
        const z64f lean = side * dot(normal, aside);
        isAcross |= lean > 0 && lean * along >= 0.999 * dot(normal, best) * dot(aside, aside);
    });
    return isAcross ? side : 0;
}
