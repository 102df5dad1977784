// A mask without single pixels that lie far off, for tools that look at edges and normals: these are misled
// by less than what counts as stray in maps (DataManage/Strays.h).
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Valid pixels (mask above 0) of the map become 1 in `regular`, unless they lie off their neighbours: off the
// mean of any two opposite ones, and off nearly each. The corners in the stairs of a slanting edge stay. How
// far off tells the noise, that of single heights in steps. Without any, round bodies still bend from pixel
// to pixel: by up to `bend`, in half steps.
zResult findRegularPixels(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64f bend,
                          Owned<zArray2>& regular, z64f* noise);
