// Closes the gaps between the pieces of a surface.
//
// An open edge has a facet on one side only. Each one near another piece looks for the vertex on the other
// side from which it appears widest: with that, it makes a triangle of the Delaunay triangulation. The
// smallest triangles come first; their sides are open edges again, or close others. No edge gets more than
// two facets. Borders that face nobody stay as they are, and so do holes within a piece.
#include "Polygonizing/Meshing/MapMesher.h"

#include "Platform/WideLoops.h"
#include "Polygonizing/Meshing/PointCells.h"

namespace {

// Puts together what visit(i, use) hands to use(item) for each i below `count`, in this order for any number
// of workers. Calls it twice for each i.
template <class T, class Visit>
zResult gather(RvoJobQueue* queue, z64s count, Buffer<T>& items, Visit&& visit) {
    Buffer<z64s> places;
    TRY(places.allocate(count));
    TRY(runInBands(queue, count, [&](z64s i) { visit(i, [&](const T&) { ++places[i]; }); }));
    z64s sum = 0;
    for (z64s& place : places) sum += std::exchange(place, sum);
    TRY(items.allocate(sum));
    return runInBands(queue, count, [&](z64s i) {
        if (places[i] == (i + 1 < count ? places[i + 1] : sum)) return; // nothing
        T* next = items.data() + places[i];
        visit(i, [&](const T& item) { *next++ = item; });
    });
}

// Marks the pixels of a part of a row that lack a neighbour, or lie beside a step.
WIDE_LOOPS void markBorders(const MeshedMap& map, z64s y, z64s begin, z64s end, z32s* marks) {
    const z32s* const heights = map.heights.row(y) + begin;
    const z16s* const mask = map.mask.row(y) + begin;
    const z64s columns = map.heights.columns;
    const z32u jump = z32u(std::max(0., std::min(4e9, map.jump())));
    std::fill_n(marks, end - begin, 0);
    for (const z64s row : {-columns, z64s(0), columns})
        for (const z64s next : {row - 1, row, row + 1})
            for (z64s i = 0; i < end - begin; ++i) {
                const z32s one = heights[i], other = heights[i + next];
                const z32u step = z32u(std::max(one, other)) - z32u(std::min(one, other));
                marks[i] |= (mask[i + next] <= 0) | (step > jump);
            }
}

struct SeamVertex {
    zPoint3d64f point;
    z32s vertex; // of the mesh
    z8u map;
    bool isCut; // see below
    bool mayReachFar = true;
    z8u targetCount = 0;
    z32s targets[6] = {}; // where the edges lead that begin here; see moreTargets_
    z32s more = -1;
    z32s firstOpen = -1; // of these edges

    bool isClosed() const { return targetCount > 0 && firstOpen < 0; }
};
// That is open, or was.
struct SeamEdge {
    z32s from, to;
    z32s next; // open one that begins at the same vertex
    bool isNew;
    bool isOpen;
    zPoint3d64f normal; // of its facet
};

class Seams {
public:
    Seams(RvoJobQueue* queue, RvoGeomBcd* mesh, Items<MeshedMap> maps)
        : queue_(queue),
          mesh_(mesh),
          maps_(maps),
          places_(itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh)).data),
          near_(reachOf(maps, false)),
          far_(reachOf(maps, true)) {}

    zResult run() {
        TRY(findVertices());
        TRY(findEdges());
        TRY(closeGaps());
        TRY(findFarPoints());
        TRY(closeLoops());
        // What lies far apart is closed when nothing else is left: the sides of steps, which no sensor saw.
        reach_ = far_;
        TRY(closeGaps());
        TRY(closeLoops());
        return addFacets();
    }

