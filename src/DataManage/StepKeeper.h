// What the filters of a scan must leave as it is.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Smoothing mixes the surfaces on both sides of a step: a ramp joins them, and above and below it heights lie
// that nobody has measured. So beside steps heights become the mean of those around them that differ by no
// more than noise does.
//
// `measured` are the heights before they were smoothed, and `width` is that of the filter. `noise` is what
// was found when the map was smoothed before, or 0.
zResult keepSteps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const z32s* measured,
                  zPoint3d64f scale, z64s width, z64f& noise);

// Filling gaps moves the borders of those that are too wide to be filled, such as bores and what lies beside
// the part: they go back to where they were. And between a surface and a higher one nothing tells which of
// them goes on, so gaps beside steps stay. `before` is the mask without the filled pixels, and `width` that
// of the filter.
zResult keepGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                 const Buffer<z16s>& before, zPoint3d64f scale, z64s width);
