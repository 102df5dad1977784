// Plots of what line sensors see: columns along their x axis, rows along their z axis, upwards.
//
// The sensors' field is a trapezoid. Its first row lies at the margin, its axis half the first row's width
// further right.
#include "Calibration/System/RvoSensorConfig.h"
#include "Display/RvoDisplay.x.h"
#include "Platform/Class.h"

namespace {

constexpr z32s margin = 10; // pixels

}

zResult RvoDisplay_DrawProfileGrid(zArray2* displayMap, zArray2* picture, z64f pixelSize, z64f lastWidth,
                                   z64f firstWidth, z64f range, z32s columns, z32s rows, z32u colour,
                                   z32u background) {
    const DisplayCanvas canvas = canvasOf(displayMap, picture);
    if (!canvas || !(pixelSize > 0)) return zFailure_BadArgument;
    const z32u fine = (colour >> 1 & 0x7F7F7F) + (background >> 1 & 0x7F7F7F); // fainter than the main lines
    const auto paint = [&](z64s x, z64s y, z32u ink) {
        if (!canvas.isInside(x, y)) return;
        z8u* const pixel = canvas.pixels + 3 * canvas.indexOf(x, y);
        if (colourOf(pixel) == (background & 0xFFFFFF)) putColour(pixel, ink);
    };
    const z64s top = std::min<z64s>(canvas.height - margin, margin + roundInt32(range / pixelSize));
    const z64s middle = margin + roundInt32(firstWidth / 2 / pixelSize);
    struct Span {
        z64s left, right;
    };
    const auto spanAt = [&](z64f part) { // of the range
        const z64s half = roundInt32((firstWidth + (lastWidth - firstWidth) * part) / pixelSize / 2);
        return Span{std::max<z64s>(middle - half, margin), std::min(middle + half, canvas.width - margin)};
    };
    const auto spanOfRow = [&](z64s y) {
        return spanAt(z64f(y - margin) / z64f(std::max<z64s>(top - margin, 1)));
    };

    for (z32s i = 0; i <= rows && rows > 0; ++i) {
        const z64s y = margin + roundInt32(i * range / pixelSize / rows);
        const bool isMain = i == 0 || i == rows / 2 || i == rows;
        const Span span = spanAt(z64f(i) / rows);
        for (z64s x = span.left; x < span.right && y <= top; ++x) {
            paint(x, y, isMain ? colour : fine);
            if (isMain) paint(x, y + 1, colour);
        }
    }
    for (z32s i = 0; i <= columns && columns > 0; ++i) {
        const z64s x = middle + roundInt32((i - columns / 2) * firstWidth / pixelSize / columns);
        const bool isMain = i == columns / 2;
        for (z64s y = margin; y < top; ++y) {
            const Span span = spanOfRow(y);
            if (x < span.left || x > span.right) continue;
            paint(x, y, isMain ? colour : fine);
            if (isMain) paint(x + 1, y, colour);
        }
    }
    for (z64s y = margin; y <= top; ++y)
        for (const z64s x : {spanOfRow(y).left, spanOfRow(y).right}) {
            paint(x, y, colour);
            paint(x + 1, y, colour);
        }
    return 1;
}

zResult RvoDisplay_DrawSensorProfiles(zArray2* displayMap, zArray2* picture, zArray2* profiles,
                                      RvoSensorConfig* config, z64f firstWidth, z64f range, z64f pixelSize,
                                      z32u sensors) {
    CHECK(config);
    const DisplayCanvas canvas = canvasOf(displayMap, picture);
    const Map<zPoint32f> heights = mapOf<zPoint32f>(profiles);
    if (!canvas || !(pixelSize > 0)) return zFailure_BadArgument;

    const z64f count = z64f(heights.columns);
    const z64f middle = margin + firstWidth / 2 / pixelSize, zero = margin + range / 2 / pixelSize;
    const auto within = [](z64f place, z64s size) {
        return std::clamp<z64s>(clampToInt32(place), margin, size - margin);
    };
    const z64s sensorCount = std::min<z64s>({RvoSensorConfig_SensorCount(config), heights.rows, 32});
    for (z32s s = 0; s < sensorCount; ++s) {
        if (RvoSensorConfig_SensorType(config, s) / 1000 != 2 || !(sensors >> s & 1)) continue;
        const z32u colour = z32u(RvoSensorConfig_SensorColor(config, s));
        const z64f step = RvoSensorConfig_SensorXRangeMax(config, s) / count / pixelSize;
        // A pixel and its neighbour.
        const auto paint = [&](z64s x, z64s y, z64s dx, z64s dy) {
            if (x <= margin || y <= margin || x >= canvas.width - margin || y >= canvas.height - margin)
                return;
            putColour(canvas.pixels + 3 * canvas.indexOf(x, y), colour);
            putColour(canvas.pixels + 3 * canvas.indexOf(x + dx, y + dy), colour);
        };
        const zPoint32f* const profile = heights.row(s);
        const auto isValid = [&](z64s i) { return profile[i].y > 0.5f; };
        const auto pointAt = [&](z64s i) {
            return zPoint64f{middle + (z64f(i) - count / 2) * step, zero + profile[i].x / pixelSize};
        };
        for (z64s i = 0; i + 1 < heights.columns; ++i) {
            if (!isValid(i)) continue;
            const zPoint64f a = pointAt(i);
            if (!isValid(i + 1)) {
                paint(roundInt32(a.x), roundInt32(a.y), 0, 1);
                continue;
            }
            const zPoint64f b = pointAt(i + 1);
            const z64f dx = b.x - a.x, dy = b.y - a.y;
            if (dx >= std::abs(dy)) {
                for (z64s x = within(a.x, canvas.width); x <= within(b.x + 0.5, canvas.width); ++x)
                    paint(x, roundInt32(a.y + (z64f(x) - a.x) * dy / dx), 0, 1);
            } else {
                const auto [low, high] = std::minmax(a.y, b.y);
                for (z64s y = within(low, canvas.height); y <= within(high + 0.5, canvas.height); ++y)
                    paint(roundInt32(a.x + (z64f(y) - a.y) * dx / dy), y, 1, 0);
            }
        }
    }
    return 1;
}
