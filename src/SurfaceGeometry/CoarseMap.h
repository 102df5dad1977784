// Every n-th pixel of a height map, to find shapes in, and the way back: the numbers of the shapes on all
// pixels.
//
//     CoarseMap coarse;
//     TRY(coarse.make(heights, valid, scale, offset, {0.1, 0.1}));
//     ... find shapes in coarse.heights, and write their numbers into coarse.mask, or 0
//     TRY(coarse.spread(queue, heights, valid));
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct CoarseMap {
    Owned<zArray2> heightMap, maskMap;
    Map<z32s> heights;
    Map<z16s> mask;
    zPoint3d64f scale = {}, offset = {}; // mm

    // Its pixels lie up to `pitch` mm apart, or as far as those of the map.
    zResult make(const Map<z32s>& all, const Map<z16s>& valid, zPoint3d64f allScale, zPoint3d64f allOffset,
                 zPoint64f pitch);
    bool isReduced() const { return stepX_ * stepY_ > 1; }

    // Gives a valid pixel the number of the coarse ones around it, if these all have the same one, and if it
    // lies on the surface between them; else 0.
    zResult spread(RvoJobQueue* queue, const Map<z32s>& all, const Map<z16s>& valid) const;

private:
    zResult closeGaps(Owned<zArray2>& closedHeights, Owned<zArray2>& closedMask) const;

    z64s stepX_ = 1, stepY_ = 1; // pixels
};
