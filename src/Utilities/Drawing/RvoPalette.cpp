// Slots are built from a few node colours. With two nodes the entries between them are interpolated linearly,
// with more by a piecewise quadratic: each segment follows the mean of the parabolas through the three nodes
// around its start and around its end, so that the colours change without visible edges. By hue and
// saturation, the interpolated quantities are a point of the plane whose polar coordinates these are, and the
// brightness.

#include "Utilities/Drawing/RvoPalette.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

namespace {

constexpr z32s barRows = 32;
constexpr z32s maxNodes = z32s(std::size(RvoPaletteSettings{}.nodeColors));

struct Slot {
    RvoPaletteSettings settings{9, 0, {}};
    Owned<zArray1> table; // z32u
    Owned<zArray2> bar;   // z8u
};

}

struct RvoPalette : zObject {
    Slot slots[paletteSlots];
    Owned<zArray2> markDepth, markFront, markBack; // z8u
};
DEFINE_CLASS(RvoPalette)

namespace {

constexpr RvoPaletteSettings defaults[] = {
    {9, 0, {0x000028, 0x0000A8, 0x0024C0, 0x008440, 0x885800, 0xFF3800, 0xFFB800, 0xFFFF40, 0xFFFFBC}},
    {9, 1, {0x0707FF, 0x0A96FF, 0x16FFD8, 0xA8FFA3, 0xFFFFFF, 0xFFF79B, 0xFFA366, 0xFF6838, 0xFF0C93}},
    {9, 0, {0x000000, 0x004F80, 0x00708D, 0x00929A, 0x20ABAB, 0x55BFBF, 0x89D3D3, 0xBEE6E6, 0xF1FAFA}},
    {9, 0, {0x000000, 0x291800, 0x533000, 0x7C4800, 0xA66000, 0xD07800, 0xF99000, 0xFFA700, 0xFFBE00}},
    {0, 0, {}}, // the labels' colours:
};
constexpr z32u labelColours[] = {
    0xFF0000, 0x0000FF, 0x00FF00, 0xFFFF00, 0x00FFFF, 0xFF00FF, 0xF0F8FF, 0x8A2BE2, 0x006400, 0xA52A2A,
    0xDEB887, 0x008000, 0x5F9EA0, 0x7FFF00, 0xD2691E, 0xFF7F50, 0x6495ED, 0xFFF8DC, 0xDC143C, 0xADFF2F,
    0x00008B, 0x008B8B, 0xB8860B, 0xBDB76B, 0x8B008B, 0x556B2F, 0xFF8C00, 0x9932CC, 0x8B0000, 0xE9967A,
    0x8FBC8F, 0x483D8B, 0x00CED1, 0x9400D3, 0xFF1493, 0x00BFFF, 0x1E90FF, 0xB22222, 0x228B22, 0xFF00FF,
    0xDCDCDC, 0xF0FFF0, 0xFF69B4, 0xCD5C5C, 0x4B0082, 0xFFFFF0, 0xF0E68C, 0xE6E6FA, 0xFFF0F5, 0x7CFC00,
    0xFFFACD, 0xADD8E6, 0xF08080, 0xE0FFFF, 0x90EE90, 0xFFB6C1, 0xFFA07A, 0x20B2AA, 0x87CEFA, 0xB0C4DE,
    0xFFFFE0, 0x32CD32, 0xFAF0E6, 0x800000, 0x66CDAA, 0x0000CD, 0xBA55D3, 0x9370DB, 0x3CB371, 0x7B68EE,
    0x48D1CC, 0xC71585, 0x191970, 0xF5FFFA, 0xFFE4E1, 0xFFE4B5, 0xFFDEAD, 0x000080, 0xFDF5E6, 0x808000,
    0x6B8E23, 0xFFA500, 0xFF4500, 0xDA70D6, 0xEEE8AA, 0x98FB98, 0xAFEEEE, 0xDB7093, 0xFFEFD5, 0xFFDAB9,
    0xCD853F, 0xFFC0CB, 0xDDA0DD, 0xB0E0E6, 0x800080, 0xBC8F8F, 0x4169E1, 0x8B4513, 0xFA8072, 0xF4A460,
    0x2E8B57, 0xFFF5EE, 0xA0522D, 0x87CEEB, 0x6A5ACD, 0x708090, 0x00FF7F, 0x4682B4, 0xD2B48C, 0x008080,
    0xD8BFD8, 0xFF6347, 0x40E0D0, 0xEE82EE, 0x7FFFD4, 0xF5F5DC, 0xFFE4C4, 0xFFEBCD, 0x9ACD32, 0xF0FFFF};
static_assert(std::size(labelColours) == 120);

struct Colour {
    z8u blue, green, red;
};

Colour colourOf(z32u word) { return {z8u(word), z8u(word >> 8), z8u(word >> 16)}; }
z32u wordOf(Colour colour) { return colour.blue | z32u(colour.green) << 8 | z32u(colour.red) << 16; }
z8u toByte(z32s value) { return z8u(std::clamp(value, 0, 255)); }
z8u toByte(z64f value) { return toByte(toInt32(value)); }

// ---- hue 0 to 359, saturation and value 0 to 255, all in whole numbers

struct Hsv {
    z32s hue, saturation, value;
};

Hsv toHsv(Colour colour) {
    const z32s blue = colour.blue, green = colour.green, red = colour.red;
    const z32s value = std::max({blue, green, red}), least = std::min({blue, green, red});
    const z32s range = value - least;
    const z32s saturation = value > 0 ? range * 255 / value : 0;
    if (saturation == 0) return {0, 0, value};
    const auto distance = [&](z32s channel) { return (value - channel) * 60 / range; };
    z32s hue;
    if (value == red)
        hue = green != least ? 60 - distance(green) : (distance(blue) + 300) % 360;
    else if (value == green)
        hue = blue != least ? 180 - distance(blue) : distance(red) + 60;
    else
        hue = red != least ? 300 - distance(red) : distance(green) + 180;
    return {hue, saturation, value};
}

Colour toColour(Hsv hsv) {
    const auto [hue, saturation, value] = hsv;
    const z32s part = hue % 60;
    const auto darker = [&](z32s by) { return toByte(value * (255 - by) / 255); };
    const z8u full = toByte(value), low = darker(saturation);
    const z8u falling = darker(saturation * part / 60), rising = darker(saturation * (60 - part) / 60);
    switch (hue / 60) {
    case 0:
        return {low, rising, full};
    case 1:
        return {low, full, falling};
    case 2:
        return {rising, full, low};
    case 3:
        return {full, falling, low};
    case 4:
        return {full, low, rising};
    default:
        return {falling, low, full};
    }
}

// ---- interpolation of one quantity between the nodes

struct Nodes {
    z32s count = 0;
    z32s values[maxNodes] = {};

