#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Filling gaps moves the borders of those that are too wide to be filled, such as bores and what lies beside
// the part: they go back to where they were. And between a surface and a higher one nothing tells which of
// them goes on, so gaps beside steps stay. `before` is the mask without the filled pixels, and `width` that
// of the filter.
zResult keepGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                 const Buffer<z16s>& before, zPoint3d64f scale, z64s width);
