// Finds parts that may be several, as they hang together by little.
#pragma once

#include "SurfaceGeometry/PartSearch.h"

// Adds places that are much narrower than what lies close to them on both sides. The shank between two heads
// is longer than that. Labels count from 1.
zResult findNecks(const Map<z16s>& labels, const PartSearch& search, Buffer<z64s>& necks);
