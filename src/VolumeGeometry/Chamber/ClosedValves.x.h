// Valves in their seats of which nobody told where they are.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RoundFit.h"

// Looks for the circles that they step out of the roof with, or lie below it. Heights are of the cells of a
// coarse map, `radius` is the chamber's in cells, and `least` the height of a step. Centres count from the
// middle of the map.
zResult findClosedValves(Map<z32s> heights, Map<z8u> parts, z64f radius, z64f least,
                         Buffer<FittedRound<2>>& valves);
