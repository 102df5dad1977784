// What one part tells about another one of its kind.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Where the same shape lies there twice, and is a single part once, it is one each time: whatever gaps, noise
// or a thin neck have cut apart is joined again, and there is no doubt left. What is as large as several of
// them, but wasn't cut into as many, becomes doubtful. Labels count from 1.
zResult joinTwins(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& labels, z64f rowPitch,
                  z32s& count, Buffer<z32s>& doubtful);
