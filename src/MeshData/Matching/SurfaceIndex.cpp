// The facets are sorted along a curve that fills space: a cube after the other, each cut in eight. So every
// eight that follow each other lie close together, and so do every eight such groups. Their boxes are a tree,
// and a search compares eight of them at a time.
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

// ---- the order of the facets

constexpr z32s cellBits = 10; // for each axis
constexpr z32u noPlace = z32u(1) << (3 * cellBits);

z32u spread(z32u cell) { // its bits to every third place
    cell = (cell | cell << 16) & 0x030000FF;
    cell = (cell | cell << 8) & 0x0300F00F;
    cell = (cell | cell << 4) & 0x030C30C3;
    return (cell | cell << 2) & 0x09249249;
}

zPoint3d64f areaOf(zPoint3d32f a, zPoint3d32f b, zPoint3d32f c) {
    return cross(toDouble(b) - toDouble(a), toDouble(c) - toDouble(a));
}

}

// Facets without an area are left out.
zResult SurfaceIndex::sortFacets(RvoGeomBcd* mesh) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const RvoBcdRange r = rangeOf(vertices.data, vertices.count);
    const zPoint3d64f low = {r.minimumX, r.minimumY, r.minimumZ};
    const zPoint3d64f size = zPoint3d64f{r.maximumX, r.maximumY, r.maximumZ} - low;
    extent_ = lengthOf(size);
    const z64f cells = ((1 << cellBits) - 1) / std::max({size.x, size.y, size.z, 1e-30});

    struct Entry {
        z32u place; // along the curve
        z32s facet;
    };
    Buffer<Entry> entries, scratch;
    TRY(entries.allocate(facets.count));
    TRY(scratch.allocate(facets.count));
    TRY(runInBands(mesh->JobQueue, facets.count, [&](z64s i) {
        entries[i] = {noPlace, z32s(i)};
        const RvoBcdFacet f = facets[i];
        if (!isValid(f, z32s(vertices.count))) return;
        const zPoint3d32f a = vertices[f.a], b = vertices[f.b], c = vertices[f.c];
        if (!(lengthOf(areaOf(a, b, c)) > 0)) return;
        const auto cellOf = [&](z64f sum, z64f least) {
            return spread(z32u(std::clamp((sum / 3 - least) * cells, 0.0, (1 << cellBits) - 1.0)));
        };
        entries[i].place = cellOf(z64f(a.x) + b.x + c.x, low.x) | cellOf(z64f(a.y) + b.y + c.y, low.y) << 1 |
                           cellOf(z64f(a.z) + b.z + c.z, low.z) << 2;
    }));
    TRY(sortByDigits(mesh->JobQueue, entries, scratch, noPlace,
                     [](const Entry& entry) { return entry.place; }));
    z64s count = entries.size();
    while (count > 0 && entries[count - 1].place == noPlace) --count;

    TRY(points_.allocate(vertices.count));
    std::copy(vertices.begin(), vertices.end(), points_.begin());
    TRY(facets_.allocate(count));
    return runInBands(mesh->JobQueue, count, [&](z64s i) {
        const RvoBcdFacet f = facets[entries[i].facet];
        const zPoint3d64f area = areaOf(vertices[f.a], vertices[f.b], vertices[f.c]);
        facets_[i] = {f.a, f.b, f.c, entries[i].facet, toFloat(1 / lengthOf(area) * area)};
    });
}

SurfaceIndex::Triangle SurfaceIndex::triangleOf(const Facet& facet) const {
    const zPoint3d32f a = points_[facet.a], b = points_[facet.b], c = points_[facet.c];
    return {toDouble(a), toDouble(b), toDouble(c), toDouble(facet.normal)};
}

zResult SurfaceIndex::makeBoxes(RvoJobQueue* queue) {
    z64s count = facets_.size(), total = 0;
    levelCount_ = 0;
    do {
        count = (count + lanes - 1) / lanes;
        levels_[levelCount_++] = total;
        total += count;
    } while (count > 1);
    TRY(boxes_.allocate(total));

    for (z32s level = 0; level < levelCount_; ++level) {
        const z64s first = levels_[level], end = level + 1 < levelCount_ ? levels_[level + 1] : total;
        TRY(runInBands(queue, end - first, [&](z64s i) {
            for (z32s lane = 0; lane < lanes; ++lane) {
                const Box box = boxBelow(level, i * lanes + lane);
                for (z32s axis = 0; axis < 3; ++axis) {
                    boxes_[first + i].low[axis][lane] = box.low[axis];
                    boxes_[first + i].high[axis][lane] = box.high[axis];
                }
            }
        }));
    }
    return 1;
}

