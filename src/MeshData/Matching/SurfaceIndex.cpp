// Facets that follow each other in a mesh mostly hang together: up to eight of them are a run. The runs are
// sorted along a curve that fills space: a cube after the other, each cut in eight. So every eight that
// follow each other lie close together, and so do every eight such groups. Their boxes are a tree, and a
// search compares eight of them at a time.
#include "MeshData/Matching/SurfaceIndex.x.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/WideLoops.h"
#include "Utilities/DigitSort.h"

#include <algorithm>
#include <cmath>

namespace {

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

// In floats, as meshes keep them. GCC 12 forgets to round where it makes this inline.
[[gnu::noinline]] zPoint3d32f normalOf(zPoint3d64f area) { return toFloat(1 / lengthOf(area) * area); }

// Whether a point lies farther from a triangle's plane, or beyond one of its edges, than the limit. That
// takes neither a root nor a division nor a branch, so it costs much less than the nearest point.
bool isBeyond(zPoint3d64f p, zPoint3d64f a, zPoint3d64f b, zPoint3d64f c, zPoint3d64f area,
              z64f squaredLimit) {
    const zPoint3d64f u = b - a, v = c - a, w = p - a, across = c - b;
    const z64f uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), wu = dot(w, u), wv = dot(w, v);
    const z64f size = dot(area, area), above = dot(w, area), limit = squaredLimit * size - above * above;
    const z64f ofB = vv * wu - uv * wv, ofC = uu * wv - uv * wu; // shares of the corners, times size
    const auto isOut = [limit](z64f share, z64f edge) {
        const z64f beside = std::min(share, 0.0);
        return beside * beside > limit * edge;
    };
    const bool isWide = size >= 1e-8 * uu * vv; // needles are too thin to tell
    return isWide &
           (isOut(size - ofB - ofC, dot(across, across)) | isOut(ofB, vv) | isOut(ofC, uu) | (limit < 0));
}

// ---- the order of the facets

constexpr z32s cellBits = 10; // for each axis
constexpr z32u lastPlace = (z32u(1) << (3 * cellBits)) - 1;

z32u spread(z32u cell) { // its bits to every third place
    cell = (cell | cell << 16) & 0x030000FF;
    cell = (cell | cell << 8) & 0x0300F00F;
    cell = (cell | cell << 4) & 0x030C30C3;
    return (cell | cell << 2) & 0x09249249;
}

bool shareCorner(const RvoBcdFacet& f, const RvoBcdFacet& g) {
    const auto isCorner = [&g](z32s corner) { return (corner == g.a) | (corner == g.b) | (corner == g.c); };
    return isCorner(f.a) | isCorner(f.b) | isCorner(f.c);
}

}

// Calls use(first, count) for the runs among the facets 8 block to 8 block + 7.
template <class Use> void SurfaceIndex::eachRun(z64s block, Use&& use) const {
    const z64s end = std::min((block + 1) * lanes, facets_.count);
    for (z64s first = block * lanes, next = first; first < end; first = std::max(next, first + 1)) {
        const auto hangsOn = [&](z64s facet) {
            return facet >= first && shareCorner(facets_[facet], facets_[next]);
        };
        // In grids every second facet lies beside the one before the last.
        for (next = first; next < end && isValid(facets_[next], z32s(vertices_.count)); ++next)
            if (next > first && !hangsOn(next - 1) && !hangsOn(next - 2)) break;
        if (next > first) use(z32s(first), z32s(next - first));
    }
}

