// Closes the gaps between the pieces of a surface.
//
// An open edge has a facet on one side only. Each one near another piece looks for the vertex on the other
// side from which it appears widest: with that, it makes a triangle of the Delaunay triangulation. The
// smallest triangles come first; their sides are open edges again, or close others. No edge gets more than
// two facets. Borders that face nobody stay as they are, and so do holes within a piece.
#include "Polygonizing/MapMesher.h"

#include "Platform/Numbers.h"

#include <algorithm>

namespace {

// Points in the cubes of a grid.
class PointCells {
public:
    struct Entry {
        z64u cell;
        z32s point;
    };

    explicit PointCells(z64f size) : size_(size) {}
    zResult add(zPoint3d64f p, z32s point) { return entries_.append({cellOf(p, {}), point}); }
    void sort() {
        std::sort(entries_.begin(), entries_.end(), [](const Entry& a, const Entry& b) {
            return a.cell != b.cell ? a.cell < b.cell : a.point < b.point;
        });
    }
    // Calls visit(point) for all of the cube around p and of those beside it.
    template <class Visit> void around(zPoint3d64f p, Visit&& visit) const {
        for (z32s z = -1; z <= 1; ++z)
            for (z32s y = -1; y <= 1; ++y) {
                // Cubes that follow each other along x have consecutive numbers.
                const z64u first = cellOf(p, {-1, y, z}), last = cellOf(p, {1, y, z});
                const Entry* entry =
                    std::lower_bound(entries_.begin(), entries_.end(), first,
                                     [](const Entry& a, z64u cell) { return a.cell < cell; });
                for (; entry != entries_.end() && entry->cell <= last; ++entry) visit(entry->point);
            }
    }

private:
    z64u cellOf(zPoint3d64f p, zPoint3d32s shift) const {
        const auto number = [this](z64f value, z32s by) {
            constexpr z32s half = 1 << 20;
            return z64u(clampAround0(toInt32(std::floor(value / size_)), half - 2) + by + half);
        };
        return number(p.z, shift.z) << 42 | number(p.y, shift.y) << 21 | number(p.x, shift.x);
    }

    z64f size_;
    Buffer<Entry> entries_;
};

struct SeamVertex {
    z32s vertex; // of the mesh
    z32s map;
    bool isCut; // see below
    bool mayReachFar;
    zPoint3d64f point;
    z32s firstEdge = -1;
    z32s openEdges = 0; // that begin here

    bool isClosed() const { return firstEdge >= 0 && openEdges <= 0; }
};
struct SeamEdge {
    z32s from, to, next; // the next one that begins at the same vertex
    bool isNew;
    zPoint3d64f normal; // of its facet
};

class Seams {
public:
    Seams(RvoJobQueue* queue, RvoGeomBcd* mesh, Items<MeshedMap> maps)
        : queue_(queue), mesh_(mesh), maps_(maps), near_(reachOf(maps, false)), far_(reachOf(maps, true)) {}

    zResult run() {
        TRY(findVertices());
        TRY(findEdges());
        TRY(sortPoints());
        // What lies far apart is closed when nothing else is left: the sides of steps, which no sensor saw.
        for (const z64f reach : {near_, far_}) {
            reach_ = reach;
            TRY(close());
            TRY(closeLoops());
        }
        return addFacets();
    }

private:
    struct Candidate {
        z64f size;
        z32s edge, vertex;
        bool operator<(const Candidate& other) const { // the heap has its largest item first
            return size != other.size ? size > other.size : edge > other.edge;
        }
    };

    // How far apart the vertices of a facet can be: within a surface, and across a step.
    static z64f reachOf(Items<MeshedMap> maps, bool overSteps) {
        z64f reach = 1e-6;
        for (const MeshedMap& map : maps) {
            const z64f across = widest * std::max(map.pitch.x, map.pitch.y);
            reach = std::max(reach, overSteps ? std::hypot(across, map.maxStep * map.pitch.z) : 1.5 * across);
        }
        return reach;
    }

