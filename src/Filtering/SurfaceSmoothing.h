// How the heights of a scan are smoothed: means of means, to which comes what they took away, smoothed over
// two pixels more at either side.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Of the pixels whose mask is above 0; the others stay. `measured` are the heights before, and `heights` may
// hold anything.
zResult smoothSurface(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                      const z32s* measured, z64s radius);