zResult SurfaceIndex::makeRuns(RvoJobQueue* queue) {
    RvoBcdRange r;
    TRY(findRange(queue, vertices_, facets_, r));
    const zPoint3d64f low = low_ = {r.minimumX, r.minimumY, r.minimumZ};
    high_ = {r.maximumX, r.maximumY, r.maximumZ};
    const zPoint3d64f size = high_ - low;
    extent_ = lengthOf(size);
    const z64f cells = ((1 << cellBits) - 1) / std::max({size.x, size.y, size.z, 1e-30});
    const auto cellOf = [&](z64f at, z64f least) {
        return spread(z32u(std::clamp((at - least) * cells, 0.0, (1 << cellBits) - 1.0)));
    };

    Buffer<z32s> ends; // of the runs of each block
    TRY(ends.allocate((facets_.count + lanes - 1) / lanes));
    TRY(runInBands(queue, ends.size(), [&](z64s i) { eachRun(i, [&](z32s, z32s) { ++ends[i]; }); }));
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    TRY(runs_.allocate(ends.empty() ? 0 : ends[ends.size() - 1]));
    return runInBands(queue, ends.size(), [&](z64s i) {
        z32s next = i > 0 ? ends[i - 1] : 0;
        eachRun(i, [&](z32s first, z32s count) {
            const zPoint3d32f at = vertices_[facets_[first].a];
            const z32u place = cellOf(at.x, low.x) | cellOf(at.y, low.y) << 1 | cellOf(at.z, low.z) << 2;
            runs_[next++] = {place, first, count};
        });
    });
}

zResult SurfaceIndex::makeBoxes(RvoJobQueue* queue, bool sortsByNormals) {
    z64s count = runs_.size(), total = 0;
    levelCount_ = 0;
    do {
        count = (count + lanes - 1) / lanes;
        levels_[levelCount_++] = total;
        total += count;
    } while (count > 1);
    TRY(boxes_.allocate(total));
    TRY(normals_.allocate(sortsByNormals ? total : 0));

    const auto make = [&](RvoJobQueue* queue, z32s level, z64s belowCount, auto&& boxesBelow) {
        return runInBands(queue, (belowCount + lanes - 1) / lanes, [&](z64s i) {
            const z64s group = levels_[level] + i;
            for (z32s lane = 0; lane < lanes; ++lane) {
                const z64s below = i * lanes + lane;
                const auto [box, normals] = below < belowCount ? boxesBelow(below) : std::pair<Box, Box>();
                boxes_[group].set(lane, box);
                if (sortsByNormals) normals_[group].set(lane, normals);
            }
        });
    };
    TRY(make(queue, 0, runs_.size(), [&](z64s run) {
        return std::pair(boxOf(runs_[run]), sortsByNormals ? normalsOf(runs_[run]) : Box());
    }));
    for (z32s level = 1; level < levelCount_; ++level)
        TRY(make(nullptr, level, levels_[level] - levels_[level - 1], [&](z64s i) {
            const z64s below = levels_[level - 1] + i;
            return std::pair(boxes_[below].whole(), sortsByNormals ? normals_[below].whole() : Box());
        }));
    return 1;
}

zResult SurfaceIndex::build(RvoGeomBcd* mesh, bool sortsByNormals) {
    return build(mesh->JobQueue, verticesOf(mesh), facetsOf(mesh), sortsByNormals);
}

zResult SurfaceIndex::build(RvoJobQueue* queue, Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets,
                            bool sortsByNormals) {
    vertices_ = vertices;
    facets_ = facets;
    runs_.clear();
    extent_ = 0;
    if (vertices_.count == 0) return 1;
    TRY(makeRuns(queue));
    if (runs_.empty()) return 1;
    Buffer<Run> scratch;
    TRY(scratch.allocate(runs_.size()));
    TRY(sortByDigits(queue, runs_, scratch, lastPlace, [](const Run& run) { return run.place; }));
    return makeBoxes(queue, sortsByNormals);
}

// ---- boxes

SurfaceIndex::Box SurfaceIndex::Box::of(zPoint3d64f p) {
    const zPoint3d32f at = toFloat(p);
    return {{at.x, at.y, at.z}, {at.x, at.y, at.z}};
}

z32f SurfaceIndex::Box::squaredDistanceTo(const Box& other) const {
    z32f squared = 0;
    for (z32s axis = 0; axis < 3; ++axis) {
        const z32f outside = std::max({low[axis] - other.high[axis], other.low[axis] - high[axis], 0.0f});
        squared += outside * outside;
    }
    return squared;
}

void SurfaceIndex::Boxes::set(z32s lane, const Box& box) {
    for (z32s axis = 0; axis < 3; ++axis) {
        low[axis][lane] = box.low[axis];
        high[axis][lane] = box.high[axis];
    }
}

