// Oil and coolant in a chamber. They fill its lowest places, and look like its floor.
#pragma once

#include "Platform/Class.h"

// Whether a liquid stands in a chamber. It may also be a floor that lies as the deck does, with nothing lower
// beside it.
enum class StandingLiquid { None, Perhaps, Sure };

// A cell is `width` heights wide, and `evenness` heights are what planes may bend by.
zResult findStandingLiquid(Map<z32s> heights, Map<z8u> parts, z64f width, z64f evenness,
                           StandingLiquid& found);
