// Where exactly a line runs along a step.
#pragma once

#include "ProfileGeometry/EdgeLines.h"

// Slopes are means over some pixels, and cut off where walls are steep: a line that comes from them tells
// where about a step lies. Its place comes from the heights. Where one side lies in a shadow, the line stays
// what it was. `seen` is above 0 in pixels with heights, and rows are `pitch` columns apart.
zResult placeOnStep(const Map<z32s>& heights, const Map<z16s>& seen, z64f pitch, EdgeLine& line);
