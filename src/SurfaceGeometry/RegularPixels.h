// A mask without single pixels that lie far off, for tools that look at edges.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Valid pixels (mask above 0) of the map become 1 in `regular`, unless they lie off their neighbours: off the
// mean of any two opposite ones, and more than the tolerance (steps) off nearly each. The corners in the
// stairs of a slanting edge stay. Without `noise`, that of single heights in steps, it isn't told.
zResult findRegularPixels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f tolerance,
                          Owned<zArray2>& regular, z64f* noise);
