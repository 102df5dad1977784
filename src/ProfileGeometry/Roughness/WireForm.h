// The round form of wires: the quadric that lies nearest to the surface. It may be a cylinder in any
// direction, thicker at one end, or bent.
#pragma once

#include "Filtering/SurfaceFit.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Writes how far the heights lie above it, along its normal: beside the crown a wire's roughness looks higher
// along the sensor's axis. Heights and distances count in steps. What the mask leaves out has no distance.
zResult unrollWire(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const PixelGrid& grid,
                   z64f step, Map<z32f> distances);

// Takes the marks away from everything but the wire and what lies on it: that is the roundest area between
// steep steps. Marks are 0 in gaps. Where nothing is round, they stay. `isSingle` is false when another wire
// is seen as well.
zResult findWire(RvoJobQueue* queue, const Map<z32s>& heights, zPoint3d64f scale, const Map<z16s>& marks,
                 bool& isSingle);
