// Points, lines and letters.
#include "Display/RvoDisplay.x.h"

#include "Platform/Class.h"

DisplayCanvas canvasOf(const zArray2* displayMap, const zArray2* picture) {
    const auto records = mapOf<RvoDisplayMapRecord>(displayMap);
    const auto pixels = mapOf<z8u>(picture);
    if (pixels.rows != records.rows || pixels.columns != 3 * records.columns) return {};
    return {records.data, pixels.data, records.columns, records.rows};
}

// ---- colours and pick values

zResult RvoDisplay_SetRgb(z8u* rgb, z32u colour) {
    if (!rgb) return zFailure_BadArgument;
    putColour(rgb, colour);
    return 1;
}
z32u RvoDisplay_getMaskValue(z32s index) {
    constexpr z32s indexes = 1183;
    return index >= 0 && index < indexes ? z32u(index + 1) << 16 : 0xFFFFFFFF;
}
z32s RvoDisplay_getMaskElemItem(z32u facetFlags) { return (z32s(facetFlags) >> 16) - 1; }

// ---- lines

namespace {

constexpr z32s border = 2; // lines are up to three pixels wide and stay off the picture's border

// Calls visit(x, y, z) for the pixels along a line.
template <class Visit>
void alongLine(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, const Visit& visit) {
    const auto step = [](z32f a, z32f b, z64s size, auto&& work) {
        const auto inside = [=](z32f place) {
            return roundInt32(std::min(std::max(z64f(place), 0.0), z64f(size)));
        };
        const z64s first = std::max(inside(std::min(a, b)), border);
        const z64s last = std::min<z64s>(inside(std::max(a, b)), size - border - 1);
        for (z64s i = first; i <= last; ++i) work(i);
    };
    const auto isInside = [](z32s place, z64s size) { return place >= border && place < size - border; };
    const z32f dx = to.x - from.x, dy = to.y - from.y, dz = to.z - from.z;
    if (std::abs(dy) > std::abs(dx)) {
        const z32f xStep = dx / dy, zStep = dz / dy;
        step(from.y, to.y, canvas.height, [&](z64s y) {
            const z32f way = z32f(y) - from.y;
            const z32s x = roundInt32(from.x + way * xStep);
            if (isInside(x, canvas.width)) visit(x, y, from.z + way * zStep);
        });
    } else if (std::abs(dx) >= std::abs(dy)) { // unless one is no number
        const bool isPoint = dx == 0;
        const z32f yStep = isPoint ? 0 : dy / dx, zStep = isPoint ? 0 : dz / dx;
        const z32f start = isPoint ? std::max(from.z, to.z) : from.z;
        step(from.x, to.x, canvas.width, [&](z64s x) {
            const z32f way = z32f(x) - from.x;
            const z32s y = roundInt32(from.y + way * yStep);
            if (isInside(y, canvas.height)) visit(x, y, start + way * zStep);
        });
    }
}

void putDot(const DisplayCanvas& canvas, z64s x, z64s y, z32s width, z32u colour) {
    const z64s first = width > 2 ? -1 : 0, last = width > 1 ? 1 : 0;
    for (z64s j = first; j <= last; ++j)
        for (z64s i = first; i <= last; ++i)
            putColour(canvas.pixels + 3 * canvas.indexOf(x + i, y + j), colour);
}

}

void drawLine(const DisplayCanvas& canvas, zPoint3d32f from, zPoint3d32f to, const Ink& ink, z32s width) {
    constexpr z64f inFront = 2000; // so that surfaces don't hide their own outlines
    alongLine(canvas, from, to, [&](z64s x, z64s y, z32f z) {
        RvoDisplayMapRecord& record = canvas.records[canvas.indexOf(x, y)];
        const bool isSeen = z32f(record.Depth) <= z32f(z * ink.depthFactor + inFront);
        if (!isSeen && ink.pick >= -10) return;
        if (ink.pick > 0) markPixel(record, ink.pick);
        putDot(canvas, x, y, width, ink.colour);
    });
}

void drawOutline(const DisplayCanvas& canvas, const ViewQuad& corners, const Ink& ink, z32s width) {
    for (z64u i = 0; i < 4; ++i) drawLine(canvas, corners[i], corners[(i + 1) % 4], ink, width);
}

zResult RvoDisplay_DrawLineMap(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                               const zPoint3d32f* points, z64f depthFactor, z32s pickValue, z32s lineWidth,
                               const z8u* rgb) {
    const DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !points || !rgb) return zFailure_BadArgument;
    drawLine(canvas, points[0], points[1], {colourOf(rgb), depthFactor, pickValue}, lineWidth);
    return 1;
}

