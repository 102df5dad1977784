#include "Simulator/BodyMesh.h"

#include "Platform/Numbers.h"
#include "Utilities/Geometry/AngleTable.h"
#include "Utilities/Geometry/DirectionSphere.h"
#include "Utilities/Geometry/Vector.h"

#include <tuple>

// ---- rings

zResult BodyMesh::addFacets(std::span<const RvoBcdFacet> more) {
    for (const RvoBcdFacet& facet : more) TRY(facets.append(facet));
    return 1;
}

zResult BodyMesh::addRing(z32s sixths, z64f radius, z64f height) {
    const Ring ring = {z32s(vertices.size()), sixths > 0 ? 6 * sixths : 1};
    if (ring.count == 1) {
        TRY(vertices.append({0, 0, height}));
    } else {
        if (directions_.size() != ring.count) {
            TRY(directions_.allocate(ring.count));
            fillDirections(directions_.data(), ring.count);
        }
        for (const auto [x, y] : directions_) TRY(vertices.append({radius * x, radius * y, height}));
    }
    if (last_.count > 0) TRY(join(last_, ring));
    last_ = ring;
    return 1;
}

// Goes around both rings, always to the nearer next vertex.
zResult BodyMesh::join(Ring lower, Ring upper) {
    const z64s below = lower.count > 1 ? lower.count : 0, above = upper.count > 1 ? upper.count : 0;
    for (z32s i = 0, k = 0; i < below || k < above;) {
        const z32s a = lower.at(i), b = upper.at(k);
        if (k == above || (i < below && (i + 1) * above <= (k + 1) * below))
            TRY(facets.append({a, lower.at(++i), b}));
        else
            TRY(facets.append({a, upper.at(++k), b}));
    }
    return 1;
}

zResult BodyMesh::addDiscOutwards(z32s sixths, z64f radius, z64f height) {
    for (z32s ring = 0; ring <= sixths; ++ring) TRY(addRing(ring, radius * ring / sixths, height));
    return 1;
}
zResult BodyMesh::addDiscInwards(z32s sixths, z64f radius, z64f height) {
    for (z32s ring = sixths; ring >= 0; --ring) TRY(addRing(ring, radius * ring / sixths, height));
    return 1;
}

// ---- repairs

void BodyMesh::joinEqualVertices() {
    const auto first = [&](z32s vertex) {
        z32s i = 0;
        while (lengthOf(vertices[i] - vertices[vertex]) > 0) ++i;
        return i;
    };
    z64s count = 0;
    for (const auto [a, b, c] : facets) {
        const RvoBcdFacet joined = {first(a), first(b), first(c)};
        if (joined.a != joined.b && joined.b != joined.c && joined.c != joined.a) facets[count++] = joined;
    }
    facets.shorten(count);
}

zResult BodyMesh::dropRepeatedFacets() {
    struct Entry {
        z32s low, middle, high;
        z32s sense; // 1 when the corners ascend, but for a rotation
        z32s facet;
        bool isLike(const Entry& other) const {
            return low == other.low && middle == other.middle && high == other.high;
        }
    };
    Buffer<Entry> entries;
    TRY(entries.reserve(facets.size()));
    for (z32s i = 0; i < facets.size(); ++i) {
        z32s corners[3] = {facets[i].a, facets[i].b, facets[i].c};
        std::rotate(corners, std::min_element(corners, corners + 3), corners + 3);
        const bool ascends = corners[1] < corners[2];
        if (!ascends) std::swap(corners[1], corners[2]);
        TRY(entries.append({corners[0], corners[1], corners[2], ascends ? 1 : -1, i}));
    }
    std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
        return std::tie(a.low, a.middle, a.high, a.facet) < std::tie(b.low, b.middle, b.high, b.facet);
    });
    constexpr RvoBcdFacet dropped = {-1, -1, -1};
    for (z64s i = 0, end = 0; i < entries.size(); i = end) {
        z32s sense = 0;
        for (end = i; end < entries.size() && entries[end].isLike(entries[i]); ++end)
            sense += entries[end].sense;
        for (z64s k = i; k < end; ++k) {
            const bool stays = sense * entries[k].sense > 0;
            if (!stays) facets[entries[k].facet] = dropped;
            if (stays) sense = 0;
        }
    }
    const auto isDropped = [](const RvoBcdFacet& facet) { return facet.a < 0; };
    return facets.resize(std::remove_if(facets.begin(), facets.end(), isDropped) - facets.begin());
}

