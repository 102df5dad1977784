// How far the volume of a chamber may be wrong because of places that the sensor didn't see.
#pragma once

#include "Platform/Class.h"

// In heights x cells. `known` tells which cells were seen; the others hold heights like those around them.
zResult measureHiddenPlaces(Map<z32s> heights, Map<z8u> known, const Buffer<z8u>& isInside, z64f& volume);