zResult RvoDisplay_DrawLineMapInvers(RvoDisplayMapRecord* displayMap, z8u* picture, z32s width, z32s height,
                                     const zPoint3d32f* points, z64f depthFactor, z32s depthOffset,
                                     z32s pickValue, z32s lineWidth) {
    const DisplayCanvas canvas = {displayMap, picture, width, height};
    if (!canvas || !points) return zFailure_BadArgument;
    const auto middle = [](z32f a, z32f b, z64s size) {
        return std::clamp<z64s>(roundInt32((a + b) / 2), 0, size - 1);
    };
    const z64s x = middle(points[0].x, points[1].x, width), y = middle(points[0].y, points[1].y, height);
    const z32u colour = ~colourOf(picture + 3 * canvas.indexOf(x, y));
    alongLine(canvas, points[0], points[1], [&](z64s column, z64s row, z32f z) {
        RvoDisplayMapRecord& record = canvas.records[canvas.indexOf(column, row)];
        const z32f depth = z32f(z * depthFactor + depthOffset);
        if (z32f(record.Depth) > depth) return;
        record.Depth = roundInt32(depth);
        markPixel(record, pickValue);
        putDot(canvas, column, row, lineWidth, colour);
    });
    return 1;
}

// ---- letters

namespace {

struct Letter {
    char character;
    z8u rows[12]; // from the top; the lowest bit is on the left
};
constexpr Letter letters[] = {
    // clang-format off
    {'0', {0x3C, 0x7E, 0xE7, 0xC3, 0xC3, 0xC3, 0xC3, 0xC3, 0xC3, 0xE7, 0x7E, 0x3C}},
    {'1', {0x30, 0x38, 0x3C, 0x36, 0x32, 0x30, 0x30, 0x30, 0x30, 0x30, 0x30, 0x30}},
    {'2', {0x3C, 0x7E, 0xC7, 0xC3, 0xC0, 0x60, 0x70, 0x38, 0x1C, 0x06, 0xFF, 0xFF}},
    {'3', {0x7C, 0xFE, 0xC7, 0xC0, 0x78, 0x78, 0xE0, 0xC0, 0xC3, 0xE7, 0x7E, 0x3C}},
    {'4', {0x60, 0x70, 0x70, 0x78, 0x6C, 0x6C, 0x66, 0x63, 0xFF, 0xFF, 0x60, 0x60}},
    {'5', {0x7E, 0x7E, 0x06, 0x03, 0x3F, 0x7F, 0xE3, 0xC0, 0xC3, 0xE7, 0x7E, 0x3C}},
    {'6', {0x7C, 0xFE, 0xC6, 0x03, 0x3B, 0x7F, 0xE7, 0xC3, 0xC3, 0xC6, 0x7E, 0x3C}},
    {'7', {0xFF, 0xFF, 0x60, 0x30, 0x30, 0x18, 0x18, 0x18, 0x1C, 0x0C, 0x0C, 0x0C}},
    {'8', {0x3C, 0x74, 0xC3, 0xC3, 0xC3, 0x7E, 0x7E, 0xC3, 0xC3, 0xC3, 0x74, 0x3C}},
    {'9', {0x3C, 0x7E, 0x63, 0xC3, 0xC3, 0xE7, 0xFE, 0xDC, 0xC0, 0x63, 0x7F, 0x3E}},
    {'-', {0x00, 0x00, 0x00, 0x00, 0x00, 0x7E, 0x7E, 0x00, 0x00, 0x00, 0x00, 0x00}},
    {'X', {0xC3, 0xC3, 0xC3, 0x66, 0x66, 0x3C, 0x3C, 0x66, 0x66, 0xC3, 0xC3, 0xC3}},
    {'Y', {0xC3, 0xC3, 0xC3, 0x66, 0x66, 0x3C, 0x3C, 0x18, 0x18, 0x18, 0x18, 0x3C}},
    {'Z', {0xFF, 0xFF, 0xC0, 0x60, 0x70, 0x38, 0x1C, 0x0E, 0x06, 0x03, 0xFF, 0xFF}},
    // clang-format on
};

}

void drawText(const DisplayCanvas& canvas, const char* text, zPoint3d32f point, const Ink& ink) {
    constexpr z64s advance = 10;
    const z64s left = toInt32(point.x), top = toInt32(point.y);
    const z64f depth = point.z * ink.depthFactor;
    for (z64s i = 0; text[i]; ++i)
        for (const Letter& letter : letters) {
            if (letter.character != text[i]) continue;
            for (z64s row = 0; row < 12; ++row)
                for (z64s column = 0; column < 8; ++column) {
                    const z64s x = left + advance * i + column, y = top - row;
                    if (!(letter.rows[row] >> column & 1) || !canvas.isInside(x, y)) continue;
                    RvoDisplayMapRecord& record = canvas.records[canvas.indexOf(x, y)];
                    if (record.Depth >= depth) continue;
                    record.Depth = roundInt32(depth);
                    putColour(canvas.pixels + 3 * canvas.indexOf(x, y), ink.colour);
                }
        }
}