namespace {

class HoleFiller {
public:
    explicit HoleFiller(BodyMesh& body) : body_(body) {}

    zResult run() {
        TRY(dropFlatFacets());
        TRY(findEdges());
        constexpr z32s used = -1;
        Buffer<z32s> way; // along the holes' edges; where it meets itself, it has gone around one
        for (const Edge& start : open_) {
            way.clear();
            for (z32s at = start.from;;) {
                if (const z32s* met = std::find(way.begin(), way.end(), at); met != way.end()) {
                    TRY(fill({met, size_t(way.end() - met)}));
                    TRY(way.resize(met - way.begin()));
                }
                TRY(way.append(at));
                Edge* const next =
                    std::find_if(std::lower_bound(open_.begin(), open_.end(), Edge{at, used}), open_.end(),
                                 [](const Edge& edge) { return edge.to != used; });
                if (next == open_.end() || next->from != at) break;
                at = std::exchange(next->to, used);
            }
        }
        return 1;
    }

private:
    struct Edge {
        z32s from, to, facet = 0;
        bool operator<(const Edge& other) const {
            return from != other.from ? from < other.from : to < other.to;
        }
    };

    // Meshes lose facets without an area. The slits that they leave are closed like others.
    zResult dropFlatFacets() {
        const auto isFlat = [&](const RvoBcdFacet& f) {
            const zPoint3d64f a = body_.vertices[f.a], b = body_.vertices[f.b], c = body_.vertices[f.c];
            const z64f longest = std::max({lengthOf(b - a), lengthOf(c - b), lengthOf(a - c)});
            return lengthOf(cross(b - a, c - a)) < 1e-6 * longest * longest;
        };
        Buffer<RvoBcdFacet>& facets = body_.facets;
        return facets.resize(std::remove_if(facets.begin(), facets.end(), isFlat) - facets.begin());
    }

    // Those of all facets, and those that a facet on the other side should have.
    zResult findEdges() {
        const Buffer<RvoBcdFacet>& facets = body_.facets;
        TRY(edges_.reserve(3 * facets.size()));
        for (z32s i = 0; i < facets.size(); ++i) {
            const auto [a, b, c] = facets[i];
            for (const Edge& edge : {Edge{a, b, i}, {b, c, i}, {c, a, i}}) TRY(edges_.append(edge));
        }
        std::sort(edges_.begin(), edges_.end());
        for (const Edge& edge : edges_)
            if (!isEdge(edge.to, edge.from)) TRY(open_.append({edge.to, edge.from}));
        std::sort(open_.begin(), open_.end());
        return 1;
    }
    bool isEdge(z32s from, z32s to) const {
        return std::binary_search(edges_.begin(), edges_.end(), Edge{from, to});
    }

    zResult fill(std::span<const z32s> around) {
        constexpr size_t most = 100;
        const size_t count = around.size();
        if (count > most) return zFailure_BadArgument; // a side is missing
        const auto at = [&](size_t i) { return around[i % count]; };
        const auto point = [&](size_t i) { return body_.vertices[at(i)]; };
        size_t longest = 0;
        for (size_t i = 1; i < count; ++i)
            if (lengthOf(point(i + 1) - point(i)) > lengthOf(point(longest + 1) - point(longest)))
                longest = i;
        const zPoint3d64f way = point(longest + 1) - point(longest);
        z64f area = 0;
        for (size_t i = 0; i < count; ++i)
            area = std::max(area, lengthOf(cross(point(i) - point(longest), way)));
        if (area < 1e-4 * dot(way, way)) return stretch(around, longest);

        // A triangle's new edge may not be one that there is already.
        const auto isFree = [&](size_t first) {
            for (size_t i = 2; i + 1 < count; ++i)
                if (isEdge(at(first), at(first + i)) || isEdge(at(first + i), at(first))) return false;
            return true;
        };
        size_t first = 0;
        while (first + 1 < count && !isFree(first)) ++first;
        for (size_t i = 1; i + 1 < count; ++i)
            TRY(body_.facets.append({at(first), at(first + i), at(first + i + 1)}));
        return 1;
    }