SurfaceIndex::Box SurfaceIndex::Boxes::whole() const {
    Box box;
    for (z32s axis = 0; axis < 3; ++axis)
        for (z32s lane = 0; lane < lanes; ++lane) {
            box.low[axis] = std::min(box.low[axis], low[axis][lane]);
            box.high[axis] = std::max(box.high[axis], high[axis][lane]);
        }
    return box;
}

// Calls use(lane, squared distance) for the boxes within reach of another one.
template <class Use> void SurfaceIndex::Boxes::eachNear(const Box& box, z32f reach, Use&& use) const {
    Lanes squared = {};
    for (z32s axis = 0; axis < 3; ++axis) {
        const Lanes below = low[axis] - box.high[axis], above = box.low[axis] - high[axis];
        const Lanes outside = below > above ? below : above;
        squared += outside > 0 ? outside * outside : Lanes{};
    }
    using Flags [[gnu::vector_size(sizeof(Lanes))]] = z32s;
    using Pairs [[gnu::vector_size(sizeof(Lanes))]] = z64u;
    const Pairs pairs = reinterpret_cast<Pairs>((squared <= reach) & Flags{1, 2, 4, 8, 16, 32, 64, 128});
    const z64u both = pairs[0] | pairs[1] | pairs[2] | pairs[3]; // a bit for each lane that is near
    for (z32u flags = z32u(both | both >> 32); flags != 0; flags &= flags - 1) {
        const z32s lane = std::countr_zero(flags);
        use(lane, squared[lane]);
    }
}

SurfaceIndex::Box SurfaceIndex::boxOf(z32s facet) const {
    const RvoBcdFacet f = facets_[facet];
    const zPoint3d32f a = vertices_[f.a], b = vertices_[f.b], c = vertices_[f.c];
    return {{std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}), std::min({a.z, b.z, c.z})},
            {std::max({a.x, b.x, c.x}), std::max({a.y, b.y, c.y}), std::max({a.z, b.z, c.z})}};
}

SurfaceIndex::Box SurfaceIndex::boxOf(const Run& run) const {
    Box box = boxOf(run.first);
    for (z32s i = 1; i < run.count; ++i) box.include(boxOf(run.first + i));
    return box;
}

// Those of facets without an area don't count.
SurfaceIndex::Box SurfaceIndex::normalsOf(const Run& run) const {
    Box box;
    for (z32s i = run.first; i < run.first + run.count; ++i) {
        const zPoint3d64f area = triangleOf(i).area;
        if (const z64f length = lengthOf(area); length > 0) box.include(Box::of(1 / length * area));
    }
    return box;
}

// ---- searches

constexpr z64f leastCosine = 0.5; // of facets that count to the normal that is searched for

// A flat face can have very many facets near the point, all facing another way.
bool SurfaceIndex::mayFace(z64s group, z32s lane, zPoint3d64f normal) const {
    if (normals_.empty()) return true;
    const Boxes& normals = normals_[group];
    const auto most = [&](z32s axis, z64f part) {
        return part * (part < 0 ? normals.low[axis][lane] : normals.high[axis][lane]);
    };
    const bool isAny = dot(normal, normal) == 0;
    return isAny || most(0, normal.x) + most(1, normal.y) + most(2, normal.z) > leastCosine - 1e-5;
}

// Squared, for boxes. They are compared in floats: none may be missed for that.
z32f SurfaceIndex::reachOf(z64f limit, const Box& box) const {
    const auto farthest = [&](z32s axis) {
        return std::max(std::abs(box.low[axis]), std::abs(box.high[axis]));
    };
    const z64f reach = limit + 1e-6 * (extent_ + farthest(0) + farthest(1) + farthest(2));
    return z32f(std::min(1.000001 * reach * reach, 1e38));
}

// Calls look(run) for the runs within reach of a box, the nearest first, until it returns false; look may
// shorten the reach.
template <class Look>
bool SurfaceIndex::eachRunNear(const Box& box, const z32f& reach, Look&& look, zPoint3d64f normal) const {
    struct Waiting {
        z32f distance; // squared
        z32s level;    // of the boxes; -1 is a run
        z32s index;
    } waiting[lanes * mostLevels];
    z32s count = 0;
    waiting[count++] = {0, levelCount_ - 1, 0};
    while (count > 0) {
        const Waiting next = waiting[--count];
        if (next.distance > reach) continue;
        if (next.level < 0) {
            if (!look(runs_[next.index])) return false;
            continue;
        }
        const z32s first = count; // the nearest one comes last, and is looked at first
        const z64s group = levels_[next.level] + next.index;
        boxes_[group].eachNear(box, reach, [&](z32s lane, z32f distance) {
            if (!mayFace(group, lane, normal)) return;
            z32s place = count++;
            for (; place > first && waiting[place - 1].distance < distance; --place)
                waiting[place] = waiting[place - 1];
            waiting[place] = {distance, next.level - 1, next.index * lanes + lane};
        });
    }
    return true;
}

