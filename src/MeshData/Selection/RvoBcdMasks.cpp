// Selections by boxes and directions, and the rectangle around listed facets.
#include "MeshData/Selection/RvoBcdMaskBorder.h"

#include "InfoManage/Items/SurfaceItem.h"
#include "MeshData/RvoGeomBcd.x.h"

#include <cmath>

namespace {

struct Rectangle {
    z64f lowU = 0, lowV = 0, highU = 0, highV = 0;
    z64f area() const { return (highU - lowU) * (highV - lowV); }
};

Rectangle rectangleAt(const Buffer<zPoint64f>& points, z64f angle) {
    const z64f c = std::cos(angle), s = std::sin(angle);
    Rectangle r;
    for (const zPoint64f& p : points) {
        const z64f u = c * p.x + s * p.y, v = c * p.y - s * p.x;
        r = {std::min(r.lowU, u), std::min(r.lowV, v), std::max(r.highU, u), std::max(r.highV, v)};
    }
    return r;
}

// In degrees: whole ones first, then ever smaller steps around the best.
z64f smallestAngle(const Buffer<zPoint64f>& points) {
    z64f best = 0, least = rectangleAt(points, 0).area();
    const auto compare = [&](z64f angle) {
        const z64f area = rectangleAt(points, angle * radiansPerDegree).area();
        if (area < least) least = area, best = angle;
    };
    for (z32s angle = 1; angle < 90; ++angle) compare(angle);
    for (const z64f step : {0.1, 0.01, 0.001})
        for (z64f start = best, i = -9; i <= 9; ++i) compare(start + i * step);
    return best;
}

}

zResult RvoGeomBcd_SetAllMask(RvoGeomBcd* mesh, z32u mark) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    for (RvoBcdFacetDev& facet : inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), mesh->Core->FacetCount)) {
        facet.Value = 0;
        facet.State = mark;
    }
    for (RvoBcdViewPoint& point :
         inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), mesh->Core->VertexCount)) {
        point.Value = 0;
        point.State = z32s(mark);
    }
    return 1;
}

zResult RvoGeomBcd_SetRegionMask(RvoGeomBcd* mesh, RvoElementItem* item, z32u mark) {
    CHECK(mesh, item);
    const zPoint3d32f half = toFloat(0.5 * item->block.Dimension);
    const RvoTransform3D box = RvoGeomCommon_Transform3d(item->block.Coordinate);
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const auto points = inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), z64u(vertices.count));
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count));
    for (z64s i = 0; i < points.count; ++i) {
        const zPoint3d32f p = toFloat(pointToInner(box, toDouble(vertices[i])));
        const bool isInside = std::abs(p.x) <= half.x && std::abs(p.y) <= half.y && std::abs(p.z) <= half.z;
        points[i].Value = isInside ? 0 : -1;
        points[i].State = isInside ? z32s(mark) : 0;
    }
    for (z64s i = 0; i < records.count; ++i) {
        bool isInside = isValid(facets[i], z32s(points.count));
        for (const auto corner : facetCorners) isInside = isInside && points[facets[i].*corner].Value == 0;
        records[i].Value = isInside ? 0 : -1;
        records[i].State = isInside ? mark : 0;
    }
    return 1;
}

zResult RvoGeomBcd_SetDirectionMask(RvoGeomBcd* mesh, zPoint3d64f* centre, z64f directionX, z64f directionY,
                                    z64f directionZ, z64f leastCosine, z32u mark) {
    CHECK(mesh);
    if (!centre) return zFailure_BadArgument;
    const zPoint3d64f direction = {directionX, directionY, directionZ};
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh), z64u(facets.count));
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(normals.count));
    const auto points = inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), z64u(vertices.count));
    for (RvoBcdViewPoint& point : points) {
        point.Value = -1;
        point.State = 0;
    }
    zPoint3d64f sum = {};
    z64s hits = 0;
    for (z64s i = 0; i < records.count; ++i) {
        if (!(dot(toDouble(normals[i]), direction) > leastCosine) || !isValid(facets[i], z32s(points.count)))
            continue;
        records[i].State = mark;
        for (const auto corner : facetCorners) {
            RvoBcdViewPoint& point = points[facets[i].*corner];
            point.Value = 0;
            point.State = z32s(mark);
            sum += toDouble(vertices[facets[i].*corner]);
            ++hits;
        }
    }
    constexpr z64s tooFew = 100;
    *centre = hits > tooFew ? 1.0 / z64f(hits) * sum : sum;
    return hits > tooFew;
}

zResult RvoGeomBcd_SetProjectionRange(RvoGeomBcd* mesh, RvoElementItem* item, RvoTransform3D* frame,
                                      z64f* size) {
    CHECK(mesh);
    if (!item) return 1;
    if (!frame || !size) return zFailure_BadArgument;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    Buffer<zPoint64f> points;
    Items<z32s> listed = itemsOf<z32s>(item->ExtraParams.get());
    if (item->block.Type == RvoItemType_Surface)
        listed.count = std::clamp<z64s>(surfaceItem::facetCount.of(item), 0, listed.count);
    for (const z32s facet : listed) {
        if (facet < 0 || facet >= facets.count || !isValid(facets[facet], z32s(vertices.count))) continue;
        for (const auto corner : facetCorners) {
            const zPoint3d64f p = pointToInner(*frame, toDouble(vertices[facets[facet].*corner]));
            TRY(points.append({p.x, p.y}));
        }
    }
    const z64f angle = smallestAngle(points) * radiansPerDegree;
    const Rectangle r = rectangleAt(points, angle);
    size[0] = r.highU - r.lowU;
    size[1] = r.highV - r.lowV;
    RvoTransform3D turned = aboutZ(angle);
    const zPoint3d64f middle = vectorToOuter(turned, {(r.lowU + r.highU) / 2, (r.lowV + r.highV) / 2, 0});
    turned.tx = middle.x;
    turned.ty = middle.y;
    *frame = *frame * turned;
    return 1;
}
