#include "Utilities/Drawing/RvoGeomFacet.h"

#include "Platform/Class.h"
#include "Utilities/Drawing/RvoGeomDraw.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <algorithm>

// ---- corners by ascending x

zResult RvoGeomCommon_SortTriangle(zPoint3d32f* corners) {
    if (!corners) return zFailure_BadArgument;
    const zPoint3d32f p0 = corners[0], p1 = corners[1], p2 = corners[2];
    const auto set = [&](zPoint3d32f a, zPoint3d32f b, zPoint3d32f c) {
        corners[0] = a, corners[1] = b, corners[2] = c;
        return 1;
    };
    if (p1.x >= p0.x && p2.x >= p0.x) return p1.x > p2.x ? set(p0, p2, p1) : 1;
    if (p2.x >= p1.x && p0.x >= p1.x) return p2.x > p0.x ? set(p1, p0, p2) : set(p1, p2, p0);
    if (p0.x >= p2.x && p1.x >= p2.x) return p1.x > p0.x ? set(p2, p0, p1) : set(p2, p1, p0);
    return 1;
}

namespace {

struct Corners {
    z32s order[3]; // places in the facet
};

Corners inOrder(z32f x0, z32f x1, z32f x2) {
    if (x0 < x1 && x0 < x2) return x2 < x1 ? Corners{0, 2, 1} : Corners{0, 1, 2};
    if (x1 < x0 && x1 < x2) return x2 < x0 ? Corners{1, 2, 0} : Corners{1, 0, 2};
    if (x0 == x1 && x2 > x0) return {0, 1, 2};
    return x1 < x0 ? Corners{2, 1, 0} : Corners{2, 0, 1};
}

// Writes the vertex indexes of the facet's corners by ascending x. False when it misses the window.
bool cornersInWindow(z32s (&corners)[3], const zPoint3d32f* points, const z32s* facet, z32s left, z32s top,
                     z32s right, z32s bottom) {
    const zPoint3d32f &p0 = points[facet[0]], &p1 = points[facet[1]], &p2 = points[facet[2]];
    if (z32f(left) > std::max({p0.x, p1.x, p2.x}) || std::min({p0.x, p1.x, p2.x}) >= z32f(right) ||
        z32f(top) > std::max({p0.y, p1.y, p2.y}) || std::min({p0.y, p1.y, p2.y}) >= z32f(bottom))
        return false;
    const Corners sorted = inOrder(p0.x, p1.x, p2.x);
    for (z32s i = 0; i < 3; ++i) corners[i] = facet[sorted.order[i]];
    return true;
}

}

zBool RvoGeomCommon_OrderFacetCorners(zPoint3d32f* a, zPoint3d32f* b, zPoint3d32f* c,
                                      const zPoint3d32f* points, const z32s* facet, z32s left, z32s top,
                                      z32s right, z32s bottom) {
    z32s corners[3];
    if (!a || !b || !c || !points || !facet) return 0;
    if (!cornersInWindow(corners, points, facet, left, top, right, bottom)) return 0;
    *a = points[corners[0]];
    *b = points[corners[1]];
    *c = points[corners[2]];
    return 1;
}

zBool RvoGeomCommon_OrderFacetCornersWithValues(zPoint3d32f* a, zPoint3d32f* b, zPoint3d32f* c, z8u* valueA,
                                                z8u* valueB, z8u* valueC, const z8u* values,
                                                const zPoint3d32f* points, const z32s* facet, z32s left,
                                                z32s top, z32s right, z32s bottom) {
    if (!valueA || !valueB || !valueC || !values) return 0;
    z32s corners[3];
    if (!a || !b || !c || !points || !facet) return 0;
    if (!cornersInWindow(corners, points, facet, left, top, right, bottom)) return 0;
    *a = points[corners[0]];
    *b = points[corners[1]];
    *c = points[corners[2]];
    *valueA = values[corners[0]];
    *valueB = values[corners[1]];
    *valueC = values[corners[2]];
    return 1;
}