    // In the first segment the parabola through its own start is missing, in the last one that through its
    // end.
    z64f quadratic(z32s entry) const {
        const z32s last = count - 2; // segment
        const z32s segment = std::min(((entry + 1) * (count - 1) - 1) / paletteEntries, last);
        const z32s begin = paletteEntries * segment / (count - 1);
        const z32s end = paletteEntries * (segment + 1) / (count - 1);
        const z64f t = z32f(entry - begin) / z32f(end - begin);
        const z32s* const p = values + segment;
        z64f a, b;
        if (segment == 0) {
            a = (p[2] + p[0] - 2 * p[1]) / 2.0;
            b = (4 * p[1] - p[2] - 3 * p[0]) / 2.0;
        } else if (segment == last) {
            a = (p[1] + p[-1] - 2 * p[0]) / 2.0;
            b = (p[1] - p[-1]) / 2.0;
        } else {
            a = (p[2] - p[0] - p[1] + p[-1]) / 4.0;
            b = (5 * p[1] - p[2] - 3 * p[0] - p[-1]) / 4.0;
        }
        return (a * t + b) * t + p[0];
    }
    // The quantities of colours are interpolated in single precision, those of hues in double.
    template <class Float> Float linear(z32s entry) const {
        const Float t = z32f(entry) / z32f(paletteEntries - 1);
        return Float(values[0]) + t * Float(values[1] - values[0]);
    }
};

// ---- building

template <class ColourOf> void fillBar(zArray2* bar, ColourOf&& colourOfEntry) {
    const Map<z8u> bytes = mapOf<z8u>(bar);
    for (z32s entry = 0; entry < paletteEntries; ++entry) {
        const Colour colour = colourOfEntry(entry);
        for (z32s row = 0; row < barRows; ++row) std::copy_n(&colour.blue, 3, &bytes.at(row, 3 * entry));
    }
}

template <class ColourOf> void fill(Slot& slot, ColourOf&& colourOfEntry) {
    z32u* const words = itemsOf<z32u>(slot.table.get()).data;
    fillBar(slot.bar, [&](z32s entry) {
        const Colour colour = colourOfEntry(entry);
        words[entry] = wordOf(colour);
        return colour;
    });
}

void buildByChannels(Slot& slot) {
    const z32s count = slot.settings.nodeCount;
    Nodes blue{count}, green{count}, red{count};
    for (z32s i = 0; i < count; ++i) {
        const Colour colour = colourOf(slot.settings.nodeColors[i]);
        blue.values[i] = colour.blue;
        green.values[i] = colour.green;
        red.values[i] = colour.red;
    }
    fill(slot, [&](z32s entry) -> Colour {
        const auto channel = [&](const Nodes& nodes) {
            return toByte(count == 2 ? z64f(nodes.linear<z32f>(entry)) : nodes.quadratic(entry));
        };
        return {channel(blue), channel(green), channel(red)};
    });
}

void buildByHue(Slot& slot) {
    const z32s count = slot.settings.nodeCount;
    Nodes x{count}, y{count}, value{count};
    for (z32s i = 0; i < count; ++i) {
        const Hsv hsv = toHsv(colourOf(slot.settings.nodeColors[i]));
        const z64f angle = hsv.hue * std::numbers::pi / 180;
        x.values[i] = toInt32(hsv.saturation * std::cos(angle));
        y.values[i] = toInt32(hsv.saturation * std::sin(angle));
        value.values[i] = hsv.value;
    }
    const z64f strength = count == 2 ? 1.3 : 1.2; // lifts weak colours, together with the root
    fill(slot, [&](z32s entry) {
        const auto at = [&](const Nodes& nodes) {
            return count == 2 ? nodes.linear<z64f>(entry) : nodes.quadratic(entry);
        };
        const z64f pointX = at(x), pointY = at(y);
        const z32s hue = toInt32(RvoGeomMath_Atan2InDeg(pointY, pointX));
        const z64f radius = std::sqrt(pointX * pointX + pointY * pointY);
        const z32s saturation = std::min(toInt32(strength * std::sqrt(256 * radius)), 255);
        return toColour({hue < 0 ? hue + 360 : hue, saturation, toByte(at(value))});
    });
}

zResult build(Slot& slot) {
    const RvoPaletteSettings& settings = slot.settings;
    if (settings.nodeCount < 1) return settings.buildMode == 0 ? 1 : 0;
    if (settings.nodeCount == 1) {
        const z32u word = settings.nodeColors[0];
        fill(slot, [&](z32s) { return colourOf(word); });
        const Items<z32u> words = itemsOf<z32u>(slot.table.get());
        std::fill(words.begin(), words.end(), word); // with its highest byte
    } else if (settings.buildMode == 0)
        buildByChannels(slot);
    else
        buildByHue(slot);
    return 1;
}

// The smallest channel stays, the others are halved.
void buildMark(zArray2* source, zArray2* mark) {
    const Map<z8u> from = mapOf<z8u>(source);
    fillBar(mark, [&](z32s entry) -> Colour {
        const z8u* const bytes = &from.at(0, 3 * entry);
        const z8u blue = bytes[0], green = bytes[1], red = bytes[2];
        if (blue <= green && blue <= red) return {blue, z8u(green / 2), z8u(red / 2)};
        if (green <= red && green <= blue) return {z8u(blue / 2), green, z8u(red / 2)};
        return {z8u(blue / 2), z8u(green / 2), red};
    });
}

void buildMarkOf(RvoPalette* palette, z32s slot) {
    zArray2* const bar = palette->slots[slot].bar;
    if (slot == paletteDepth) buildMark(bar, palette->markDepth);
    if (slot == paletteFront) buildMark(bar, palette->markFront);
    if (slot == paletteBack) buildMark(bar, palette->markBack);
}

zResult setDefault(RvoPalette* palette, z32s index) {
    Slot& slot = palette->slots[index];
    slot.settings = defaults[index];
    if (index == paletteLabels) {
        fillBar(slot.bar,
                [](z32s entry) { return colourOf(labelColours[z64u(entry) % std::size(labelColours)]); });
        return 1;
    }
    TRY(build(slot));
    buildMarkOf(palette, index);
    return 1;
}

bool isSlot(z32s slot) { return slot >= 0 && slot < paletteSlots; }

}