    // ---- what lies at the seams

    // Pixels without a neighbour, or beside a step.
    static bool isAtBorder(const MeshedMap& map, zPoint3d32f place) {
        const z64s x = z64s(place.x), y = z64s(place.y), columns = map.heights.columns;
        if (x == 0 || y == 0 || x == columns - 1 || y == map.heights.rows - 1) return true;
        const z64s pixel = y * columns + x, height = map.heights.data[pixel];
        for (const z64s step : {z64s(1), columns - 1, columns, columns + 1})
            for (const z64s next : {pixel - step, pixel + step})
                if (map.mask.data[next] <= 0 || std::abs(map.heights.data[next] - height) > map.jump())
                    return true;
        return false;
    }

    // Beside pixels that another map has in place of this one.
    static bool isCut(const MeshedMap& map, zPoint3d32f place) {
        const z64s x = z64s(place.x), y = z64s(place.y), columns = map.heights.columns;
        for (z64s j = std::max<z64s>(y - 1, 0); j <= std::min(y + 1, map.heights.rows - 1); ++j)
            for (z64s i = std::max<z64s>(x - 1, 0); i <= std::min(x + 1, columns - 1); ++i)
                if (map.given && map.given[j * columns + i] > 0 && map.mask.at(j, i) <= 0) return true;
        return false;
    }

    // Beside a step, or where the map ends: not just beside pixels that are missing here and there.
    static bool isAtEnd(const MeshedMap& map, zPoint3d32f place) {
        constexpr z64s reach = 2;
        constexpr z32s most = 7; // missing ones of 25
        const z64s x = z64s(place.x), y = z64s(place.y), columns = map.heights.columns;
        if (x < reach || y < reach || x >= columns - reach || y >= map.heights.rows - reach) return true;
        const z64s height = map.heights.at(y, x);
        z32s missing = 0;
        for (z64s j = y - reach; j <= y + reach; ++j)
            for (z64s i = x - reach; i <= x + reach; ++i) {
                const bool isThere = (map.given ? map.given[j * columns + i] : map.mask.at(j, i)) > 0;
                missing += !isThere;
                if (isThere && std::abs(map.heights.at(j, i) - height) > reach * map.jump()) return true;
            }
        return missing > most;
    }

    zResult findVertices() {
        const Items<zPoint3d32f> points = verticesOf(mesh_);
        const zPoint3d32f* const places = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh_)).data;
        TRY(numbers_.allocate(points.count));
        for (const MeshedMap& map : maps_)
            TRY(runInBands(queue_, map.firstVertex, map.endVertex,
                           [&](z64s i) { numbers_[i] = isAtBorder(map, places[i]); }));