z32s RvoGeomCommon_NearestTriangleCorner(const zPoint3d32f* points, const z32s* facet, z32s x, z32s y) {
    if (!points || !facet) return 0;
    const auto distance = [&](z32s corner) {
        const z32f dx = points[facet[corner]].x - z32f(x), dy = points[facet[corner]].y - z32f(y);
        return dx * dx + dy * dy;
    };
    const z32f d0 = distance(0), d1 = distance(1), d2 = distance(2);
    return d1 >= d0 && d2 >= d0 ? facet[0] : d2 >= d1 && d0 >= d1 ? facet[1] : facet[2];
}

zResult RvoGeomCommon_DrawHeightRect(zArray2* heights, zArray2* mask, const zPoint3d32f* corners,
                                     z16s maskValue) {
    if (!corners) return zFailure_BadArgument;
    zPoint3d32f first[] = {corners[0], corners[1], corners[2]}; // the drawing reorders them
    zPoint3d32f second[] = {corners[0], corners[2], corners[3]};
    TRY(RvoGeomCommon_DrawHeightTriangle(heights, mask, first, maskValue));
    return RvoGeomCommon_DrawHeightTriangle(heights, mask, second, maskValue);
}

// ---- normals and angles

namespace {

zPoint3d64f edge(zPoint3d32f from, zPoint3d32f to) {
    return toDouble({to.x - from.x, to.y - from.y, to.z - from.z});
}

zPoint3d32f unitNormal(zPoint3d64f edge1, zPoint3d64f edge2) {
    const zPoint3d32f n = toFloat(cross(edge1, edge2));
    const z32f length = std::sqrt(n.x * n.x + n.y * n.y + n.z * n.z);
    return length > 0 ? zPoint3d32f{n.x / length, n.y / length, n.z / length} : zPoint3d32f{0, 0, 1};
}

}

zPoint3d32f RvoGeomCommon_FacetNormal(const zPoint3d32f* points, const z32s* facet) {
    if (!points || !facet) return {};
    const zPoint3d32f &p0 = points[facet[0]], &p1 = points[facet[1]], &p2 = points[facet[2]];
    return unitNormal(edge(p0, p1), edge(p0, p2));
}

zPoint3d32f RvoGeomCommon_AffineSurfaceNormal3(const zPoint3d32f* corners, zPoint3d64f scale) {
    if (!corners) return {};
    const auto scaled = [&](zPoint3d64f e) {
        return zPoint3d64f{e.x * scale.x, e.y * scale.y, e.z * scale.z};
    };
    return unitNormal(scaled(edge(corners[0], corners[1])), scaled(edge(corners[0], corners[2])));
}

zPoint3d64f RvoGeomCommon_PolygonNormal(zPoint3d64f* normal, const zPoint3d32f* points, const z32s* indexes,
                                        z64f* area, z32s count) {
    zPoint3d64f sum = {};
    z64f lengths = 0;
    if (!points || !indexes) count = 0;
    for (z32s i = 1; i + 1 < count; ++i) { // a fan of triangles about the first corner
        const zPoint3d32f& first = points[indexes[0]];
        const zPoint3d64f product =
            cross(edge(first, points[indexes[i]]), edge(first, points[indexes[i + 1]]));
        sum += product;
        lengths += lengthOf(product);
    }
    sum = normalized(sum);
    if (normal) *normal = sum;
    if (area) *area = lengths / 2;
    return sum;
}

z64f RvoGeomCommon_VertexAngle(zPoint3d32f normal, zPoint3d32f vertex, zPoint3d32f a, zPoint3d32f b) {
    const zPoint3d64f n = toDouble(normal), toA = cross(n, edge(vertex, a)), toB = cross(n, edge(vertex, b));
    const z64f lengths = lengthOf(toA) * lengthOf(toB);
    return lengths > 0 ? RvoGeomMath_AcosInDeg(dot(toA, toB) / lengths) : 0;
}

zResult RvoGeomCommon_NormalizeVector3(zPoint3d64f* vector) {
    if (!vector) return zFailure_BadArgument;
    *vector = normalized(*vector);
    return 1;
}
