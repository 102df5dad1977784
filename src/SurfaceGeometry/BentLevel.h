// The fullest of the levels of a part that are all bent alike, tilted and bowed: where steps are lower than
// the bend, no plane lies on one level alone.
//
// Heights a short way apart tell the form that the levels share, as few of them lie on both sides of a step.
// Above that form, each level has a height of its own, and hardly anything lies between two.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Utilities/PlaneFit.h"

// The difference in height between two pixels, some way apart along x or y.
struct Rise {
    z64f x, y; // of the first one
    z64f distance, height;
};

// Heights and places are those of a map: steps over columns and rows.
struct BentLevel {
    FittedPlane plane;           // touches the level at its centre
    z64f xx = 0, xy = 0, yy = 0; // how the level bends away from there
    z64f noise = 0;              // the deviation of its points
    z64f bend = 0;               // what the bend would add to that on a plane
    z64f farthest = HUGE_VAL;    // from here on points are nearer to the next level
    z64s count = 0;              // points on it; 0 when there is none

    z64f bendAt(z64f x, z64f y) const {
        const z64f dx = x - plane.centre.x, dy = y - plane.centre.y;
        return dx * (xx * dx + xy * dy) + yy * dy * dy;
    }
    z64f heightOf(const zPoint3d64f& point) const {
        return point.z - plane.at(point.x, point.y) - bendAt(point.x, point.y);
    }
};

// `rises` are those along x and along y. Levels are told apart when they are further apart than two of the
// height steps that the sensor rounds to, `stair`.
zResult findBentLevel(const MapRegion& region, const Buffer<zPoint3d64f>& points,
                      const Buffer<Rise> (&rises)[2], z64f stair, BentLevel* level);
