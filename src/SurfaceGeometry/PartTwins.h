// What one part tells about another one of its kind.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Where the same shape lies there twice, and is a single part once, it is one each time: whatever gaps, noise
// or a thin neck have cut apart is joined again, and there is no doubt left. What is as large as several of
// them, but wasn't cut into as many, becomes doubtful, and so does what lies across each other. Labels count
// from 1.
zResult joinTwins(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& labels,
                  const zPoint3d64f& scale, z32s& count, Buffer<z32s>& doubtful);