zResult RvoPalette_Construct(RvoPalette** palette, zAlloc* allocator) {
    return construct(palette, allocator, [](RvoPalette& made) -> zResult {
        const auto makeBar = [](Owned<zArray2>& bar) {
            return makeMap<z8u>(bar, barRows, 3 * paletteEntries);
        };
        for (Slot& slot : made.slots) {
            TRY(makeArray<z32u>(slot.table, paletteEntries));
            TRY(makeBar(slot.bar));
        }
        for (Owned<zArray2>* mark : {&made.markDepth, &made.markFront, &made.markBack}) TRY(makeBar(*mark));
        for (z32s slot = 0; slot < paletteSlots; ++slot) TRY(setDefault(&made, slot));
        return 1;
    });
}

zArray1* RvoPalette_palArray(RvoPalette* palette, z32s slot) {
    CHECK(palette);
    return isSlot(slot) ? palette->slots[slot].table.get() : nullptr;
}

zArray2* RvoPalette_RgbArray(RvoPalette* palette, z32s slot) {
    CHECK(palette);
    return isSlot(slot) ? palette->slots[slot].bar.get() : nullptr;
}

DEFINE_GETTER(RvoPalette, RgbMarkDepth, zArray2*, markDepth);
DEFINE_GETTER(RvoPalette, RgbMarkFront, zArray2*, markFront);
DEFINE_GETTER(RvoPalette, RgbMarkBack, zArray2*, markBack);