// The same for facets.
template <class Look>
void SurfaceIndex::eachNear(const Box& box, const z32f& reach, Look&& look, zPoint3d64f normal) const {
    eachRunNear(
        box, reach,
        [&](const Run& run) {
            for (z32s i = run.first; i < run.first + run.count; ++i)
                if (boxOf(i).squaredDistanceTo(box) <= reach) look(i);
            return true;
        },
        normal);
}

struct SurfaceIndex::Search {
    Search(const SurfaceIndex& index, zPoint3d64f p, zPoint3d64f normal, z64f limit, NearestPoint& nearest)
        : p(p),
          normal(normal),
          at(Box::of(p)),
          least(limit * limit),
          reach(index.reachOf(limit, at)),
          nearest(nearest) {
        nearest.facet = -1;
    }

    zPoint3d64f p, normal;
    Box at;
    z64f least; // squared distance that counts
    z32f reach; // of boxes with such points
    NearestPoint& nearest;
};

SurfaceIndex::Triangle SurfaceIndex::triangleOf(z32s facet) const {
    const RvoBcdFacet f = facets_[facet];
    const zPoint3d64f a = toDouble(vertices_[f.a]), b = toDouble(vertices_[f.b]),
                      c = toDouble(vertices_[f.c]);
    return {a, b, c, cross(b - a, c - a)};
}

void SurfaceIndex::lookAt(z32s facet, Search& search) const {
    const auto [a, b, c, area] = triangleOf(facet);
    if (!(dot(area, area) > 0) || isBeyond(search.p, a, b, c, area, search.reach)) return;
    const zPoint3d64f normal = toDouble(normalOf(area));
    if (dot(normal, search.normal) < leastCosine && dot(search.normal, search.normal) != 0) return;
    const zPoint3d64f on = nearestOnTriangle(search.p, a, b, c, normal);
    const z64f distance = dot(on - search.p, on - search.p);
    const z32s found = search.nearest.facet;
    if (distance > search.least || (found >= 0 && distance == search.least && facet > found)) return;
    search.least = distance;
    search.reach = reachOf(std::sqrt(distance), search.at);
    search.nearest = {on, normal, distance, facet};
}

[[gnu::flatten]] WIDE_LOOPS void SurfaceIndex::lookAround(z32s start, Search& search) const {
    if (empty()) return;
    if (start >= 0) lookAt(start, search);
    eachNear(
        search.at, search.reach, [&](z32s facet) { lookAt(facet, search); }, search.normal);
}

bool SurfaceIndex::find(zPoint3d64f p, zPoint3d64f normal, z64f limit, NearestPoint* nearest) const {
    Search search(*this, p, normal, limit, *nearest);
    lookAround(-1, search);
    return nearest->facet >= 0;
}

// ---- searches for several points

struct SurfaceIndex::NearFacets {
    static constexpr z32s most = 64 * lanes;

    void add(z32s facet, const Box& box) {
        boxes[count / lanes].set(count % lanes, box);
        facets[count++] = facet;
    }

    Boxes boxes[most / lanes];
    z32s facets[most];
    z32s count = 0;
};

// Takes the facets that are within the limit of some member. False when there are too many.
bool SurfaceIndex::collect(const PointBatch& batch, z64f limit, NearFacets& near) const {
    if (empty()) return false;
    Box box;
    for (z32s i = 0; i < batch.count; ++i) box.include(Box::of(batch.members[i].point));
    const bool isWhole = eachRunNear(box, reachOf(limit, box), [&](const Run& run) {
        if (near.count + run.count > near.most) return false;
        for (z32s i = run.first; i < run.first + run.count; ++i) near.add(i, boxOf(i));
        return true;
    });
    for (z32s i = near.count; i % lanes != 0; ++i) near.boxes[i / lanes].set(i % lanes, {});
    return isWhole;
}

