// What lies in a chamber and doesn't belong to it: chips, tools, wires, drops of oil.
#pragma once

#include "Platform/Class.h"

struct RvoVolumeCheckAlign;

enum ChamberPart : z8u { besideChamber, inChamber, onOpenValve, onSeat, onClosedValve, onValveEdge, onPlug };
constexpr z64f valveFace = 0.85, valveEdge = 1.15; // where they end on a closed valve, in its radii
constexpr z64f plugBoss = 1.4;                     // that holds a plug, in its radii

// Marks spark plugs whose places weren't known, by the pit around their electrode.
zResult markPlugs(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre);

// How much such things take of the chamber, in heights x cells. A cell is `width` heights wide.
struct ThingVolumes {
    z64f all = 0, largest = 0;
};
// Marks the valves whose places weren't known. Pistons have none.
zResult measureForeignThings(Map<z32s> heights, Map<z8u> parts, z64f width, bool isPiston,
                             ThingVolumes& volumes);
// The largest thing with steps down all round it that is no valve in its place.
zResult measureLooseSheets(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre,
                           bool areValvesKnown, z64f& volume);
// How much of the chamber lies higher or lower than in the map of a good one, `model`, beyond a limit.
// Where it isn't known it doesn't count. `placed` becomes that map as it lies on this one.
zResult measureDifferences(Map<z32s> heights, Map<z8u> known, Map<z32s> model, Map<z8u> parts, z64f limit,
                           z64f& volume, Map<z32s> placed);
// How much rises, by more than a limit, on one side only of a chamber that is else its own mirror image.
zResult measureLonelyBumps(Map<z32s> heights, Map<z8u> known, Map<z8u> parts, z64f limit, z64f& volume);
// The share of the chamber on closed valves whose faces are uneven, by more than `evenness` heights, as the
// scan shows them.
zResult measureRoughValves(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, z64f evenness,
                           z64f& share);
// How rough the walls are, in mm, times how unevenly.
zResult measureCrust(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, z64f& crust);
