// Textures are alike everywhere, but for chance. Where an area is clearly rougher or smoother than in most
// places, nobody can tell whether that is its texture, too.
#pragma once

#include "Filtering/MapRegion.h"
#include "Utilities/RvoJobQueue.h"

// How much less Sa and Sz are without such places: shares, and 0 when it may be chance. Smoother places make
// Sa less: then it is negative.
struct RoughPlaces {
    z64f mean = 0, height = 0;
};

// Compares places as large as the cut-off, in pixels, and smaller ones. Heights count from their mean line.
zResult findRoughPlaces(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                        const MapRegion& part, zPoint3d64f cutOff, RoughPlaces& places);