    // A slit without a width: the facet at its long edge is divided among the vertices on the other side.
    zResult stretch(std::span<const z32s> around, size_t longest) {
        const z32s from = around[(longest + 1) % around.size()], to = around[longest];
        const auto thirdCorner = [&](const RvoBcdFacet& f) {
            return f.a == from && f.b == to   ? f.c
                   : f.b == from && f.c == to ? f.a
                   : f.c == from && f.a == to ? f.b
                                              : -1;
        };
        Buffer<RvoBcdFacet>& facets = body_.facets;
        z64s place = std::lower_bound(edges_.begin(), edges_.end(), Edge{from, to})->facet;
        if (thirdCorner(facets[place]) < 0) // divided before
            for (place = edges_.size() / 3; place < facets.size() && thirdCorner(facets[place]) < 0;) ++place;
        if (place == facets.size()) return 1;
        const z32s corner = thirdCorner(facets[place]);
        for (size_t i = 1; i < around.size(); ++i) {
            const RvoBcdFacet part = {around[(longest + i) % around.size()],
                                      around[(longest + i + 1) % around.size()], corner};
            if (i == 1)
                facets[place] = part;
            else
                TRY(facets.append(part));
        }
        return 1;
    }

    BodyMesh& body_;
    Buffer<Edge> edges_, open_;
};

}

zResult BodyMesh::closeHoles() { return HoleFiller(*this).run(); }

zResult BodyMesh::splitAtVertices() {
    const auto onEdge = [&](z32s a, z32s b) { // a vertex between the two, or -1
        const zPoint3d64f way = vertices[b] - vertices[a];
        const z64f length = lengthOf(way);
        for (z32s i = 0; i < vertices.size(); ++i) {
            const zPoint3d64f there = vertices[i] - vertices[a];
            const z64f along = dot(there, way) / length;
            if (along > 1e-6 * length && along < (1 - 1e-6) * length &&
                lengthOf(cross(there, way)) < 1e-7 * length * length)
                return i;
        }
        return -1;
    };
    for (z64s i = 0; i < facets.size(); ++i)
        for (z32s side = 0; side < 3; ++side) {
            const auto [a, b, c] = facets[i];
            const z32s vertex = onEdge(a, b);
            if (vertex < 0) {
                facets[i] = {b, c, a};
                continue;
            }
            TRY(facets.append({vertex, b, c}));
            facets[i] = {a, vertex, c};
            side = -1; // its edges anew
        }
    return 1;
}

// ---- volume

z64f BodyMesh::volume() const {
    z64f sum = 0;
    for (const auto [a, b, c] : facets) sum += dot(vertices[a], cross(vertices[b], vertices[c]));
    return sum / 6;
}

void BodyMesh::scaleToVolume(z64f wanted) {
    const z64f scale = 1 + (wanted - volume()) / (6 * wanted);
    for (zPoint3d64f& vertex : vertices) vertex = scale * vertex;
}

// ---- grids

GridSide::GridSide(z64f size, z64f density)
    : half(size / 2), count(2 * std::clamp(roundInt32(density * half), 0, 5000) + 3) {}

namespace {

// The facets between vertices that vertexAt(u, v) numbers; u, v and the way out are right-handed.
template <class VertexAt> zResult addGrid(BodyMesh& body, z32s countU, z32s countV, VertexAt&& vertexAt) {
    for (z32s v = 0; v + 1 < countV; ++v)
        for (z32s u = 0; u + 1 < countU; ++u) {
            const z32s a = vertexAt(u, v), c = vertexAt(u + 1, v + 1);
            TRY(body.facets.append({a, vertexAt(u + 1, v), c}));
            TRY(body.facets.append({a, c, vertexAt(u, v + 1)}));
        }
    return 1;
}

}

zResult makeRectangle(BodyMesh& body, const GridSide& x, const GridSide& y) {
    for (z32s j = 0; j < y.count; ++j)
        for (z32s i = 0; i < x.count; ++i) TRY(body.vertices.append({x.at(i), y.at(j), 0}));
    return addGrid(body, x.count, y.count, [&](z32s i, z32s j) { return j * x.count + i; });
}

