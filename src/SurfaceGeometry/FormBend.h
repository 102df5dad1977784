// Whether a form that was fitted to a map is bent by a second surface beside it.
#pragma once

#include "Filtering/RvoPolynomMap.x.h"

// Pixels from `firstMark` on count. `bend` is how far the map's output lies off the form of the surface that
// most of them belong to, in mm; 0 when nothing stands clearly beside that one.
zResult findBend(RvoPolynomMap* map, PixelGrid grid, Map<z32s> heights, Map<z16s> mask, z16s firstMark,
                 z64f& bend);
