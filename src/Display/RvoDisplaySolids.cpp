// Triangles, and the solids and areas that are made of them.
#include "Display/RvoDisplay.x.h"

#include "Platform/Class.h"

#include <numbers>

// ---- triangles

namespace {

z64s towardsZero(z64f value, z64s least, z64s most) {
    return std::clamp<z64s>(clampToInt32(value), least, most);
}

// Calls visit(record, pixel, depth) for the pixels of a triangle.
template <class Visit>
void forPixels(const DisplayCanvas& canvas, const std::array<zPoint3d32f, 3>& corners, z64f depthFactor,
               const Visit& visit) {
    const auto& [a, b, c] = corners;
    const auto depths =
        TrianglePlanes(a, b, c).plane(a.z * depthFactor, b.z * depthFactor, c.z * depthFactor);
    const TriangleFill fill(a, b, c, exactFill);
    fill.eachSpan(z32s(canvas.width), z32s(canvas.height), [&](z32s y, z32s x, z32s end) {
        for (; x < end; ++x) {
            const z64s i = canvas.indexOf(x, y);
            visit(canvas.records[i], canvas.pixels + 3 * i, roundInt32(depths.at(x, y)));
        }
    });
}

z32u darkened(z32u colour, z64f factor) {
    const auto byte = [=](z32s shift) {
        return z32u(towardsZero((colour >> shift & 255) * factor, 0, 255)) << shift;
    };
    return byte(0) | byte(8) | byte(16);
}

void draw(RvoDisplayMapRecord& record, z8u* pixel, z32s depth, z32u colour, z32s pick) {
    if (record.Depth >= depth) return;
    record.Depth = depth;
    markPixel(record, pick);
    putColour(pixel, colour);
}

}

void fillTriangle(const DisplayCanvas& canvas, zPoint3d32f a, zPoint3d32f b, zPoint3d32f c, const Ink& ink) {
    const zPoint3d64f normal = normalized(cross(toDouble(b) - toDouble(a), toDouble(c) - toDouble(a)));
    const z32u colour = darkened(ink.colour, std::abs(normal.z));
    forPixels(canvas, {a, b, c}, ink.depthFactor, [&](RvoDisplayMapRecord& record, z8u* pixel, z32s depth) {
        draw(record, pixel, depth, colour, ink.pick);
    });
}

void fillQuad(const DisplayCanvas& canvas, const ViewQuad& corners, const Ink& ink) {
    fillTriangle(canvas, corners[0], corners[1], corners[2], ink);
    fillTriangle(canvas, corners[0], corners[2], corners[3], ink);
}

// ---- translucent areas

namespace {

constexpr z32u tinted = 0x20; // among a pixel's flags

void clearTinted(const DisplayCanvas& canvas, const ViewQuad& corners) {
    const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
    const auto [low, high] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
    const z64s end = towardsZero(right + 1, 0, canvas.width), top = towardsZero(high + 1, 0, canvas.height);
    for (z64s y = towardsZero(low - 1, 0, canvas.height); y < top; ++y)
        for (z64s x = towardsZero(left - 1, 0, canvas.width); x < end; ++x)
            canvas.records[canvas.indexOf(x, y)].FacetFlags &= ~tinted;
}

}

void drawArea(const DisplayCanvas& canvas, const ViewQuad& corners, z64f opacity, const Ink& ink) {
    drawOutline(canvas, corners, ink, 1);
    clearTinted(canvas, corners);

    constexpr z64s tolerance = 1000; // an area in the plane of a surface is seen
    z32f added[3], kept[3];
    for (z32s i = 0; i < 3; ++i) {
        const z64f component = ink.colour >> 8 * i & 255;
        added[i] = z32f(towardsZero(component * opacity, 0, 255));
        kept[i] = z32f((1 - opacity) * component / 256);
    }
    const auto tint = [&](RvoDisplayMapRecord& record, z8u* pixel, z32s depth) {
        if (record.FacetFlags & tinted || depth <= record.Depth - tolerance) return;
        // The value of a pixel without a pick value is the surface's.
        if (record.FacetFlags >> 16 == 0 || record.Value == 0 || record.Value < depth) {
            markPixel(record, ink.pick);
            record.Value = depth == 0 ? 1 : depth;
        }
        record.FacetFlags |= tinted;
        for (z32s i = 0; i < 3; ++i)
            pixel[i] = z8u(std::clamp(added[i] + kept[i] * pixel[i] + 0.5f, 0.0f, 255.0f));
    };
    forPixels(canvas, {corners[0], corners[1], corners[2]}, ink.depthFactor, tint);
    forPixels(canvas, {corners[0], corners[2], corners[3]}, ink.depthFactor, tint);
}

// ---- round solids

