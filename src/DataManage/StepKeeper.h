// Smoothing mixes the surfaces on both sides of a step: a ramp joins them, and above and below it heights lie
// that nobody has measured. So those keep their own heights that smoothing moves by more than it does
// elsewhere.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// `measured` are the heights before they were smoothed, and `reach` is how many pixels that reaches. `noise`
// is what was found when the map was smoothed before, or 0.
zResult keepSteps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                  const Buffer<z32s>& measured, zPoint3d64f scale, z64s reach, z64f& noise);