RvoPaletteSettings RvoPalette_GetPaletteItem(RvoPalette* palette, z32s slot) {
    CHECK(palette);
    return palette->slots[isSlot(slot) ? slot : 0].settings;
}

zResult RvoPalette_SetPal(RvoPalette* palette, const RvoPaletteSettings* settings, z32s slot) {
    CHECK(palette);
    if (!settings || settings->nodeCount > maxNodes) return zFailure_BadArgument;
    if (settings->nodeCount == 0) return setDefault(palette, isSlot(slot) ? slot : 0);
    if (!isSlot(slot)) return 1;
    palette->slots[slot].settings = *settings;
    return build(palette->slots[slot]);
}

zResult RvoPalette_SetPaletteArray(RvoPalette* palette, const RvoPaletteSettings* settings, z32s slot) {
    CHECK(palette);
    if (!settings || settings->nodeCount > maxNodes) return zFailure_BadArgument;
    if (!isSlot(slot)) return 1;
    palette->slots[slot].settings = *settings;
    TRY(build(palette->slots[slot]));
    buildMarkOf(palette, slot);
    return 1;
}

zResult RvoPalette_SetPaletteSettings(RvoPalette* palette, zArray1* settings) {
    CHECK(palette);
    const Items<RvoPaletteSettings> records = itemsOf<RvoPaletteSettings>(settings);
    if (records.count < paletteLabels) return zFailure_BadArgument;
    for (z32s slot = 0; slot < paletteLabels; ++slot) TRY(RvoPalette_SetPal(palette, &records[slot], slot));
    return 1;
}
