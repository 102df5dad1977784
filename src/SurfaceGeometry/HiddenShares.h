// How much of the parts of a surface can't be seen in shadows.
#pragma once

#include "SurfaceGeometry/RvoGeomSegment.x.h"

struct HiddenShare {
    z32s part;
    z64f share; // by which its area may be off
};

// Only what matters, the most first.
zResult findHiddenShares(const Segmentation& run, Buffer<HiddenShare>& hidden);