        // One entry for each cube that a map's border runs through.
        PointCells cells(far_);
        zPoint3d64f last = {1e30, 0, 0};
        for (z32s m = 0; m < maps_.count; ++m)
            for (z32s i = maps_[m].firstVertex; i < maps_[m].endVertex; ++i) {
                if (!numbers_[i]) continue;
                const zPoint3d64f p = toDouble(points[i]);
                if (lengthOf(p - last) < far_ / 4) continue;
                TRY(cells.add(last = p, m));
            }
        cells.sort();
        zPoint3d64f asked = {1e30, 0, 0};
        bool isSeam = false;
        for (z32s m = 0; m < maps_.count; ++m)
            for (z32s i = maps_[m].firstVertex; i < maps_[m].endVertex; ++i) {
                if (!numbers_[i]) continue;
                const zPoint3d64f p = toDouble(points[i]);
                if (i == maps_[m].firstVertex || lengthOf(p - asked) >= far_ / 4) {
                    isSeam = false;
                    cells.around(asked = p, [&](z32s other) { isSeam |= other != m; });
                }
                numbers_[i] = 0;
                if (!isSeam) continue;
                const bool isBesideOther = isCut(maps_[m], places[i]);
                TRY(vertices_.append(
                    {i, m, isBesideOther, isBesideOther || isAtEnd(maps_[m], places[i]), p}));
                numbers_[i] = z32s(vertices_.size()); // from 1 on
            }
        return 1;
    }

    // The edges between these vertices, in the order of the facets for any number of workers.
    zResult findEdges() {
        constexpr z64s sliceSize = 1 << 16;
        const Items<RvoBcdFacet> facets = facetsOf(mesh_);
        const zPoint3d32f* const normals = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh_)).data;
        const z64s slices = (facets.count + sliceSize - 1) / sliceSize;
        const auto eachEdge = [&](z64s slice, auto&& use) {
            for (z64s i = slice * sliceSize; i < std::min((slice + 1) * sliceSize, facets.count); ++i) {
                const z32s a = numbers_[facets[i].a], b = numbers_[facets[i].b], c = numbers_[facets[i].c];
                if (a && b) use(a - 1, b - 1, i);
                if (b && c) use(b - 1, c - 1, i);
                if (c && a) use(c - 1, a - 1, i);
            }
        };
        Buffer<z64s> first;
        TRY(first.allocate(slices));
        TRY(runInBands(queue_, slices,
                       [&](z64s slice) { eachEdge(slice, [&](z32s, z32s, z64s) { ++first[slice]; }); }));
        z64s count = 0;
        for (z64s& slice : first) count += std::exchange(slice, count);
        TRY(edges_.allocate(count));
        TRY(runInBands(queue_, slices, [&](z64s slice) {
            z64s edge = first[slice];
            eachEdge(slice, [&](z32s from, z32s to, z64s facet) {
                edges_[edge++] = {from, to, -1, false, toDouble(normals[facet])};
            });
        }));
        for (z64s i = 0; i < count; ++i) link(z32s(i));
        return 1;
    }

    // ---- edges

    void link(z32s edge) {
        SeamEdge& e = edges_[edge];
        e.next = std::exchange(vertices_[e.from].firstEdge, edge);
        if (find(e.to, e.from) >= 0)
            --vertices_[e.to].openEdges;
        else
            ++vertices_[e.from].openEdges;
    }
    z32s find(z32s from, z32s to) const {
        z32s edge = vertices_[from].firstEdge;
        while (edge >= 0 && edges_[edge].to != to) edge = edges_[edge].next;
        return edge;
    }
    bool isOpen(z32s edge) const { return find(edges_[edge].to, edges_[edge].from) < 0; }

    // ---- triangles

    // As neighbours in a map would be, seen by either sensor.
    bool areNeighbours(const SeamVertex& p, const SeamVertex& q) const {
        const auto sees = [&](const MeshedMap& map) {
            const zPoint3d64f step = vectorToOuter(map.toGrid, q.point - p.point);
            return std::abs(step.x) <= widest && std::abs(step.y) <= widest && std::abs(step.z) < map.maxStep;
        };
        return sees(maps_[p.map]) || (p.map != q.map && sees(maps_[q.map]));
    }

    // The triangle lies beyond the edge, and in the gap at its tip.
    bool fits(const SeamEdge& edge, z32s tip) const {
        const SeamVertex &u = vertices_[edge.from], &v = vertices_[edge.to], &w = vertices_[tip];
        if (tip == edge.from || tip == edge.to) return false;
        if (w.isClosed()) return false;
        const bool isDent = u.isCut && v.isCut && w.isCut;
        if (!edge.isNew && !isDent && u.map == v.map && v.map == w.map) return false;
        if (find(edge.from, tip) >= 0 || find(tip, edge.to) >= 0) return false;
        if (!areNeighbours(u, w) || !areNeighbours(v, w)) return false;
        if (reach_ > near_ && isSeenThrough(maps_, 1. / 3 * (u.point + v.point + w.point))) return false;
        const zPoint3d64f middle = 0.5 * (u.point + v.point);
        constexpr z64f sharpest = -0.3; // cosine of the angle between neighbouring facets
        const zPoint3d64f normal = normalOf(edge, tip);
        if (dot(normal, edge.normal) < sharpest) return false;
        if (w.firstEdge < 0) return true;
        bool isBeyond = false;
        for (z32s i = w.firstEdge; i >= 0; i = edges_[i].next) {
            const SeamEdge& own = edges_[i];
            if (!isOpen(i)) continue;
            const zPoint3d64f outwards = cross(vertices_[own.to].point - w.point, own.normal);
            isBeyond |=
                dot(outwards, middle - w.point) > -0.1 * lengthOf(outwards) * lengthOf(middle - w.point) ||
                own.to == edge.from;
            if (dot(normal, own.normal) < sharpest) return false;
        }
        return isBeyond || find(edge.to, tip) >= 0;
    }
    zPoint3d64f normalOf(const SeamEdge& edge, z32s tip) const {
        const zPoint3d64f u = vertices_[edge.from].point, v = vertices_[edge.to].point;
        const zPoint3d64f normal = cross(u - v, vertices_[tip].point - v);
        return dot(normal, normal) > 0 ? normalized(normal) : edge.normal;
    }

    Candidate bestFor(z32s index) const {
        const SeamEdge& edge = edges_[index];
        const zPoint3d64f u = vertices_[edge.from].point, v = vertices_[edge.to].point;
        Candidate best = {0, index, -1};
        z64f narrowest = 2;
        const SeamVertex &from = vertices_[edge.from], &to = vertices_[edge.to];
        const bool needsOther = !edge.isNew && from.map == to.map && !(from.isCut && to.isCut);
        const auto consider = [&](z32s tip) {
            const SeamVertex& w = vertices_[tip];
            if ((needsOther && w.map == from.map) || w.isClosed()) return; // most of them
            const zPoint3d64f toU = u - vertices_[tip].point, toV = v - vertices_[tip].point;
            const z64f lengthU = lengthOf(toU), lengthV = lengthOf(toV);
            if (!(lengthU > 0 && lengthV > 0 && lengthU <= reach_ && lengthV <= reach_)) return;
            const z64f cosine = dot(toU, toV) / (lengthU * lengthV);
            if (cosine >= narrowest || !fits(edge, tip)) return;
            narrowest = cosine;
            best = {std::max(lengthU, lengthV), index, tip};
        };
        const zPoint3d64f middle = 0.5 * (u + v);
        nearPoints_.around(middle, consider);
        if (best.vertex < 0 && reach_ > near_ && from.mayReachFar && to.mayReachFar)
            farPoints_.around(middle, consider);
        return best;
    }
    zResult search(z32s index) {
        const Candidate best = bestFor(index);
        if (best.vertex < 0) return 1;
        TRY(candidates_.append(best));
        std::push_heap(candidates_.begin(), candidates_.end());
        return 1;
    }

    zResult sortPoints() {
        for (z32s i = 0; i < vertices_.size(); ++i) {
            if (vertices_[i].isClosed()) continue;
            TRY(nearPoints_.add(vertices_[i].point, i));
            if (vertices_[i].mayReachFar) TRY(farPoints_.add(vertices_[i].point, i));
        }
        nearPoints_.sort();
        farPoints_.sort();
        return 1;
    }

    zResult close() {
        const z32s given = z32s(edges_.size());
        TRY(candidates_.allocate(given));
        TRY(runInBands(queue_, given, [&](z64s i) {
            const z32s edge = z32s(i);
            const bool isWanted = isOpen(edge) && (reach_ == near_ || !isOwnHole(edge));
            candidates_[i] = isWanted ? bestFor(edge) : Candidate{0, edge, -1};
        }));
        const Candidate* const end = std::remove_if(candidates_.begin(), candidates_.end(),
                                                    [](const Candidate& c) { return c.vertex < 0; });
        TRY(candidates_.resize(end - candidates_.begin()));
        std::make_heap(candidates_.begin(), candidates_.end());
        while (!candidates_.empty()) {
            std::pop_heap(candidates_.begin(), candidates_.end());
            const Candidate next = candidates_[candidates_.size() - 1];
            TRY(candidates_.resize(candidates_.size() - 1));
            if (!isOpen(next.edge)) continue;
            if (fits(edges_[next.edge], next.vertex))
                TRY(addTriangle(next.edge, next.vertex));
            else
                TRY(search(next.edge));
        }
        return 1;
    }

    zResult addTriangle(z32s index, z32s tip) {
        const SeamEdge edge = edges_[index];
        const z32s first = z32s(edges_.size());
        TRY(add({edge.to, edge.from, tip}, normalOf(edge, tip)));
        for (z32s i = first + 1; i < first + 3; ++i)
            if (isOpen(i)) TRY(search(i));
        return 1;
    }
    zResult add(const z32s (&corners)[3], zPoint3d64f normal) {
        const auto numberOf = [&](z32s i) { return vertices_[corners[i]].vertex; };
        TRY(facets_.append({numberOf(0), numberOf(1), numberOf(2)}));
        TRY(normals_.append(toFloat(normal)));
        for (z32s i = 0; i < 3; ++i) {
            TRY(edges_.append({corners[i], corners[(i + 1) % 3], -1, true, normal}));
            link(z32s(edges_.size()) - 1);
        }
        return 1;
    }

    struct Loop {
        static constexpr z32s most = 24;
        z32s vertices[most];
        z32s count = 0;

        z32s at(z32s i) const { return vertices[(i + count) % count]; }
        void remove(z32s i) {
            std::copy(vertices + i + 1, vertices + count, vertices + i);
            --count;
        }
    };

    // What is left where several pieces meet, or lie askew: small holes, which are cut up ear by ear.
    zResult closeLoops() {
        const z32s given = z32s(edges_.size());
        for (z32s i = 0; i < given; ++i) {
            Loop loop;
            while (isOpen(i) && findLoop(i, loop)) {
                while (loop.count >= 3) {
                    const z32s ear = findEar(loop);
                    if (ear < 0) break;
                    const z32s tip = loop.at(ear), last = loop.at(ear - 1), next = loop.at(ear + 1);
                    TRY(add({tip, last, next}, normalOf(edges_[find(last, tip)], next)));
                    loop.remove(ear);
                }
                if (loop.count >= 3) TRY(fillAround(loop));
            }
        }
        return 1;
    }
    // Where the hole can't be cut, since other facets have those edges: with a vertex of its own, in the
    // middle of the shortest cut.
    zResult fillAround(const Loop& loop) {
        zPoint3d64f cut = {1e30, 0, 0}, middle = {};
        for (z32s i = 0; i < loop.count; ++i) {
            const zPoint3d64f p = vertices_[loop.at(i - 1)].point, q = vertices_[loop.at(i + 1)].point;
            if (lengthOf(q - p) >= lengthOf(cut)) continue;
            cut = q - p;
            middle = 0.5 * (p + q);
        }
        const z32s centre = z32s(vertices_.size()), vertex = RvoGeomBcd_VertexCount(mesh_);
        const SeamVertex beside = vertices_[loop.at(0)];
        TRY(RvoGeomBcd_CheckVertexCount(mesh_, 1, 1000, 1));
        itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh_))[vertex] = toFloat(middle);
        if (RvoGeomBcd_HasVertexTexture(mesh_)) {
            const Items<zRgb> colours = itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh_));
            colours[vertex] = colours[beside.vertex];
        }
        TRY(RvoGeomBcd_SetVertexCount(mesh_, vertex + 1));
        TRY(vertices_.append({vertex, beside.map, true, true, middle}));
        for (z32s i = 0; i < loop.count; ++i) {
            const SeamEdge edge = edges_[find(loop.at(i), loop.at(i + 1))];
            TRY(add({edge.to, edge.from, centre}, normalOf(edge, centre)));
        }
        return 1;
    }
    // From an edge along open ones until they meet themselves: around a hole.
    bool findHole(z32s edge, Loop& loop) const {
        loop.count = 0;
        while (edge >= 0 && loop.count < Loop::most) {
            loop.vertices[loop.count++] = edges_[edge].from;
            const z32s at = edges_[edge].to;
            if (const z32s* const met = std::find(loop.vertices, loop.vertices + loop.count, at);
                met != loop.vertices + loop.count) {
                loop.count = z32s(std::copy(met, std::as_const(loop.vertices) + loop.count, loop.vertices) -
                                  loop.vertices);
                return loop.count >= 3;
            }
            edge = vertices_[at].firstEdge;
            while (edge >= 0 && !isOpen(edge)) edge = edges_[edge].next;
        }
        return false;
    }
    bool findLoop(z32s edge, Loop& loop) const { return findHole(edge, loop) && isSeam(loop); }
    // Where a single map has no data. Nothing far away belongs there.
    bool isOwnHole(z32s edge) const {
        Loop loop;
        return findHole(edge, loop) && !isSeam(loop);
    }
    bool isSeam(const Loop& loop) const {
        for (z32s i = 0; i < loop.count; ++i)
            if (lengthOf(vertices_[loop.at(i)].point - vertices_[loop.at(i + 1)].point) > reach_)
                return false;
        bool isDent = true;
        for (z32s i = 0; i < loop.count; ++i) {
            const SeamVertex &vertex = vertices_[loop.at(i)], &first = vertices_[loop.at(0)];
            if (vertex.map != first.map || edges_[find(loop.at(i), loop.at(i + 1))].isNew) return true;
            isDent = isDent && vertex.isCut;
        }
        return isDent;
    }
    // The one with the shortest cut that isn't an edge yet, if possible facing as the facets beside it.
    z32s findEar(const Loop& loop) const {
        z32s ear = -1;
        z64f least = std::numeric_limits<z64f>::max();
        for (z32s i = 0; i < loop.count; ++i) {
            const z32s last = loop.at(i - 1), tip = loop.at(i), next = loop.at(i + 1);
            if (loop.count > 3 && (find(last, next) >= 0 || find(next, last) >= 0)) continue;
            const SeamEdge &before = edges_[find(last, tip)], &after = edges_[find(tip, next)];
            const zPoint3d64f normal = normalOf(before, next);
            const bool isTurned = dot(normal, before.normal) < 0 || dot(normal, after.normal) < 0;
            const z64f cost = lengthOf(vertices_[last].point - vertices_[next].point) * (isTurned ? 1000 : 1);
            if (cost >= least) continue;
            least = cost;
            ear = i;
        }
        return ear;
    }

    zResult addFacets() {
        const z32s count = z32s(facets_.size()), start = RvoGeomBcd_FacetCount(mesh_);
        TRY(RvoGeomBcd_CheckFacetCount(mesh_, count, count));
        std::copy(facets_.begin(), facets_.end(), &itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh_))[start]);
        std::copy(normals_.begin(), normals_.end(),
                  &itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh_))[start]);
        return RvoGeomBcd_SetFacetCount(mesh_, start + count);
    }

    static constexpr z64f widest = 2.5; // pixels between neighbours

    RvoJobQueue* queue_;
    RvoGeomBcd* mesh_;
    Items<MeshedMap> maps_;
    z64f near_, far_;
    z64f reach_ = 0;       // of these, for now
    Buffer<z32s> numbers_; // of the mesh's vertices: 1 more than in vertices_, or 0
    Buffer<SeamVertex> vertices_;
    Buffer<SeamEdge> edges_;
    PointCells nearPoints_{near_}, farPoints_{far_};
    Buffer<Candidate> candidates_; // a heap
    Buffer<RvoBcdFacet> facets_;
    Buffer<zPoint3d32f> normals_;
};

}

zResult closeSeams(RvoJobQueue* queue, RvoGeomBcd* mesh, Items<MeshedMap> maps) {
    Seams seams(queue, mesh, maps);
    return seams.run();
}
