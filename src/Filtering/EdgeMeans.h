#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Smoothing mixes what lies on both sides of an edge or a bend. Where it has moved `heights` by more than
// noise does, they become means that don't. `measured` are the heights before, and `radius` is that of the
// filter.
zResult keepEdges(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, const z32s* measured,
                  z64s radius);
