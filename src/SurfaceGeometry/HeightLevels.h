// Cuts a height map into levels: the surface, the floor of a pocket, the top of a boss.
//
//     HeightLevels levels;
//     TRY(findHeightLevels(queue, heights, mask, levels));     // pixels with a mask above 0 are valid
//     if (levels.count == 0) ...                               // there is nothing
//
// Levels are parallel to the main plane, which may be tilted. They are told apart by the valleys between the
// peaks of a histogram, so a step must be 5 times as high as the noise, and at least 5 height steps.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/MainPlane.h"

struct RvoJobQueue;

struct HeightLevels {
    FittedPlane plane;  // the main plane: heights in steps over columns and rows
    z64f deviation = 0; // of the heights on it, steps
    z64f noise = 0;     // of single heights, steps
    z32s count = 0;
    Owned<zArray2> regular;   // z16s: 1 in the valid pixels without strays
    Owned<zArray2> labels;    // z16s: 1 for the lowest level to `count`; 0 without data, and where few lie
    Buffer<zPoint32s> ranges; // of each level: heights above the plane from x to y - 1, steps

    // The main plane along a row. Loops with it are vectorised.
    struct Row {
        z64f start, slope;
        z32s levelled(z32s x, z32s height) const { // above the plane, steps
            const z64f above = height - (start + slope * x);
            return clampToInt32(above + std::copysign(0.5, above));
        }
    };
    Row row(z64s y) const { return {plane.at(0, z64f(y)), plane.slopeX}; }
};

// `halfWidth` is that of the window that smooths the histogram; its bins are a sixth of the deviation wide.
zResult findHeightLevels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                         HeightLevels& levels, z32s halfWidth = 10);

// Lays a plane through the pixels that lie within three deviations of it, or `accuracy` steps: a few rounds,
// from a million of them at most.
zResult refinePlane(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f accuracy,
                    MainPlane& main);

// Gives each pixel the value that most of the nine around it have, if there is one. Twice removes nearly all
// of a fifth of stray pixels.
zResult keepMajority(RvoJobQueue* queue, const Map<z16s>& values);