zResult makeBox(BodyMesh& body, const GridSide& x, const GridSide& y, const GridSide& z) {
    // The top and the bottom have whole layers of vertices, the layers between them only their outline.
    const z32s lastX = x.count - 1, lastY = y.count - 1, lastZ = z.count - 1;
    const z32s layer = x.count * y.count, outline = 2 * (lastX + lastY);
    const auto vertexAt = [=](z32s i, z32s j, z32s k) {
        if (k == 0) return j * (lastX + 1) + i;
        const z32s before = layer + (k - 1) * outline;
        if (k == lastZ) return before + j * (lastX + 1) + i;
        if (j == 0) return before + i;
        if (i == lastX) return before + lastX + j;
        return before + (j == lastY ? 2 * lastX + lastY - i : outline - j);
    };
    TRY(body.vertices.allocate(2 * layer + (lastZ - 1) * z64s(outline)));
    for (z32s k = 0; k <= lastZ; ++k)
        for (z32s j = 0; j <= lastY; ++j) {
            const z32s step = k % lastZ == 0 || j % lastY == 0 ? 1 : lastX;
            for (z32s i = 0; i <= lastX; i += step)
                body.vertices[vertexAt(i, j, k)] = {x.at(i), y.at(j), z.at(k)};
        }

    TRY(addGrid(body, x.count, y.count, [=](z32s i, z32s j) { return vertexAt(i, j, lastZ); }));
    TRY(addGrid(body, y.count, x.count, [=](z32s j, z32s i) { return vertexAt(i, j, 0); }));
    TRY(addGrid(body, y.count, z.count, [=](z32s j, z32s k) { return vertexAt(lastX, j, k); }));
    TRY(addGrid(body, z.count, y.count, [=](z32s k, z32s j) { return vertexAt(0, j, k); }));
    TRY(addGrid(body, z.count, x.count, [=](z32s k, z32s i) { return vertexAt(i, lastY, k); }));
    return addGrid(body, x.count, z.count, [=](z32s i, z32s k) { return vertexAt(i, 0, k); });
}

// ---- round bodies

zResult makeFrustum(BodyMesh& body, z64f bottomRadius, z64f topRadius, z64f height, z32s sixths, z32s rings) {
    TRY(body.addDiscOutwards(sixths, bottomRadius, -height / 2));
    for (z32s i = 1; i + 1 < rings; ++i) {
        const z64f share = z64f(i) / (rings - 1);
        TRY(body.addRing(sixths, bottomRadius + (topRadius - bottomRadius) * share, height * (share - 0.5)));
    }
    return body.addDiscInwards(sixths, topRadius, height / 2);
}

zResult makeCone(BodyMesh& body, z64f radius, z64f height, z32s sixths) {
    TRY(body.addDiscOutwards(sixths, radius, -height / 2));
    for (z32s ring = sixths - 1; ring >= 0; --ring) {
        const z64f share = z64f(ring) / sixths;
        TRY(body.addRing(ring, radius * share, height * (0.5 - share)));
    }
    return 1;
}

zResult makeSphere(BodyMesh& body, z64f radius, z32s levels) {
    DirectionSphere sphere;
    TRY(sphere.build(levels));
    for (const zPoint3d32f& direction : sphere.directions())
        TRY(body.vertices.append(radius * normalized(toDouble(direction))));
    for (const auto [a, b, c] : sphere.triangles()) TRY(body.facets.append({a, b, c}));
    return 1;
}

zResult makeBowl(BodyMesh& body, z64f radius, z32s levels) {
    BodyMesh sphere;
    TRY(makeSphere(sphere, radius, levels));
    Buffer<z32s> numbers; // from 1
    TRY(numbers.allocate(sphere.vertices.size()));
    const auto isBelow = [&](z32s vertex) { return sphere.vertices[vertex].z <= 0; };
    for (const auto [a, b, c] : sphere.facets) {
        if (!isBelow(a) || !isBelow(b) || !isBelow(c)) continue;
        for (const z32s vertex : {a, b, c}) {
            if (numbers[vertex] > 0) continue;
            TRY(body.vertices.append(sphere.vertices[vertex]));
            numbers[vertex] = z32s(body.vertices.size());
        }
        TRY(body.facets.append({numbers[a] - 1, numbers[c] - 1, numbers[b] - 1}));
    }
    return 1;
}

// ---- flat sides

zResult makeTetrahedron(BodyMesh& body, z64f edge, z32s levels) {
    const z64f h = edge / std::sqrt(8.0); // four corners of a cube
    for (const zPoint3d64f& corner : {zPoint3d64f{-h, -h, -h}, {h, h, -h}, {h, -h, h}, {-h, h, h}})
        TRY(body.vertices.append(corner));
    TRY(body.addFacets({{{0, 1, 2}, {1, 3, 2}, {0, 2, 3}, {0, 3, 1}}}));
    const auto middle = [](zPoint3d64f a, zPoint3d64f b) { return 0.5 * (a + b); };
    for (z32s level = 0; level < levels; ++level) TRY(splitTriangles(body.vertices, body.facets, middle));
    return 1;
}