// Neighbours are about as far from the surface as the batch before. Those that are farther search alone.
[[gnu::flatten]] WIDE_LOOPS void SurfaceIndex::find(PointBatch& batch, z64f limit) const {
    const z64f usual = std::min(1.2 * batch.farthest, limit);
    NearFacets near;
    const bool isWhole = collect(batch, usual, near);
    z64f farthest = 0;
    z32s last = -1;
    for (z32s i = 0; i < batch.count; ++i) {
        auto& [point, normal, nearest] = batch.members[i];
        const z32s start = nearest.facet >= 0 ? nearest.facet : last;
        Search search(*this, point, normal, usual, nearest);
        if (isWhole)
            for (z32s k = 0; k * lanes < near.count; ++k)
                near.boxes[k].eachNear(search.at, search.reach, [&](z32s lane, z32f) {
                    lookAt(near.facets[k * lanes + lane], search);
                });
        if (nearest.facet < 0) {
            Search alone(*this, point, normal, limit, nearest);
            lookAround(start, alone);
        }
        if (nearest.facet < 0) continue;
        last = nearest.facet;
        farthest = std::max(farthest, nearest.squaredDistance);
    }
    if (last >= 0) batch.farthest = std::sqrt(farthest);
}

// ---- sides

// Visits the normals of the facets that meet in a point of the surface.
template <class Visit> void SurfaceIndex::eachAt(zPoint3d64f p, Visit&& visit) const {
    const z64f extent = extent_ + lengthOf(p);
    const z64f least = 1e-6 * extent; // floats are that exact
    const Box at = Box::of(p);
    eachNear(at, reachOf(least, at), [&](z32s facet) {
        const auto [a, b, c, area] = triangleOf(facet);
        if (!(dot(area, area) > 0)) return;
        const zPoint3d64f normal = toDouble(normalOf(area)), on = nearestOnTriangle(p, a, b, c, normal);
        if (dot(on - p, on - p) <= least * least) visit(normal);
    });
}

// Across from an edge or a corner, the way to the point is a sum of the normals around, all with a positive
// factor. So one of them leans at least as far from the nearest normal as the way does.
z32s SurfaceIndex::sideOf(zPoint3d64f p, const NearestPoint& nearest) const {
    constexpr z32s most = 64; // more facets are looked for anew
    zPoint3d64f around[most];
    z32s count = 0;
    const zPoint3d64f way = normalized(p - nearest.point);
    zPoint3d64f best = nearest.normal;
    eachAt(nearest.point, [&](zPoint3d64f normal) {
        if (std::abs(dot(normal, way)) > std::abs(dot(best, way))) best = normal;
        if (count < most) around[count] = normal;
        ++count;
    });
    const z32s side = dot(best, way) < 0 ? -1 : 1;
    const z64f along = std::abs(dot(best, way));
    const zPoint3d64f aside = way - side * along * best;
    constexpr z64f straight = 0.05; // tangent: so near to its normal, a facet lies across from the point
    if (lengthOf(aside) <= straight * along) return side;
    const auto leansEnough = [&](zPoint3d64f normal) {
        const z64f lean = side * dot(normal, aside);
        return lean > 0 && lean * along >= 0.999 * dot(normal, best) * dot(aside, aside);
    };
    bool isAcross = std::any_of(around, around + std::min(count, most), leansEnough);
    if (count > most) eachAt(nearest.point, [&](zPoint3d64f normal) { isAcross |= leansEnough(normal); });
    return isAcross ? side : 0;
}

bool SurfaceIndex::hides(zPoint3d64f p, zPoint3d64f view) const {
    constexpr z64f start = 0.01, touching = 0.0025; // of the extent
    if (lengthOf(view) == 0) return false;
    for (z64f gone = start * extent_; gone < extent_;) {
        NearestPoint nearest;
        if (!find(p + gone * view, {}, 0.5 * extent_, &nearest)) break;
        const z64f distance = std::sqrt(nearest.squaredDistance);
        if (distance < touching * extent_) return true;
        gone += distance;
    }
    return false;
}
