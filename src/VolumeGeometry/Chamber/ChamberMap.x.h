// What the scan of a chamber and the map of its heights have in common.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>
#include <cmath>

constexpr z32s noHeightYet = std::numeric_limits<z32s>::min();

// Turns an axis that leans from z onto z, by the shortest way.
struct Lean {
    z64f x = 1, y = 0; // where it leans to
    z64f sine = 0, cosine = 1;

    Lean() = default;
    Lean(z64f slopeAngle, z64f polarAngle) // degrees
        : x(std::cos(polarAngle * radiansPerDegree)),
          y(std::sin(polarAngle * radiansPerDegree)),
          sine(std::sin(slopeAngle * radiansPerDegree)),
          cosine(std::cos(slopeAngle * radiansPerDegree)) {}

    zPoint3d64f upright(zPoint3d64f p) const { return turned(p, sine); }
    zPoint3d64f back(zPoint3d64f p) const { return turned(p, -sine); }

private:
    zPoint3d64f turned(zPoint3d64f p, z64f s) const {
        const z64f along = x * p.x + y * p.y, change = along * cosine - s * p.z - along;
        return {p.x + change * x, p.y + change * y, along * s + p.z * cosine};
    }
};

// The lid of a hole: a round plane across its axis. Lengths in mm.
struct HoleLid {
    zPoint3d64f centre;
    Lean axis;
    z64f radius;

    z64f heightAt(z64f x, z64f y) const {
        return centre.z - (axis.x * (x - centre.x) + axis.y * (y - centre.y)) * axis.sine / axis.cosine;
    }
    // Calls visit(row, column, height, squared distance from the axis over the squared radius) for the cells
    // of a map that lie below or above the lid, up to `reach` radii from its axis. The map's middle is at 0.
    template <class Visit>
    void forEachCell(z64s rows, z64s columns, z64f cell, z64f reach, Visit&& visit) const {
        const auto cells = [&](z64f from, z64f to, z64s count, auto&& work) {
            const z64f middle = z64f(count / 2);
            for (z64s i = toInt64(std::clamp(std::ceil(from / cell + middle), 0.0, z64f(count)));
                 i < count && z64f(i) <= to / cell + middle; ++i)
                work(i, (z64f(i) - middle) * cell);
        };
        const z64f most = radius * reach;
        cells(centre.y - most, centre.y + most, rows, [&](z64s row, z64f y) {
            cells(centre.x - most, centre.x + most, columns, [&](z64s column, z64f x) {
                const z64f height = heightAt(x, y);
                const zPoint3d64f arm = zPoint3d64f{x, y, height} - centre;
                const z64f share = dot(arm, arm) / (radius * radius);
                if (share <= reach * reach) visit(row, column, height, share);
            });
        });
    }
};

// Finds the chamber in a map of levels: the largest area below the deck that doesn't run out of the map, with
// all that it encloses. Of several that are about as large, the one in the middle.
enum ChamberLevel : z8u { unseen, belowDeck, onDeck };
struct ChamberOutline {
    Buffer<z8u> isInside;
    z64s size = 0;      // of the area below the deck, in cells; 0 when there is none
    bool isCut = false; // what lies in the middle of the map runs out of it

    // Gives cells that were missed the level of both sides. A cell has `cellSize` mm2.
    zResult find(Map<z8u> levels, z64f cellSize);
};
