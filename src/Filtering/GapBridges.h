#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Fills gaps of up to `width` pixels, along rows or columns, with what leads from one side to the other.
// Bores, and what lies beside the part, stay open. So do gaps between a surface and a higher one: nothing
// tells which of them goes on.
zResult bridgeGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, zPoint3d64f scale,
                   z64s width);