namespace {

// Calls work(this direction, the next one) around a circle whose axis is the normal.
template <class Work> void aroundCircle(zPoint3d64f normal, z64f radius, const Work& work) {
    // Beyond the upper limit more corners make no difference that could be seen.
    const z64s count = towardsZero(5 * radius, 6, 500);
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
    const auto direction = [&](z64s i) {
        const z64f angle = 2 * std::numbers::pi * z64f(i) / z64f(count);
        return std::cos(angle) * axisX(tilt) + std::sin(angle) * axisY(tilt);
    };
    zPoint3d64f last = direction(0);
    for (z64s i = 1; i <= count; ++i) {
        const zPoint3d64f next = direction(i);
        work(last, next);
        last = next;
    }
}

// An end with a radius up to `sharpest` has no cap and no triangles of its own.
void fillTube(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f fromRadius, z64f toRadius,
              z64f sharpest, const Ink& ink) {
    const zPoint3d64f start = toDouble(from), end = toDouble(to);
    aroundCircle(end - start, std::max(fromRadius, toRadius), [&](zPoint3d64f u, zPoint3d64f v) {
        const zPoint3d32f a = toFloat(start + fromRadius * u), nextA = toFloat(start + fromRadius * v);
        const zPoint3d32f b = toFloat(end + toRadius * u), nextB = toFloat(end + toRadius * v);
        if (toRadius > sharpest) {
            fillTriangle(canvas, a, b, nextB, ink);
            fillTriangle(canvas, b, to, nextB, ink);
        }
        if (fromRadius > sharpest) {
            fillTriangle(canvas, a, nextB, nextA, ink);
            fillTriangle(canvas, nextA, from, a, ink);
        }
    });
}

}

void fillCylinder(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f radius,
                  const Ink& ink) {
    fillTube(canvas, from, to, radius, radius, -1, ink);
}
void fillCone(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f fromRadius, z64f toRadius,
              const Ink& ink) {
    fillTube(canvas, from, to, fromRadius, toRadius, 1, ink);
}

void fillArrow(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, z64f radius, const Ink& ink) {
    const z64f headRadius = 1.4 * radius, headLength = 4 * headRadius;
    const zPoint3d64f end = toDouble(to), direction = normalized(end - toDouble(from));
    const zPoint3d32f neck = toFloat(end - headLength * direction);
    fillCylinder(canvas, from, neck, radius, ink);
    fillCone(canvas, neck, to, headRadius, 0, ink);
}

void fillSphere(const DisplayCanvas& canvas, zPoint3d32f centre, z64f radius, const Ink& ink) {
    const auto first = [=](z64f place, z64s size) { return towardsZero(place - radius - 0.5, 0, size); };
    const auto last = [=](z64f place, z64s size) { return towardsZero(place + radius + 0.5, -1, size - 1); };
    const z64s right = last(centre.x, canvas.width), top = last(centre.y, canvas.height);
    for (z64s y = first(centre.y, canvas.height); y <= top; ++y)
        for (z64s x = first(centre.x, canvas.width); x <= right; ++x) {
            const z64f dx = z64f(x) - centre.x, dy = z64f(y) - centre.y;
            const z64f square = radius * radius - dx * dx - dy * dy;
            if (!(square > 0)) continue;
            const z64f height = std::sqrt(square);
            const z64s i = canvas.indexOf(x, y);
            draw(canvas.records[i], canvas.pixels + 3 * i, roundInt32((centre.z + height) * ink.depthFactor),
                 darkened(ink.colour, height / (radius + 0.1)), ink.pick);
        }
}

void fillDisc(const DisplayCanvas& canvas, zPoint3d32f centre, zPoint3d64f normal, z64f radius,
              const Ink& ink) {
    const z32u colour = darkened(ink.colour, normal.z);
    const auto rim = [&](zPoint3d64f direction) { return toFloat(toDouble(centre) + radius * direction); };
    aroundCircle(normal, radius, [&](zPoint3d64f u, zPoint3d64f v) {
        forPixels(canvas, {centre, rim(u), rim(v)}, ink.depthFactor,
                  [&](RvoDisplayMapRecord& record, z8u* pixel, z32s) {
                      markPixel(record, ink.pick);
                      putColour(pixel, colour);
                  });
    });
}

zResult RvoDisplay_DrawSphere(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                              const RvoTransform3D* transform, const zPoint3d64f* size, z64f depthFactor,
                              z32s pickIndex, z32u colour) {
    const DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !transform || !size) return zFailure_BadArgument;
    fillSphere(canvas, toFloat(originOf(toViewPoints(*transform, depthFactor))), size->x / 2,
               {colour, depthFactor, pickValueOf(pickIndex)});
    return 1;
}

// ---- bodies with six faces

ViewQuad ViewBlock::face(z32s n) const {
    constexpr z8u faces[6][4] = {{4, 5, 7, 6}, {0, 2, 3, 1}, {1, 3, 7, 5},
                                 {0, 4, 6, 2}, {2, 6, 7, 3}, {0, 1, 5, 4}};
    const auto& [a, b, c, d] = faces[n];
    return {corners[a], corners[b], corners[c], corners[d]};
}

namespace {

// Half the width and half the height of the lower and the upper face, and where they lie.
struct Level {
    z64f x, y, z;
};
ViewBlock blockBetween(const RvoTransform3D& transform, Level lower, Level upper) {
    ViewBlock block;
    for (z32s n = 0; n < 8; ++n) {
        const Level& level = n & 4 ? upper : lower;
        const zPoint3d64f corner = {n & 1 ? level.x : -level.x, n & 2 ? level.y : -level.y, level.z};
        block.corners[n] = toFloat(pointToOuter(transform, corner));
    }
    return block;
}

}

ViewBlock blockOf(const RvoTransform3D& transform, zPoint3d64f size) {
    const zPoint3d64f half = 0.5 * size;
    return blockBetween(transform, {half.x, half.y, -half.z}, {half.x, half.y, half.z});
}
ViewBlock pyramidOf(const RvoTransform3D& transform, z64f base, z64f top, z64f height) {
    return blockBetween(transform, {base / 2, base / 2, 0}, {top / 2, top / 2, height});
}
