// A surface as it is seen from above in a turned frame.
#pragma once

#include "DataManage/RVOElementSurfaceCorr.x.h"
#include "Platform/Class.h"

// Fills the current sensor's output slot from the current frame's window. A point p of the working maps comes
// to R'(p - t) of `frame`. -997 when the window has no height.
zResult outputTurned(RVOElementSurfaceData* surface, const MapWindow& window, const RvoTransform3D& frame,
                     z32s slot);
