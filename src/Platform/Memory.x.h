// Memory for the layer's own objects.
#pragma once

#include "Platform/Class.h"
#include "Platform/zBase.h"

// No block can be larger: sizes beyond it come from faulty counts.
constexpr z64u largestBlock = z64u(1) << 40;

// Zeroed memory, also for size 0; null when there is none left. A null allocator is the default one.
void* allocateFrom(zAlloc* allocator, z64u size);
void releaseTo(zAlloc* allocator, void* memory);

// How often the system had no memory left for this thread: others may work for other jobs.
z32u lackOfMemory();
