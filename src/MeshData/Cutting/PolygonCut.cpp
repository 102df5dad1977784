#include "MeshData/Cutting/PolygonCut.x.h"

#include "Utilities/Geometry/RvoGeomTransform.h"

#include <algorithm>

namespace {

z64f turnOf(zPoint64f a, zPoint64f b, zPoint64f c) { // positive: to the left
    return (b.x - a.x) * (c.y - b.y) - (b.y - a.y) * (c.x - b.x);
}
bool isSame(zPoint64f a, zPoint64f b) { return a.x == b.x && a.y == b.y; }

// The corners as seen from the side from which they run counter-clockwise.
zResult flatten(const Buffer<zPoint3d64f>& corners, Buffer<zPoint64f>& flat) {
    zPoint3d64f normal = {};
    for (z64s i = 0; i + 1 < corners.size(); ++i)
        normal += cross(corners[i] - corners[0], corners[i + 1] - corners[0]);
    const RvoTransform3D frame = RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
    TRY(flat.allocate(corners.size()));
    for (z64s i = 0; i < corners.size(); ++i) {
        const zPoint3d64f p = vectorToInner(frame, corners[i] - corners[0]);
        flat[i] = {p.x, p.y};
    }
    return 1;
}

}

zResult cutHollowPolygon(const Buffer<zPoint3d64f>& corners, Buffer<RvoBcdFacet>& triangles) {
    constexpr z64s most = 20000; // the time grows with their square
    triangles.clear();
    if (corners.size() < 4 || corners.size() > most) return 1;
    Buffer<zPoint64f> flat;
    TRY(flatten(corners, flat));
    Buffer<z32s> left, hollows; // corners of what is left; those that may lie in others' ears
    for (z32s i = 0; i < z32s(flat.size()); ++i) {
        TRY(left.append(i));
        const z64s before = i > 0 ? i - 1 : flat.size() - 1, after = (i + 1) % flat.size();
        if (turnOf(flat[before], flat[i], flat[after]) < 0) TRY(hollows.append(i));
    }
    if (hollows.empty()) return 1;
    const auto placeOf = [&](z32s corner) { return flat[corner].x; };
    std::ranges::sort(hollows, {}, placeOf); // most ears are narrow: then few hollows lie where they are

    const auto isEar = [&](zPoint64f a, zPoint64f b, zPoint64f c) {
        if (turnOf(a, b, c) <= 0) return false;
        const auto [left, right] = std::minmax({a.x, b.x, c.x});
        const z32s* const first = std::ranges::lower_bound(hollows, left, {}, placeOf);
        const z32s* const last = std::ranges::upper_bound(hollows, right, {}, placeOf);
        return std::none_of(first, last, [&](z32s hollow) {
            const zPoint64f p = flat[hollow];
            return !isSame(p, a) && !isSame(p, b) && !isSame(p, c) && turnOf(a, b, p) >= 0 &&
                   turnOf(b, c, p) >= 0 && turnOf(c, a, p) >= 0;
        });
    };
    for (z64s i = 0, waiting = left.size(); left.size() > 2; ++i, --waiting) {
        const z64s count = left.size(), at = i % count;
        const z32s a = left[(at + count - 1) % count], b = left[at], c = left[(at + 1) % count];
        const bool isFlat = waiting <= 0 && turnOf(flat[a], flat[b], flat[c]) == 0; // corners in a line
        if (waiting < -count) return triangles.resize(0);
        if (!isFlat && !isEar(flat[a], flat[b], flat[c])) continue;
        TRY(triangles.append({a, b, c}));
        std::copy(left.begin() + at + 1, left.end(), left.begin() + at);
        TRY(left.resize(count - 1));
        waiting = count;
    }
    return 1;
}
