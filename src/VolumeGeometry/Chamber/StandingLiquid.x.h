// Oil and coolant in a chamber. They fill its lowest places, and look like its floor.
#pragma once

#include "VolumeGeometry/Chamber/ForeignThings.x.h"

struct LiquidSigns {
    bool isThere = false;
    bool isOverValves = false; // or a floor beside pockets that look like valves
};

// A cell is `width` heights wide, a millimetre `millimetre`, and `evenness` heights are what planes may bend
// by.
zResult findStandingLiquid(const RvoVolumeCheckAlign& align, Map<z32s> heights, Map<z8u> parts, z64f width,
                           z64f evenness, z64f millimetre, LiquidSigns& found);
