// Takes parts apart that were pushed together.
#pragma once

#include "SurfaceGeometry/PartSearch.h"

// Edges of real parts are broken: where two sides lie flush, a fine groove runs from one side of the outline
// to the other. Labels count from 1.
zResult splitAtGrooves(RvoJobQueue* queue, const Map<z32s>& heights, const PartSearch& search,
                       const Map<z16s>& labels, z32s& count);
