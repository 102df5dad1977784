// The mean line of profiles by local polynomials that outliers have no part in: ISO 16610-31.
#pragma once

#include "ProfileGeometry/Roughness/SurfaceTexture.h"

// Replaces each row by its mean line. The order is 0 to 2, the cut-off in samples.
zResult filterRobustly(RvoJobQueue* queue, Map<z32f> profiles, z64f cutOff, z32s order, SurfaceEnds ends);
