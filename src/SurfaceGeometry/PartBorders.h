// Which parts lie against each other.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Parts are cut apart along steps and furrows. What reaches the ground nowhere and has a single part around
// it is a boss of that, or lies on it, and is joined with it: `count` and the labels from 1 become those of
// the rest. `leaning` becomes the number of parts that others touch at a step, higher than `step`, along much
// of their outline.
zResult joinEnclosedParts(RvoJobQueue* queue, const Map<z32s>& heights, z64s step, const Map<z16s>& labels,
                          z32s& count, z32s& leaning);
