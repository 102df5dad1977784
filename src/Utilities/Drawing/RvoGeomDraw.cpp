#include "Utilities/Drawing/RvoGeomDraw.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Drawing/RvoGeomFacet.h"
#include "Utilities/Drawing/TriangleFill.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <algorithm>

zResult RvoGeomCommon_CheckRegion(RvoPixelRect* region, z32s mapWidth, z32s mapHeight) {
    if (!region) return zFailure_BadArgument;
    RvoPixelRect& r = *region;
    if (r.width > 0 && r.height > 0) {
        r.x = std::max(r.x, 0);
        r.y = std::max(r.y, 0);
        r.width = std::min(r.width, mapWidth - r.x);
        r.height = std::min(r.height, mapHeight - r.y);
    }
    if (r.width <= 0 || r.height <= 0) r = {0, 0, mapWidth, mapHeight};
    return 1;
}

// ---- triangles

namespace {

// Corners are whole pixels.
TriangleFill fillOf(const zPoint3d32f (&corners)[3]) {
    const auto whole = [](zPoint3d32f p) { return zPoint32s{roundInt32(p.x), roundInt32(p.y)}; };
    return {whole(corners[0]), whole(corners[1]), whole(corners[2]), wideFill};
}

}

zResult RvoGeomCommon_DrawMaskTriangle(z16s* mask, z32s width, z32s height, zPoint32f a, zPoint32f b,
                                       zPoint32f c, z16s value) {
    if (!mask) return zFailure_BadArgument;
    fillOf({{a.x, a.y, 0}, {b.x, b.y, 0}, {c.x, c.y, 0}})
        .eachSpan(width, height, [=](z64s y, z32s x, z32s end) {
            z16s* const row = mask + y * width;
            for (; x < end; ++x) row[x] = row[x] > 0 ? value : row[x];
        });
    return 1;
}

zResult RvoGeomCommon_DrawHeightTriangle(zArray2* heights, zArray2* mask, zPoint3d32f* corners,
                                         z16s maskValue) {
    const Map<z32s> map = mapOf<z32s>(heights);
    const Map<z16s> masks = mapOf<z16s>(mask);
    if (!corners || !map || masks.rows != map.rows || masks.columns != map.columns)
        return zFailure_BadArgument;
    RvoGeomCommon_SortTriangle(corners);
    const zPoint3d32f a = corners[0], b = corners[1], c = corners[2];
    const TrianglePlanes planes(a, b, c);
    const z64f mean = (z64f(a.z) + b.z + c.z) / 3; // of corners on a line
    const TrianglePlanes::Plane plane =
        planes.hasArea() ? planes.plane(a.z, b.z, c.z) : planes.plane(mean, mean, mean);
    fillOf({a, b, c}).eachSpan(z32s(map.columns), z32s(map.rows), [&](z32s y, z32s x, z32s end) {
        for (; x < end; ++x) {
            const z64f z = plane.at(x, y);
            z32s& height = map.at(y, x);
            z16s& pixel = masks.at(y, x);
            if (pixel && !(height < z)) continue;
            height = roundInt32(z);
            pixel = maskValue;
        }
    });
    return 1;
}

// ---- rectangles

zResult RvoGeomCommon_DrawMaskRect(z16s* mask, z32s width, z32s height, zPoint32s start, zPoint32s end,
                                   z16s value) {
    if (!mask) return zFailure_BadArgument;
    const z64s left = std::max(start.x, 0), right = std::min(end.x, width);
    for (z64s y = std::max(start.y, 0); y < std::min(end.y, height); ++y)
        for (z64s x = left; x < right; ++x) {
            z16s& pixel = mask[y * width + x];
            pixel = pixel > 0 ? value : pixel;
        }
    return 1;
}

zResult RvoGeomCommon_DrawRotateMaskRect(zArray2* mask, zPoint32s start, zPoint32s end, z64f angle,
                                         z16s value) {
    const Map<z16s> map = mapOf<z16s>(mask);
    if (!map) return zFailure_BadArgument;
    const z32s width = z32s(map.columns), height = z32s(map.rows);
    if (std::abs(angle) < 0.01) return RvoGeomCommon_DrawMaskRect(map.data, width, height, start, end, value);

    const z32f middleX = z32f((start.x + end.x) / 2), middleY = z32f((start.y + end.y) / 2);
    const z32f c = z32f(std::cos(angle * radiansPerDegree)), s = z32f(std::sin(angle * radiansPerDegree));
    const auto turned = [&](z32s x, z32s y) {
        const z32f dx = z32f(x) - middleX, dy = z32f(y) - middleY;
        return zPoint32f{middleX + c * dx + s * dy, middleY - s * dx + c * dy};
    };
    const zPoint32f p0 = turned(start.x, start.y), p1 = turned(end.x, start.y), p2 = turned(end.x, end.y),
                    p3 = turned(start.x, end.y);
    TRY(RvoGeomCommon_DrawMaskTriangle(map.data, width, height, p0, p1, p2, value));
    return RvoGeomCommon_DrawMaskTriangle(map.data, width, height, p0, p2, p3, value);
}

// ---- spheres

zResult RvoGeomCommon_DrawHeightSphereSurface(zArray2* heights, zArray2* mask, const zPoint3d64f* centre,
                                              z64f radius, const zPoint3d64f* scale, z16s maskValue) {
    const Map<z32s> map = mapOf<z32s>(heights);
    const Map<z16s> masks = mapOf<z16s>(mask);
    if (!centre || !scale || !map || masks.rows != map.rows || masks.columns != map.columns)
        return zFailure_BadArgument;
    const auto place = [](z64s size, z64f position, z64f step) {
        return std::clamp<z64s>(toInt32(z64f(size / 2) + position / step), 0, size);
    };
    const z64s x0 = place(map.columns, centre->x - radius, scale->x),
               x1 = place(map.columns, centre->x + radius, scale->x),
               y0 = place(map.rows, centre->y - radius, scale->y),
               y1 = place(map.rows, centre->y + radius, scale->y);
    for (z64s y = y0; y < y1; ++y) {
        const z64f dy = (z64f(y) - z64f(map.rows) / 2) * scale->y - centre->y;
        z64f dx = (z64f(x0) - z64f(map.columns) / 2) * scale->x - centre->x;
        for (z64s x = x0; x < x1; ++x, dx += scale->x) {
            const z64f square = radius * radius - dy * dy - dx * dx;
            if (!(square > 0)) continue;
            const z64f z = (std::sqrt(square) + centre->z) / scale->z;
            if (masks.at(y, x) && !(map.at(y, x) < z)) continue;
            map.at(y, x) = roundInt32(z);
            masks.at(y, x) = maskValue;
        }
    }
    return 1;
}
