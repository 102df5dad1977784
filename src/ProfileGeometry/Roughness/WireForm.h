// Wires: what of a scan shows one, and how far its surface lies off its round form.
#pragma once

#include "Filtering/SurfaceFit.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Takes the marks away from everything but the wire: that is the roundest area between steep steps. Marks are
// 0 in gaps. Where nothing is round, they stay.
zResult findWire(const Map<z32s>& heights, zPoint3d64f scale, const Map<z16s>& marks);

// Writes how far the heights lie above the quadric that is nearest to them: a cylinder in any direction,
// thicker at one end, or bent. They count along its normal, since beside the crown a wire's roughness looks
// higher along the sensor's axis; in steps, as the heights. What the mask leaves out has no part in the
// quadric.
zResult unrollWire(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const PixelGrid& grid,
                   z64f step, Map<z32f> distances);
