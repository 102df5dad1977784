// Single heights, and pairs of them, far above or below all around them: reflections, mostly. Nobody has
// measured them, so maps that are given back, and tools that average, do without.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// `scale` is that of the map. Nothing else changes.
zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale);

// For a whole map that stays as it is: `copy` gets its heights or its mask without them, and the map has
// these. Without strays it keeps its own.
zResult leaveOutStrays(RvoJobQueue* queue, struct SensorPoints& map, Buffer<z16s>& copy);
