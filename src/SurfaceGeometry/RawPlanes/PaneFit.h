// How a pane lies in its housing, from the edges of both.
#pragma once

#include "SurfaceGeometry/RawPlanes/EdgeContours.h"

constexpr z32s mostGaps = 20; // on a side

// A place on the edge of the pane, and the one on the housing's that it faces.
struct EdgePair {
    zPoint64f pane, housing;
    zPoint64f normal; // of the pane's edge, out of it
    z64f gap;
    z32s side; // 0 to 3: left, top, right, bottom
    bool isUsed;
};

// The later runs count more. `covered` is the length of each side that has pairs.
zResult pairEdges(const EdgeContours& contours, Buffer<EdgePair>& pairs, z64f (&covered)[sideCount]);

struct PlaneMotion {
    z64f angle = 0, x = 0, y = 0;
};

// Turns clockwise about the origin, then shifts.
class PlaneMover {
public:
    explicit PlaneMover(const PlaneMotion& motion)
        : motion_(motion), cosine_(std::cos(motion.angle)), sine_(std::sin(motion.angle)) {}

    zPoint64f turn(zPoint64f v) const { return {v.x * cosine_ + v.y * sine_, v.y * cosine_ - v.x * sine_}; }
    zPoint64f move(zPoint64f p) const {
        const zPoint64f turned = turn(p);
        return {turned.x + motion_.x, turned.y + motion_.y};
    }
    z64f gapOf(const EdgePair& pair) const {
        const zPoint64f normal = turn(pair.normal), moved = move(pair.pane);
        return normal.x * (pair.housing.x - moved.x) + normal.y * (pair.housing.y - moved.y);
    }

private:
    const PlaneMotion motion_;
    const z64f cosine_, sine_;
};

// The motion that makes the gaps even. Where both of two opposite sides are seen, so is their gap; else it
// has to be the nominal one. `sides` has a bit for each side that is seen. Pairs that fit badly drop out.
// False when the pairs don't tell the motion.
constexpr z32s leftAndRight = 0b0101, topAndBottom = 0b1010, allSides = 0b1111;
bool fitPane(Buffer<EdgePair>& pairs, z32s sides, z64f gapX, z64f gapY, PlaneMotion* motion);

struct FittedRectangle {
    bool isFound = false;
    z64f width = 0, length = 0; // between left and right, between top and bottom
    zPoint64f axis = {1, 0};    // its own x axis
    zPoint64f shift = {};

    zPoint64f toInner(zPoint64f p) const { // from its centre
        return {axis.x * p.x + axis.y * p.y + shift.x, axis.x * p.y - axis.y * p.x + shift.y};
    }
};
// Through all four edges from `firstEdge` on: 0 for the housing, 4 for the pane.
FittedRectangle fitRectangle(const EdgeContours& contours, z32s firstEdge);
