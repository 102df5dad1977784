// Single heights that none of their neighbours supports: reflexes and dust, not the surface.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Takes their marks away: those of gaps are 0, the others 1. Real peaks stay, however high: scans show them
// on several pixels, or at least their flanks. Slopes hide low strays.
zResult dropStrays(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks);
zResult dropStrays(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks);

// How much heights change from one pixel to the next, apart from the slope of the whole: the median. Infinite
// when there are too few to tell.
struct UsualChange {
    z64f across = 0, down = 0;
    template <class Height> zResult find(const Map<Height>& heights, const Map<z16s>& marks);
};
