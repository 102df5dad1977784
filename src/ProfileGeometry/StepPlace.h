// Where exactly a line runs along a step.
#pragma once

#include "ProfileGeometry/EdgeLines.h"

struct StepMap {
    Map<z32s> heights;
    Map<z16s> seen;      // above 0 in pixels with heights
    z64f pitch;          // of rows, columns
    z64f steepness;      // of a height step for each column
    z64s x0 = 0, y0 = 0; // of the region in it

    bool isSeen(z64s y, z64s x) const {
        y += y0, x += x0;
        return y >= 0 && x >= 0 && y < seen.rows && x < seen.columns && seen.at(y, x) > 0;
    }
};

// Slopes are means over some pixels, and cut off where walls are steep: a line that comes from them tells
// where about a step lies. Its place comes from the heights: half way down, as edges may be smeared, or at
// the upper rim of a wall that a leaning sensor sees. Where one side lies in a shadow, the line stays what it
// was. `whole` shows the edge beyond the region as well.
zResult placeOnStep(const StepMap& map, const StepMap& whole, EdgeLine& line, bool& isPlaced);

// Whether some step across x or y, at least half as high, is seen with both its rims.
bool seesBothRims(const StepMap& map, bool acrossX, z64f height);
