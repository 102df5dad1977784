// Finds parts that may be several, as they hang together by little.
#pragma once

#include "SurfaceGeometry/PartSearch.h"

// Adds parts with a place that is much narrower than what lies close to it on both sides. The shank between
// two heads is longer than that. Labels count from 1.
zResult findNecks(const Map<z16s>& labels, const PartSearch& search, z32s count, Buffer<z32s>& doubtful);
