// What tells how a part is turned: a gap in its upper edge, and a rod across it.
#pragma once

#include "Polygonizing/Unwrapping/PartMap.h"

struct PartMark {
    z64f height = 0, angle = 0; // mm along the axis, degrees
    bool isFound = false;
};

// The last height above `from` at which the part is seen all around, and the middle of the gap above it.
zResult findEdgeAndGap(const PartMap& part, z64f from, PartMark& edge);
// A round rod whose middle lies within `reach` of a height. Its angle is from 0 to 180.
zResult findRod(const PartMap& part, z64f height, z64f reach, PartMark& mark);
