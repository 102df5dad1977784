// What parts of a label map look like, and which of them touch.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"

#include <algorithm>
#include <cmath>

struct PartShape { // sums over its pixels; places count in columns
    z64f pixels = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0;

    void add(z64f count, z64f u, z64f v) {
        pixels += count, x += count * u, y += count * v;
        xx += count * u * u, xy += count * u * v, yy += count * v * v;
    }
    void add(const PartShape& piece) {
        pixels += piece.pixels, x += piece.x, y += piece.y;
        xx += piece.xx, xy += piece.xy, yy += piece.yy;
    }
    zPoint64f centre() const { return {x / pixels, y / pixels}; }
    zPoint64f axes() const {
        const auto [a, b, c] = spread();
        const z64f root = std::hypot(a - b, 2 * c);
        return {std::sqrt(a + b + root), std::sqrt(std::max(a + b - root, 0.0))};
    }
    z64f width() const { return std::sqrt(6.0) * axes().y; } // of a rectangle with the same moments
    z64f length() const { // 0 for parts that are as wide as long, near 1 for long ones
        const auto [a, b, c] = spread();
        return std::hypot(a - b, 2 * c) / std::max(a + b, 1e-9);
    }
    bool isTwinOf(const PartShape& other) const {
        constexpr z64f alike = 0.05;
        if (std::abs(pixels - other.pixels) > alike * pixels) return false;
        const zPoint64f own = axes(), next = other.axes();
        return std::hypot(own.x - next.x, own.y - next.y) < alike * own.x;
    }
    // Of any size.
    bool hasFormOf(const PartShape& other) const {
        constexpr z64f alike = 0.05;
        const zPoint64f own = axes(), next = other.axes();
        const z64f size = std::sqrt(pixels / other.pixels);
        return std::hypot(own.x - size * next.x, own.y - size * next.y) < alike * own.x;
    }

private:
    struct Spread {
        z64f xx, yy, xy;
    };
    Spread spread() const {
        const auto [u, v] = centre();
        return {xx / pixels - u * u, yy / pixels - v * v, xy / pixels - u * v};
    }
};

inline MapRegion around(const MapRegion& a, const MapRegion& b) {
    return {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
}

// The shape and the box of each label; there are `count`.
inline zResult measureParts(const Map<z16s>& labels, z64f rowPitch, z32s count, Buffer<PartShape>& shapes,
                            Buffer<MapRegion>& boxes) {
    TRY(shapes.allocate(count + 1));
    TRY(boxes.allocate(count + 1));
    std::fill(boxes.begin(), boxes.end(), MapRegion{z32s(labels.columns), z32s(labels.rows), 0, 0});
    for (z32s y = 0; y < labels.rows; ++y)
        for (z32s x = 0; x < labels.columns; ++x)
            if (const z16s label = labels.at(y, x); label > 0) {
                shapes[label].add(1, z64f(x), z64f(y) * rowPitch);
                boxes[label] = around(boxes[label], {x, y, x + 1, y + 1});
            }
    return 1;
}

struct Contact { // between two parts, the first one with the lower label
    z32s first, second;
    z64s length = 1; // pixel sides

    bool isBefore(const Contact& next) const {
        return first != next.first ? first < next.first : second < next.second;
    }
    bool isSame(const Contact& next) const { return first == next.first && second == next.second; }
};

inline zResult findContacts(const Map<z16s>& labels, Buffer<Contact>& contacts) {
    for (z32s y = 0; y < labels.rows - 1; ++y)
        for (z32s x = 0; x < labels.columns - 1; ++x) {
            const z16s own = labels.at(y, x);
            if (own <= 0) continue;
            for (const z16s next : {labels.at(y, x + 1), labels.at(y + 1, x)})
                if (next > 0 && next != own) TRY(contacts.append({std::min(own, next), std::max(own, next)}));
        }
    std::sort(contacts.begin(), contacts.end(),
              [](const Contact& a, const Contact& b) { return a.isBefore(b); });
    z64s kept = 0;
    for (const Contact& contact : contacts)
        if (kept > 0 && contacts[kept - 1].isSame(contact))
            ++contacts[kept - 1].length;
        else
            contacts[kept++] = contact;
    return contacts.resize(kept);
}