SurfaceIndex::Box SurfaceIndex::boxBelow(z32s level, z64s index) const {
    Box box;
    const auto include = [&box](z32s axis, z32f low, z32f high) {
        box.low[axis] = std::min(box.low[axis], low);
        box.high[axis] = std::max(box.high[axis], high);
    };
    if (level == 0 && index < facets_.size()) {
        for (const z32s corner : {facets_[index].a, facets_[index].b, facets_[index].c}) {
            const zPoint3d32f p = points_[corner];
            include(0, p.x, p.x);
            include(1, p.y, p.y);
            include(2, p.z, p.z);
        }
    } else if (level > 0 && levels_[level - 1] + index < levels_[level]) {
        const Boxes& boxes = boxes_[levels_[level - 1] + index];
        for (z32s axis = 0; axis < 3; ++axis)
            for (z32s lane = 0; lane < lanes; ++lane)
                include(axis, boxes.low[axis][lane], boxes.high[axis][lane]);
    }
    return box;
}

zResult SurfaceIndex::build(RvoGeomBcd* mesh) {
    facets_.clear();
    boxes_.clear();
    if (facetsOf(mesh).count == 0) return 1;
    TRY(sortFacets(mesh));
    return facets_.empty() ? 1 : makeBoxes(mesh->JobQueue);
}

// Calls look(triangle) for all whose boxes are within the limit, the nearest first; look may lower it.
template <class Look>
void SurfaceIndex::eachNear(zPoint3d64f p, const z64f& squaredLimit, Look&& look) const {
    const z32f at[] = {z32f(p.x), z32f(p.y), z32f(p.z)};
    // Boxes are compared in floats: none may be missed for that.
    const z64f slack = 1e-6 * (extent_ + lengthOf(p));
    const auto reachOf = [slack](z64f squared) {
        const z64f limit = std::sqrt(squared) + slack;
        return z32f(std::min(1.000001 * limit * limit, 1e38));
    };
    struct Waiting {
        z32f distance; // squared
        z32s level;    // of the boxes; -1 is a triangle
        z32s index;
    } waiting[lanes * mostLevels];
    z32s count = 0;
    z32f reach = reachOf(squaredLimit);
    waiting[count++] = {0, levelCount_ - 1, 0};
    while (count > 0) {
        const Waiting next = waiting[--count];
        if (next.distance > reach) continue;
        if (next.level < 0) {
            look(next.index);
            reach = reachOf(squaredLimit);
            continue;
        }
        const Boxes& boxes = boxes_[levels_[next.level] + next.index];
        Lanes distances = {};
        for (z32s axis = 0; axis < 3; ++axis) {
            const Lanes below = boxes.low[axis] - at[axis], above = at[axis] - boxes.high[axis];
            const Lanes outside = below > above ? below : above;
            distances += outside > 0 ? outside * outside : Lanes{};
        }
        const z32s first = count; // the nearest one comes last, and is looked at first
        for (z32s lane = 0; lane < lanes; ++lane) {
            if (!(distances[lane] <= reach)) continue;
            z32s place = count++;
            for (; place > first && waiting[place - 1].distance < distances[lane]; --place)
                waiting[place] = waiting[place - 1];
            waiting[place] = {distances[lane], next.level - 1, next.index * lanes + lane};
        }
    }
}

[[gnu::flatten]] WIDE_LOOPS bool SurfaceIndex::find(zPoint3d64f p, zPoint3d64f normal, z64f limit, z32s place,
                                                    NearestPoint* nearest) const {
    if (empty()) return false;
    constexpr z64f leastCosine = 0.5;
    const bool anyNormal = dot(normal, normal) == 0;
    z64f least = limit * limit;
    bool isFound = false;
    const auto look = [&](z32s i) {
        const Triangle t = triangleOf(facets_[i]);
        if (!anyNormal && dot(t.normal, normal) < leastCosine) return;
        const zPoint3d64f on = nearestOnTriangle(p, t.a, t.b, t.c, t.normal);
        const z64f distance = dot(on - p, on - p);
        const z32s number = facets_[i].number;
        if (distance > least || (isFound && distance == least && number > nearest->facet)) return;
        isFound = true;
        least = distance;
        *nearest = {on, t.normal, distance, number, i};
    };
    if (place >= 0 && place < facets_.size()) look(place);
    eachNear(p, least, look);
    return isFound;
}

// Visits the normals of the facets that meet in a point of the surface.
template <class Visit> void SurfaceIndex::eachAt(zPoint3d64f p, Visit&& visit) const {
    const z64f extent = extent_ + lengthOf(p);
    const z64f least = 1e-12 * extent * extent; // floats are that exact
    eachNear(p, least, [&](z32s i) {
        const Triangle t = triangleOf(facets_[i]);
        const zPoint3d64f on = nearestOnTriangle(p, t.a, t.b, t.c, t.normal);
        if (dot(on - p, on - p) <= least) visit(t.normal);
    });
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
