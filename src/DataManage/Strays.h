// Single heights, and pairs of them, far above or below all around them: reflections, mostly. Nobody has
// measured them, so maps that are given back, and tools that average, do without.
#pragma once

#include "DataManage/SensorPoints.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// `scale` is that of the map. Nothing else changes.
zResult leaveOutStrays(RvoJobQueue* queue, const Map<z16s>& heights, zPoint3d64f scale);

// For a whole map that stays as it is: `copy` gets its heights or its mask without them, and the map has
// these. Without strays it keeps its own.
zResult leaveOutStrays(RvoJobQueue* queue, SensorPoints& map, Buffer<z16s>& copy);

// Whether the columns `begin` to `end` - 1 of a row, at most strayBlock, may have strays. Most have none.
constexpr z64s strayBlock = 128;
bool mayHaveStrays(const SensorPoints& points, z64s y, z64s begin, z64s end);

// As SensorPoints::forEachStray, faster.
template <class Visit>
void forEachStray(const SensorPoints& points, z64s y, z64s begin, z64s end, Visit&& visit) {
    const z64s last = points.columns - 1; // at both ends of a row points always need a closer look
    for (z64s x = begin, next = x; x < end; x = next) {
        next = x == 0 || x == last ? x + 1 : std::min({x + strayBlock, end, last});
        if (mayHaveStrays(points, y, x, next)) points.forEachStray(y, x, next, visit);
    }
}
