// Vertical lines tell how many bodies lie around each of their points.
#include "VolumeGeometry/BodyOverlaps.x.h"

#include "Utilities/Vector.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr z64f lines = 200;                  // across the larger side
constexpr z64f startX = 0.5, startY = 0.637; // in steps: beside edges that run along or at 45 degrees

struct Crossing {
    z64s line;
    z64f z;
    z32s bodies; // more of them above it
};

// Adds where lines go through a facet, whose corners count from the first line's corner of the mesh.
zResult addCrossings(Buffer<Crossing>& crossings, zPoint3d64f a, zPoint3d64f b, zPoint3d64f c, z64f step,
                     z32s outside) {
    const auto firstFrom = [&](z64f place, z64f start) { return z64s(std::ceil(place / step - start)); };
    const zPoint3d64f normal = cross(b - a, c - a);
    if (normal.z == 0 || !std::isfinite(lengthOf(normal))) return 1;
    const auto [front, back] = std::minmax({a.y, b.y, c.y});
    for (z64s row = firstFrom(front, startY); row < firstFrom(back, startY); ++row) {
        const z64f y = (z64f(row) + startY) * step;
        z64f left = HUGE_VAL, right = -HUGE_VAL; // of the row in the facet
        for (const auto& [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
            if ((from.y < y) == (to.y < y)) continue;
            const z64f x = from.x + (y - from.y) / (to.y - from.y) * (to.x - from.x);
            left = std::min(left, x), right = std::max(right, x);
        }
        if (left > right) continue;
        for (z64s column = firstFrom(left, startX) - 1; column <= firstFrom(right, startX); ++column) {
            const zPoint3d64f p = {(z64f(column) + startX) * step, y, 0};
            // Where a line meets an edge, the facets on both sides have to agree whose it is.
            const auto isLeft = [&](const zPoint3d64f& from, const zPoint3d64f& to) {
                const bool isForwards = std::tie(from.x, from.y, from.z) < std::tie(to.x, to.y, to.z);
                const zPoint3d64f &first = isForwards ? from : to, &last = isForwards ? to : from;
                return isForwards == (cross(last - first, p - first).z >= 0);
            };
            if (isLeft(a, b) != isLeft(b, c) || isLeft(b, c) != isLeft(c, a)) continue;
            const z64f z = a.z - (normal.x * (p.x - a.x) + normal.y * (p.y - a.y)) / normal.z;
            TRY(crossings.append({row * z64s(2 * lines) + column, z, normal.z < 0 ? outside : -outside}));
        }
    }
    return 1;
}

}

zResult findOverlaps(Items<zPoint3d32f> points, Items<RvoBcdFacet> facets, bool isInsideOut, z64f low,
                     z64f high, BodyOverlaps& found) {
    found = {};
    RvoBcdRange range;
    TRY(findRange(nullptr, points, facets, range));
    const zPoint3d64f from = {range.minimumX, range.minimumY, 0};
    const z64f step = std::max(range.maximumX - from.x, range.maximumY - from.y) / lines;
    if (!(step > 0 && step < HUGE_VAL)) return 1;
    Buffer<Crossing> crossings;
    for (const RvoBcdFacet& f : facets) {
        if (!isValid(f, z32s(points.count))) continue;
        const auto at = [&](z32s vertex) { return toDouble(points[vertex]) - from; };
        TRY(addCrossings(crossings, at(f.a), at(f.b), at(f.c), step, isInsideOut ? -1 : 1));
    }
    std::sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) {
        return std::tuple(a.line, a.z, a.bodies) < std::tuple(b.line, b.z, b.bodies);
    });
    const auto inSlice = [&](z64f z) { return std::clamp(z, low, high); };
    for (Crossing *line = crossings.begin(), *end; line != crossings.end(); line = end) {
        end = std::find_if(line, crossings.end(), [=](const Crossing& c) { return c.line != line->line; });
        z32s bodies = 0;
        for (const Crossing* c = line; c != end; ++c) bodies += c->bodies;
        if (bodies != 0) continue; // it went through a slit
        for (const Crossing* c = line; c + 1 < end; ++c) {
            bodies += c->bodies;
            const z64f volume = (inSlice(c[1].z) - inSlice(c->z)) * step * step;
            if (bodies > 1) found.several += (bodies - 1) * volume;
            if (bodies < 0) found.insideOut -= bodies * volume;
        }
    }
    return 1;
}
