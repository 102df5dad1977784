// Points that stand off the surface around them: reflections, mostly. Nobody has measured them, so maps that
// are given back, and tools that average, do without.
//
// A point is stray when most of those beside it are there, and none lies on its surface.
#pragma once

#include "DataManage/SensorPoints.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Marks the strays among `count` points of a row, at most strayBlock. Whether there are any: most have none.
constexpr z64s strayBlock = 128;
bool markStrays(const SensorPoints& points, z64s row, z64s begin, z64s count, z8u* isStray);

// Calls visit(index) for the strays of a part of a row, as SensorPoints::forEach does for all points.
template <class Visit>
void forEachStray(const SensorPoints& points, z64s row, z64s begin, z64s end, Visit&& visit) {
    z8u isStray[strayBlock];
    const z64s first = (points.firstRow + row) * points.stride + points.firstColumn;
    for (z64s x = begin; x < end; x += strayBlock) {
        const z64s count = std::min(strayBlock, end - x);
        if (!markStrays(points, row, x, count, isStray)) continue;
        for (z64s i = 0; i < count; ++i)
            if (isStray[i]) visit(first + x + i);
    }
}

// Takes them out of a map. `scale` is that of the map.
zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale);

// For a whole map that stays as it is: `copy` gets its heights or its mask without them, and the map has
// these. Without strays it keeps its own.
zResult leaveOutStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z16s>& copy);
