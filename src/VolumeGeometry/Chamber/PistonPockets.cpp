// Pistons have pockets for valves, which may lie apart from their bowl and be larger. Holes are deep and
// small. Other chambers, and bowls of other pistons, are as large as this one, and as deep or far away; what
// lies nearer to them belongs to them. Shallow chambers of small engines can't be told from pockets, but a
// row of them is longer than a piston is wide. No piston has three large pockets in line, but for a bowl
// between two: some are another's.
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

#include <algorithm>
#include <numbers>

namespace {

// An area below the deck. Lengths in mm.
struct Hollow {
    z64f points = 0, size = 0;
    z64f depth = 0, x = 0, y = 0, squares = 0; // means; the last one of the distances from the origin
    bool isCut = false;

    void add(const zPoint3d32s& p, z64f unit) {
        points += 1;
        const z64f right = p.x * unit, down = p.y * unit;
        depth -= (p.z * unit + depth) / points, x += (right - x) / points, y += (down - y) / points;
        squares += (right * right + down * down - squares) / points;
    }
    z64f radius() const { return std::sqrt(size / std::numbers::pi); } // of a circle as large
    z64f distanceTo(const Hollow& other) const { return std::hypot(x - other.x, y - other.y); }
    bool isBetweenLikes(const Hollow& a, const Hollow& b) const {
        constexpr z64f straight = 1.03, alike = 1.3; // the way by its middle, in the shortest; depths
        return distanceTo(a) + distanceTo(b) < straight * a.distanceTo(b) &&
               depth < alike * std::min(a.depth, b.depth);
    }
    bool isOnPistonWith(const Hollow& other) const {
        constexpr z64f widestPiston = 110;
        return distanceTo(other) + radius() + other.radius() < widestPiston;
    }
    bool isStrip() const {          // as a piston's chamfer
        constexpr z64f longest = 6; // 1 for a disk
        return 2 * (squares - x * x - y * y) > longest * radius() * radius();
    }
    bool isDeep() const { return depth > 3.5; } // for a pocket
};

// Whether several that are counted, with the chamber as the first one, can't be on one piston.
zResult findRow(const Buffer<Hollow>& hollows, const Buffer<z8u>& areCounted, auto&& isLarge, bool& isRow) {
    Buffer<Hollow> large, added;
    for (z64s i = 0; i < hollows.size(); ++i) {
        if (!isLarge(hollows[i]) || hollows[i].isStrip()) continue;
        TRY(large.append(hollows[i]));
        if (i == 0 || areCounted[i]) TRY(added.append(hollows[i]));
    }
    const auto hasPair = [](const Buffer<Hollow>& from, auto&& isWanted) {
        return std::any_of(from.begin(), from.end(), [&](const Hollow& a) {
            return std::any_of(from.begin(), from.end(), [&](const Hollow& b) { return isWanted(a, b); });
        });
    };
    const bool isWide = hasPair(large, [](const Hollow& a, const Hollow& b) { return !a.isOnPistonWith(b); });
    const bool isLine = hasPair(added, [&](const Hollow& a, const Hollow& b) {
        return std::any_of(added.begin(), added.end(), [&](const Hollow& own) {
            return &own != &a && &own != &b && own.isBetweenLikes(a, b);
        });
    });
    isRow = added.size() > 1 && (isWide || isLine);
    return 1;
}

}

zResult addPockets(const RvoVolumeCheckAlign& align, Map<z8u> levels, ChamberOutline& outline, bool& isRow) {
    constexpr z64f deepest = 1, largestHole = 0.1, asLarge = 0.5; // radii; of the chamber
    const Map<zPoint3d32s> points = align.points();
    const z64f unit = align.RangeScale;
    Buffer<z32s> owners;
    Buffer<Hollow> hollows;
    Hollow chamber;
    z64s count = 0;
    isRow = false;
    if (align.isHead) return 1;
    TRY(outline.findOthers(levels, owners, count));
    TRY(hollows.allocate(count + 1));
    for (z64s i = 0; i < owners.size(); ++i) {
        const z64s y = i / levels.columns, x = i % levels.columns;
        Hollow& own = outline.isInside[i] ? chamber : hollows[owners[i]];
        own.isCut = own.isCut || y == 0 || x == 0 || y == levels.rows - 1 || x == levels.columns - 1;
        if (align.states().data[i]) own.add(points.data[i], unit), own.size += align.pointSize * unit * unit;
    }
    hollows[0] = chamber; // instead of the deck
    const auto isLarge = [&](const Hollow& own) { return own.size > asLarge * chamber.size; };
    const auto isOther = [&](const Hollow& own) {
        return isLarge(own) && ((own.isDeep() && chamber.isDeep()) || !own.isOnPistonWith(chamber));
    };
    const auto isPocket = [&](const Hollow& own) {
        const bool isHole = own.depth > deepest * own.radius() && own.size < largestHole * chamber.size;
        if (isHole || own.isStrip()) return false;
        if (align.crown) return true;
        return !own.isCut && own.isOnPistonWith(chamber) &&
               std::none_of(hollows.begin(), hollows.end(), [&](const Hollow& other) {
                   return isOther(other) && own.distanceTo(other) < own.distanceTo(chamber);
               });
    };
    Buffer<z8u> areCounted;
    TRY(areCounted.allocate(count + 1));
    for (z64s i = 1; i <= count; ++i) areCounted[i] = hollows[i].size > 0 && isPocket(hollows[i]);
    for (z64s i = 0; i < owners.size(); ++i)
        if (owners[i] && areCounted[owners[i]]) outline.isInside[i] = 1;
    if (align.crown) return 1;
    TRY(findRow(hollows, areCounted, isLarge, isRow));
    isRow = isRow && !chamber.isDeep();
    return 1;
}
