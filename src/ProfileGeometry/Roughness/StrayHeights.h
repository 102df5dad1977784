// Single heights that none of their neighbours supports: reflexes and dust, not the surface.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Takes their marks away: those of gaps are 0, the others 1. Real peaks stay, however high: scans show them
// on several pixels, or at least their flanks. Slopes hide low strays.
zResult dropStrays(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks);
zResult dropStrays(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks);
