// Places of a chamber or bowl that the sensor didn't see.
#pragma once

#include "VolumeGeometry/Chamber/ChamberMap.x.h"

// Gives them heights from the chamber around them and never from the deck. Between chamber and deck that goes
// as far as a wall's shadow may, and the outline with it.
zResult spreadIntoGaps(Map<z32s> heights, Map<z8u> known, ChamberOutline& outline);
// How far the volume may be wrong because of them, in heights x cells. `known` tells which cells were seen;
// the others hold heights like those around them.
zResult measureHiddenPlaces(Map<z32s> heights, Map<z8u> known, const Buffer<z8u>& isInside, z64f& volume);
