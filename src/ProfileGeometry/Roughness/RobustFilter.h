// The mean line of profiles by local polynomials that outliers have no part in.
#pragma once

#include "ProfileGeometry/Roughness/SurfaceTexture.h"

// Replaces each row by its mean line. The order is 0 to 2, the cut-off in samples.
zResult filterRobustly(RvoJobQueue* queue, Map<z32f> profiles, z64f cutOff, z32s order, SurfaceEnds ends);