private:
    struct Target {
        z32s to, next;
    };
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

    static constexpr z64s sliceSize = 1 << 10; // of long arrays, for the workers
    static z64s slicesOf(z64s count) { return (count + sliceSize - 1) / sliceSize; }

    // ---- what lies at the seams

    struct BorderPoint {
        zPoint3d32f place;
        z32s vertex;
        z8u map;
        bool isSeam;
    };

    // Hands over the vertices of a row that lie at the border of a surface.
    template <class Use> void findBorders(z32s m, z64s y, Use&& use) const {
        constexpr z64s blockSize = 256;
        const MeshedMap& map = maps_[m];
        const Map<z16s>& mask = map.mask;
        const zPoint3d32f* const points = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh_)).data;
        const zPoint3d32f* const first = // of the row
            std::partition_point(places_ + map.firstVertex, places_ + map.endVertex,
                                 [y](zPoint3d32f place) { return z64s(place.y) < y; });
        z32s vertex = z32s(first - places_);
        for (z64s begin = 0; begin < mask.columns; begin += blockSize) {
            const z64s end = std::min(begin + blockSize, mask.columns);
            const z64s inner = std::max<z64s>(begin, 1), endInner = std::min(end, mask.columns - 1);
            z32s marks[blockSize];
            std::fill_n(marks, blockSize, 1);
            if (y > 0 && y < mask.rows - 1 && inner < endInner)
                markBorders(map, y, inner, endInner, marks + (inner - begin));
            for (z64s x = begin; x < end; ++x) {
                if (mask.at(y, x) <= 0) continue;
                if (marks[x - begin]) use(BorderPoint{points[vertex], vertex, z8u(m), false});
                ++vertex;
            }
        }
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

    // Those at borders that come near to other maps. They are numbered cube by cube, so that neighbours lie
    // together in memory.
    zResult findVertices() {
        Buffer<BorderPoint> borders;
        z64s rows = 0;
        for (const MeshedMap& map : maps_) rows += map.mask.rows;
        TRY(gather(queue_, rows, borders, [&](z64s y, auto&& use) {
            z32s m = 0;
            while (y >= maps_[m].mask.rows) y -= maps_[m++].mask.rows;
            findBorders(m, y, use);
        }));
        TRY(keepSeams(borders));
        for (z32s i = 0; i < borders.size(); ++i) TRY(nearPoints_.add(borders[i].place, i));
        TRY(nearPoints_.sort(queue_));
        TRY(vertices_.allocate(borders.size()));
        TRY(order_.allocate(borders.size()));
        TRY(numbers_.allocate(RvoGeomBcd_VertexCount(mesh_)));
        return nearPoints_.renumber(queue_, [&](z32s border, z32s number) {
            const BorderPoint& p = borders[border];
            vertices_[number] = {toDouble(p.place), p.vertex, p.map, isCut(maps_[p.map], places_[p.vertex])};
            order_[border] = number;
            numbers_[p.vertex] = number + 1;
        });
    }

    zResult keepSeams(Buffer<BorderPoint>& borders) const {
        const auto each = [&](z64s m, auto&& use) {
            BorderPoint* p = std::partition_point(borders.begin(), borders.end(),
                                                  [m](const BorderPoint& point) { return point.map < m; });
            for (; p != borders.end() && p->map == m; ++p) use(*p);
        };
        const auto isFar = [this](zPoint3d32f p, zPoint3d32f q) {
            return lengthOf(toDouble(p) - toDouble(q)) >= far_ / 4;
        };
        constexpr zPoint3d32f nowhere = {1e30f, 0, 0};
        // One entry for each cube that a map's border runs through.
        PointCells cells(far_);
        zPoint3d32f last = nowhere;
        for (const BorderPoint& point : borders)
            if (isFar(point.place, last)) TRY(cells.add(last = point.place, point.map));
        TRY(cells.sort(queue_));
        TRY(runInBands(queue_, maps_.count, [&](z64s m) {
            zPoint3d32f asked = nowhere;
            bool isSeam = false;
            each(m, [&](BorderPoint& point) {
                if (isFar(point.place, asked)) {
                    isSeam = false;
                    asked = point.place;
                    cells.around(toDouble(asked), [&](z32s other, zPoint3d64f) { isSeam |= other != m; });
                }
                point.isSeam = isSeam;
            });
        }));
        const BorderPoint* const end = std::remove_if(borders.begin(), borders.end(),
                                                      [](const BorderPoint& point) { return !point.isSeam; });
        return borders.resize(end - borders.begin());
    }

    // The open ones that can have facets across steps.
    zResult findFarPoints() {
        for (const z32s number : order_) {
            SeamVertex& vertex = vertices_[number];
            if (vertex.isClosed()) continue;
            vertex.mayReachFar = vertex.isCut || isAtEnd(maps_[vertex.map], places_[vertex.vertex]);
            if (vertex.mayReachFar) TRY(farPoints_.add(toFloat(vertex.point), number));
        }
        return farPoints_.sort(queue_);
    }

    // The open edges between these vertices, in the order of the facets.
    zResult findEdges() {
        struct Side {
            z32s from, to, facet;
        };
        const Items<RvoBcdFacet> facets = facetsOf(mesh_);
        const zPoint3d32f* const normals = itemsOf<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh_)).data;
        Buffer<Side> sides;
        TRY(gather(queue_, slicesOf(facets.count), sides, [&](z64s slice, auto&& use) {
            for (z64s i = slice * sliceSize; i < std::min((slice + 1) * sliceSize, facets.count); ++i) {
                const z32s a = numbers_[facets[i].a], b = numbers_[facets[i].b], c = numbers_[facets[i].c];
                if (a && b) use(Side{a - 1, b - 1, z32s(i)});
                if (b && c) use(Side{b - 1, c - 1, z32s(i)});
                if (c && a) use(Side{c - 1, a - 1, z32s(i)});
            }
        }));
        TRY(edges_.reserve(sides.size()));
        for (const Side side : sides) TRY(join(side.from, side.to));
        for (const Side side : sides)
            if (!areJoined(side.to, side.from))
                TRY(open(side.from, side.to, toDouble(normals[side.facet]), false));
        return 1;
    }

    // ---- edges

    zResult join(z32s from, z32s to) {
        SeamVertex& vertex = vertices_[from];
        if (vertex.targetCount < std::ssize(vertex.targets)) {
            vertex.targets[vertex.targetCount++] = to;
            return 1;
        }
        return moreTargets_.append({to, std::exchange(vertex.more, z32s(moreTargets_.size()))});
    }
    bool areJoined(z32s from, z32s to) const {
        const SeamVertex& vertex = vertices_[from];
        const z32s* const end = vertex.targets + vertex.targetCount;
        if (std::find(vertex.targets, end, to) != end) return true;
        z32s i = vertex.more;
        while (i >= 0 && moreTargets_[i].to != to) i = moreTargets_[i].next;
        return i >= 0;
    }
    zResult open(z32s from, z32s to, zPoint3d64f normal, bool isNew) {
        const z32s edge = z32s(edges_.size());
        return edges_.append({from, to, std::exchange(vertices_[from].firstOpen, edge), isNew, true, normal});
    }
    void close(z32s edge) {
        edges_[edge].isOpen = false;
        z32s* link = &vertices_[edges_[edge].from].firstOpen;
        while (*link != edge) link = &edges_[*link].next;
        *link = edges_[edge].next;
    }
    z32s findOpen(z32s from, z32s to) const {
        z32s edge = vertices_[from].firstOpen;
        while (edge >= 0 && edges_[edge].to != to) edge = edges_[edge].next;
        return edge;
    }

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
        if (areJoined(edge.from, tip) || areJoined(tip, edge.to)) return false;
        if (!areNeighbours(u, w) || !areNeighbours(v, w)) return false;
        if (reach_ > near_ && isSeenThrough(maps_, 1. / 3 * (u.point + v.point + w.point))) return false;
        const zPoint3d64f middle = 0.5 * (u.point + v.point);
        constexpr z64f sharpest = -0.3; // cosine of the angle between neighbouring facets
        const zPoint3d64f normal = normalOf(edge, tip);
        if (dot(normal, edge.normal) < sharpest) return false;
        if (w.targetCount == 0) return true;
        bool isBeyond = false;
        for (z32s i = w.firstOpen; i >= 0; i = edges_[i].next) {
            const SeamEdge& own = edges_[i];
            const zPoint3d64f outwards = cross(vertices_[own.to].point - w.point, own.normal);
            isBeyond |=
                dot(outwards, middle - w.point) > -0.1 * lengthOf(outwards) * lengthOf(middle - w.point) ||
                own.to == edge.from;
            if (dot(normal, own.normal) < sharpest) return false;
        }
        return isBeyond || areJoined(edge.to, tip);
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
        z64f narrowest = 2, farthest = 1.0001 * reach_ * reach_;
        const SeamVertex &from = vertices_[edge.from], &to = vertices_[edge.to];
        const bool needsOther = !edge.isNew && from.map == to.map && !(from.isCut && to.isCut);
        const auto consider = [&](z32s tip, zPoint3d64f w) {
            const zPoint3d64f toU = u - w, toV = v - w;
            if (std::max(dot(toU, toU), dot(toV, toV)) > farthest) return; // most of them
            const z64f lengthU = lengthOf(toU), lengthV = lengthOf(toV);
            if (!(lengthU > 0 && lengthV > 0 && lengthU <= reach_ && lengthV <= reach_)) return;
            const z64f cosine = dot(toU, toV) / (lengthU * lengthV);
            if (cosine >= narrowest || (needsOther && vertices_[tip].map == from.map) || !fits(edge, tip))
                return;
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

    zResult closeGaps() {
        const z32s given = z32s(edges_.size());
        TRY(candidates_.allocate(given));
        TRY(runInBands(queue_, given, [&](z64s i) {
            const z32s edge = z32s(i);
            const bool isWanted = edges_[edge].isOpen && (reach_ == near_ || !isOwnHole(edge));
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
            if (!edges_[next.edge].isOpen) continue;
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
        for (z32s i = first; i < edges_.size(); ++i) TRY(search(i));
        return 1;
    }
    zResult add(const z32s (&corners)[3], zPoint3d64f normal) {
        const auto numberOf = [&](z32s i) { return vertices_[corners[i]].vertex; };
        TRY(facets_.append({numberOf(0), numberOf(1), numberOf(2)}));
        TRY(normals_.append(toFloat(normal)));
        for (z32s i = 0; i < 3; ++i) {
            const z32s from = corners[i], to = corners[(i + 1) % 3], opposite = findOpen(to, from);
            TRY(join(from, to));
            if (opposite >= 0)
                close(opposite);
            else
                TRY(open(from, to, normal, true));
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
            while (edges_[i].isOpen && findLoop(i, loop)) {
                while (loop.count >= 3) {
                    const z32s ear = findEar(loop);
                    if (ear < 0) break;
                    const z32s tip = loop.at(ear), last = loop.at(ear - 1), next = loop.at(ear + 1);
                    TRY(add({tip, last, next}, normalOf(edges_[findOpen(last, tip)], next)));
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
        TRY(vertices_.append({middle, vertex, beside.map, true}));
        for (z32s i = 0; i < loop.count; ++i) {
            const SeamEdge edge = edges_[findOpen(loop.at(i), loop.at(i + 1))];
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
            edge = vertices_[at].firstOpen;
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
            if (vertex.map != first.map || edges_[findOpen(loop.at(i), loop.at(i + 1))].isNew) return true;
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
            if (loop.count > 3 && (areJoined(last, next) || areJoined(next, last))) continue;
            const SeamEdge &before = edges_[findOpen(last, tip)], &after = edges_[findOpen(tip, next)];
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
    const zPoint3d32f* places_; // the pixels of the vertices, until the mesh gets others
    z64f near_, far_;
    z64f reach_ = near_;   // of these, for now
    Buffer<z32s> numbers_; // of the mesh's vertices: 1 more than in vertices_, or 0
    Buffer<SeamVertex> vertices_;
    Buffer<z32s> order_;         // their numbers in the order of the mesh
    Buffer<Target> moreTargets_; // for which a vertex has no room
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
