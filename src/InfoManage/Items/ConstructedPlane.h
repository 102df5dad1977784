// Planes that are constructed from other elements.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "Utilities/Names/CodeRange.h"

constexpr CodeRange constructedPlanes =
    range(RvoCommand_PlaneTangentToSphere, RvoCommand_PlaneLineParallelToLine);

struct PlaneSource {
    z32s type;           // of the element
    RvoCoordinate place; // lines and planes have their direction along z
    z64f diameter;       // of a sphere
};

// False when the elements aren't those of the command, or leave the plane open.
bool constructPlane(z32s command, const PlaneSource* sources, z64s count, RvoCoordinate& plane);
