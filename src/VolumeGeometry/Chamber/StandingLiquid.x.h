// Oil and coolant in a chamber. They fill its lowest places, and look like its floor.
#pragma once

#include "VolumeGeometry/Chamber/ForeignThings.x.h"

// How sure it is that a chamber holds some.
enum class Evidence : z8u { None, Weak, Strong };

// Strong where it hides valves. A cell is `width` heights wide, a millimetre `millimetre`, and `evenness`
// heights are what planes may bend by.
zResult findStandingLiquid(const RvoVolumeCheckAlign& align, Map<z32s> heights, Map<z8u> parts, z64f width,
                           z64f evenness, z64f millimetre, Evidence& found);
