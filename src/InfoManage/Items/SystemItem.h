// Coordinate systems that a job lays its mesh in, one after the other. Items that stand before a system move
// with the mesh when it is laid there; the later ones were made in it and stay.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"

namespace systemItem {

// The pose of the system in the one before, when the mesh was laid in it last.
struct Laid {
    RvoTransform3D move = unitTransform;
    z64f value = 0;      // a turn in degrees or a distance, of commands that have one
    bool exists = false; // else no mesh was laid in it
};
Laid laidBefore(const RvoElementItem& item);
void keep(RvoElementItem* item, const Laid& laid);

// Other items have coordinates as results, or group them.
bool isSystem(const RvoElementItem* item);

// How many elements the system follows.
z32s elementCount(z32s command);
// The new system as its elements place it, seen from the present one. False for commands that follow none,
// and when elements are missing. A plane lies along any side of its rectangle, and a line is found in either
// sense: the system is the one that is nearest to the last.
bool findPlace(const RvoElementItem& item, const Laid& last, RvoCoordinate& place);

// By pairs of points or by three elements: nothing defines how they lie, so they move nothing.
constexpr bool isAlignment(z32s command) {
    return command >= RvoCommand_SystemByPoints && command <= RvoCommand_SystemPointPointPointNominal;
}

}
