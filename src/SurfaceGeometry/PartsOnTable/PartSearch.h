// Cuts what stands above a height into parts, along steps and furrows.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

struct PartSearch {
    z32s lowest = 0;       // height that parts reach above, steps
    z32s furrowGain = 0;   // 1 to 9: cut along lines that lie below those beside them; 0: don't
    z32s stepGain = 0;     // 1 to 9: cut along steps; from 10 on: don't
    z64s fewestPixels = 0; // smaller parts don't count
    z32s mostParts = 0;
    zPoint3d64f scale = {};
};

// Heights count from the ground and may change: small gaps are filled, and what isn't a part becomes 0. The
// mask is 0 for pixels without data. Labels (z16s) become 1 for the first part, 2 for the next, 0 beside
// them. Pieces of parts count however small they are.
zResult findParts(RvoJobQueue* queue, zArray2* heights, const Map<z16s>& mask, const PartSearch& search,
                  const Map<z16s>& labels, z32s* count);
