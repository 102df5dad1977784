// Coordinate systems that a job lays its mesh in, one after the other. Items that stand before a system move
// with the mesh when it is laid there; the later ones were made in it and stay.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"

namespace systemItem {

// The pose of the system in the one before, when the mesh was laid in it last.
struct Laid {
    RvoTransform3D move = unitTransform;
    z64f value = 0;       // a turn in degrees or a distance, of commands that have one
    bool exists = false;  // else the system is new
    bool isFixed = false; // the user has moved the mesh since: it no longer follows its elements
};
Laid laidBefore(const RvoElementItem& item);
void keep(RvoElementItem* item, const Laid& laid);

// Other items have coordinates as results, or group them.
bool isSystem(const RvoElementItem* item);

// How many elements the system follows.
z32s elementCount(z32s command);
// The new system as its elements place it, seen from the present one. False for commands that follow none,
// and when the elements leave it open. A line may be found in either sense: the one that is nearer to the
// last time counts.
bool findPlace(const RvoElementItem& item, const Laid& last, RvoCoordinate& place);

// Alignments that lay the elements where those of the template lie. The others make the first element the x-y
// plane, the second one the x axis, and the third one tells the origin.
constexpr bool usesTemplate(z32s command) {
    return command == RvoCommand_SystemPlaneLineLine || command == RvoCommand_SystemPlaneLinePoint ||
           command == RvoCommand_SystemPlanePointPoint || command == RvoCommand_SystemPlanePlanePlane ||
           command == RvoCommand_SystemPointPointPoint;
}
constexpr bool isAlignment(z32s command) {
    return command >= RvoCommand_SystemPlaneLineLine && command <= RvoCommand_SystemPointPointPointNominal;
}

}
