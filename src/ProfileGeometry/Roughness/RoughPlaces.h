// Textures are alike everywhere, but for chance. Where an area is clearly rougher than in most places, nobody
// can tell whether that is its texture, too.
#pragma once

#include "Filtering/MapRegion.h"

// How much less Sa and Sz are without such places: 0 to 1, and 0 when it may be chance.
struct RoughPlaces {
    z64f mean = 0, height = 0;
};

// Compares places as large as the cut-off, in pixels, and smaller ones. Heights count from their mean line.
zResult findRoughPlaces(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& part,
                        zPoint3d64f cutOff, RoughPlaces& places);
