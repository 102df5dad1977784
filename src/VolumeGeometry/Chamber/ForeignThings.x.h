// What lies in a chamber and doesn't belong to it: chips, tools, wires, drops of oil.
#pragma once

#include "Platform/Class.h"

enum ChamberPart : z8u { besideChamber, inChamber, onOpenValve, onClosedValve, onValveEdge, onPlug };
constexpr z64f valveFace = 0.85, valveEdge = 1.15; // where they end on a closed valve, in its radii

// How much such things take of the chamber, in heights x cells. A cell is `width` heights wide. What `model`
// shows, too, is no thing; there may be none.
zResult measureForeignThings(Map<z32s> heights, Map<z8u> parts, Map<z32s> model, z64f width, z64f& volume);