zResult makePrism(BodyMesh& body, z32s corners, z64f radius, z64f height) {
    const z32s bottom = 2 * corners, top = bottom + 1; // the middles of the ends
    for (const z64f z : {-height / 2, height / 2})
        for (z32s i = 0; i < corners; ++i) {
            const z64f angle = std::numbers::pi * (2 * i + 1) / corners;
            TRY(body.vertices.append({radius * std::cos(angle), radius * std::sin(angle), z}));
        }
    for (const z64f z : {-height / 2, height / 2}) TRY(body.vertices.append({0, 0, z}));
    for (z32s a = 0; a < corners; ++a) {
        const z32s b = (a + 1) % corners, c = a + corners, d = b + corners;
        TRY(body.addFacets({{{bottom, b, a}, {top, c, d}, {a, b, c}, {b, d, c}}}));
    }
    return 1;
}

zResult makeFrame(BodyMesh& body, zPoint3d64f size, z64f openingX, z64f openingY) {
    for (const z64f z : {-size.z / 2, size.z / 2})
        for (const auto [x, y] : {zPoint64f{openingX / 2, openingY / 2}, {size.x / 2, size.y / 2}})
            for (const auto& corner : {zPoint3d64f{-x, -y, z}, {x, -y, z}, {x, y, z}, {-x, y, z}})
                TRY(body.vertices.append(corner));
    for (z32s i = 0; i < 4; ++i) {
        const z32s next = (i + 1) % 4, inner = i, innerNext = next, outer = 4 + i, outerNext = 4 + next;
        const auto addQuad = [&](z32s a, z32s b, z32s c, z32s d) {
            return body.addFacets({{{a, b, c}, {a, c, d}}});
        };
        TRY(addQuad(inner, innerNext, outerNext, outer));                 // bottom
        TRY(addQuad(outer + 8, outerNext + 8, innerNext + 8, inner + 8)); // top
        TRY(addQuad(innerNext, inner, inner + 8, innerNext + 8));         // opening
        TRY(addQuad(outer, outerNext, outerNext + 8, outer + 8));         // outside
    }
    return 1;
}

zResult makePyramid(BodyMesh& body, z64f bottomWidth, z64f topWidth, z64f height) {
    const z64f a = bottomWidth / 2, b = topWidth / 2;
    for (const auto& corner : {zPoint3d64f{-a, -a, 0},
                               {a, -a, 0},
                               {a, a, 0},
                               {-a, a, 0},
                               zPoint3d64f{-b, -b, height},
                               {b, -b, height},
                               {b, b, height},
                               {-b, b, height}})
        TRY(body.vertices.append(corner));
    TRY(body.addFacets({{{0, 2, 1},
                         {0, 3, 2},
                         {0, 1, 5},
                         {0, 5, 4},
                         {1, 2, 6},
                         {1, 6, 5},
                         {3, 6, 2},
                         {3, 7, 6},
                         {0, 7, 3},
                         {0, 4, 7},
                         {4, 5, 6},
                         {4, 6, 7}}}));
    body.joinEqualVertices(); // a width of 0 makes corners coincide
    return 1;
}

zResult makeSixPyramids(BodyMesh& body, z64f bottomWidth, z64f topWidth, z64f height) {
    const z64f a = bottomWidth / 2, b = topWidth / 2, c = a + height;
    for (z32s corner = 0; corner < 8; ++corner)
        TRY(body.vertices.append({corner & 1 ? a : -a, corner & 2 ? a : -a, corner & 4 ? a : -a}));
    // Side by side: u and v lie in the side, and u, v and the way out are right-handed.
    for (z32s axis = 0; axis < 3; ++axis)
        for (const z32s sign : {1, -1}) {
            const z32s u = (axis + (sign > 0 ? 1 : 2)) % 3, v = (axis + (sign > 0 ? 2 : 1)) % 3;
            const z32s top = z32s(body.vertices.size());
            z32s foot[4];
            for (z32s i = 0; i < 4; ++i) {
                const bool highU = i == 1 || i == 2, highV = i >= 2;
                z64f corner[3];
                corner[axis] = sign * c;
                corner[u] = highU ? b : -b;
                corner[v] = highV ? b : -b;
                TRY(body.vertices.append({corner[0], corner[1], corner[2]}));
                foot[i] = (sign > 0) << axis | highU << u | highV << v;
            }
            for (z32s i = 0; i < 4; ++i) {
                const z32s next = (i + 1) % 4;
                TRY(body.addFacets({{{foot[i], foot[next], top + next}, {foot[i], top + next, top + i}}}));
            }
            TRY(body.addFacets({{{top, top + 1, top + 2}, {top, top + 2, top + 3}}}));
        }
    body.joinEqualVertices(); // a width of 0 makes corners coincide
    return 1;
}
